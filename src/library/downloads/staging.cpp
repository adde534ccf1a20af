/*
 * Collects the pages of one server snapshot, entry by entry, in local_download_stage. read_page()
 * checks a page by itself, and stage() then checks it against the progress kept in
 * local_deck_downloads before storing anything. The first page fixes token, cursor, expiry and
 * manifest, and the later ones must repeat them. reset_stage() clears that progress so that
 * another snapshot can begin.
 */
#include "library/downloads/staging.h"

#include "base/identifier.h"
#include "library/assets.h"

namespace library::downloads {

namespace {

// The most entries that one page may bring; a longer page is refused as a Conflict.
constexpr std::size_t page_size = 10;

struct Page {
    std::string token, cursor, manifest;
    std::int64_t offset = 0, expires_at = 0;
    bool more = false;
    bool program = false;
    const Json::Array* entries = nullptr;
};

Result<Page> read_page(const Json& value, const std::string& root, std::int64_t after) {
    const auto offset = value["offset"].integer();
    const auto more = value["hasMore"].boolean();
    const auto expires_at = value["expiresAt"].integer();
    const Json::Array* entries = value["entries"].items();
    // A page with missing fields is a Storage error, while one that is well formed but doesn't fit
    // is a Conflict.
    if (!offset || !more || !expires_at || !entries) return std::unexpected(LibraryError::Storage);
    // The page's entries point into the value passed in, so that value has to outlive the page.
    // The presence of participationId alone decides whether the page belongs to a program.
    Page page{std::string(value["snapshotToken"].text()),
              std::string(value["cursor"].text()),
              value["manifest"].dump(),
              *offset,
              *expires_at,
              *more,
              value.contains("participationId"),
              entries};
    // The offset is the position after this page, and after is the number of entries already held.
    // With after 10 and 7 entries the offset must be 17. An empty page is accepted only as the
    // last one, since otherwise collecting would make no progress.
    const bool follows = value[page.program ? "participationId" : "deckId"] == Json(root) &&
                         value["version"] == Json(1) && !page.token.empty() && !page.cursor.empty() && after >= 0 &&
                         page.offset - static_cast<std::int64_t>(entries->size()) == after &&
                         entries->size() <= page_size && (!page.more || !entries->empty());
    if (!follows) return std::unexpected(LibraryError::Conflict);
    return page;
}

// The images of an entry, to be fetched before the snapshot can be used.
Result<void> note_images(sql::Transaction& transaction, std::int64_t scope, const std::string& root, const Json& data,
                         bool program) {
    const Json::Array* references = data["assetRefs"].items();
    if (!references) return {};
    // Each reference is copied, because for a program a field is added to it before it is stored.
    for (Json reference : *references) {
        const std::string hash(reference["bytesHash"].text());
        if (!assets::is_hash(hash)) return std::unexpected(LibraryError::Storage);
        if (program) {
            // An image of a program is asked for in the name of the deck that it comes from.
            if (!valid_id(data["downloadRootId"].text())) return std::unexpected(LibraryError::Storage);
            reference.set("downloadRootId", data["downloadRootId"]);
        }
        // One row stands for each hash in a root. If several entries name the same image, the last
        // reference is kept.
        TRY(transaction->run("INSERT INTO local_download_assets VALUES (?,?,?,?)"
                             " ON CONFLICT(scope,deck_id,bytes_hash) DO UPDATE SET reference=excluded.reference",
                             scope, root, hash, reference.dump()));
    }
    return {};
}

}  // namespace

Result<void> stage(sql::Connection& connection, std::int64_t scope, const std::string& root, std::int64_t after,
                   const Json& value) {
    TRY_LET(const Page page, read_page(value, root, after));
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    // This update is both the check and the step forward. It matches only a queued, incomplete
    // root of the right kind that stands exactly at after, with no token yet or with the same
    // snapshot. If the first page of 10 is sent again, next_offset is already 10 and not 0, so no
    // row changes and the answer is Conflict.
    TRY_LET(const std::int64_t accepted,
            transaction->run("UPDATE local_deck_downloads SET token=?3,snapshot_cursor=?4,expires_at=?5,next_offset=?6,"
                             "complete=?7,manifest=?8 WHERE scope=?1 AND deck_id=?2 AND state='queued'"
                             " AND next_offset=?9 AND complete=0 AND root_kind=?10 AND (token IS NULL"
                             " OR (token=?3 AND snapshot_cursor=?4 AND expires_at=?5 AND manifest=?8))",
                             scope, root, page.token, page.cursor, page.expires_at, page.offset, !page.more,
                             page.manifest, after, page.program ? "program" : "deck"));
    if (accepted != 1) return std::unexpected(LibraryError::Conflict);

    // Exclusions matter only inside a program, which can bring several decks.
    std::set<std::string> excluded;
    if (page.program) {
        TRY_LET(excluded, excluded_decks(connection, scope));
    }
    std::int64_t position = after;
    for (const Json& text : *page.entries) {
        if (!text.is_string()) return std::unexpected(LibraryError::Storage);
        TRY_LET(const Json entry, Json::parse(text.text()));
        // Kept as it came: the snapshot's checksum is one of these texts.
        TRY(transaction->run("INSERT INTO local_download_stage VALUES (?,?,?,?)", scope, root, ++position,
                             text.text()));
        // The text of an excluded deck's entry is stored all the same, so that positions stay
        // without gaps and the snapshot whole. Only its images are not noted for fetching.
        if (excluded.contains(std::string(entry["deckId"].text()))) continue;
        TRY(note_images(transaction, scope, root, entry["data"], page.program));
    }
    // Only now are all the entries present, so only now can it be told which images are no longer
    // needed. The json_type test keeps NULL out of the list, because NOT IN finds no match at all
    // once the list contains one.
    if (!page.more) {
        // What an earlier snapshot needed and this one doesn't.
        TRY(transaction->run("DELETE FROM local_download_assets WHERE scope=?1 AND deck_id=?2 AND bytes_hash NOT IN ("
                             "SELECT json_extract(ref.value,'$.bytesHash') FROM local_download_stage s,"
                             "json_each(s.wire,'$.data.assetRefs') ref WHERE s.scope=?1 AND s.deck_id=?2"
                             " AND json_type(ref.value,'$.bytesHash')='text')",
                             scope, root));
    }
    TRY(transaction.commit());
    return {};
}

// With the token NULL and next_offset 0, stage() accepts a first page of any snapshot again. The
// state is left to the caller, and noted images stay until the last page of the next snapshot
// sorts them out.
Result<void> reset_stage(sql::Transaction& transaction, std::int64_t scope, const std::string& root) {
    TRY(transaction->run("DELETE FROM local_download_stage WHERE scope=? AND deck_id=?", scope, root));
    TRY(transaction->run("UPDATE local_deck_downloads SET token=NULL,snapshot_cursor=NULL,expires_at=NULL,"
                         "next_offset=0,complete=0,manifest=NULL WHERE scope=? AND deck_id=?",
                         scope, root));
    return {};
}

Result<std::set<std::string>> excluded_decks(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(auto decks,
            connection.rows<std::string>("SELECT deck_id FROM local_offline_exclusions WHERE scope=?", scope));
    return std::set(std::make_move_iterator(decks.begin()), std::make_move_iterator(decks.end()));
}

}  // namespace library::downloads
