/*
 * Finds the cards and decks that need a new image. One query picks the candidates and joins each
 * with its image row, and `targets` then drops those whose file passes the check, until the limit
 * is reached. `pending` is the same search for a single hit in a download root.
 * `outdate_former_images` feeds both: it sets the revision of stored images to one that the
 * query's comparison no longer matches.
 */
#include "library/sync/records.h"
#include "library/thumbnails.h"
#include "library/visibility.h"

namespace library::thumbnails {

namespace {

// Over `local_cards c` and `local_decks d`: made or changed here.
#define CARD_EDITED                                                                                                    \
    "EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=c.scope AND o.entity_kind='card' AND o.entity_id=c.id"          \
    " AND o.action IN ('create','update') AND o.sync_retired=0)"
// Retired outbox entries and actions other than create and update don't count. The query takes a
// deck if either this or the edit of its cover card holds.
#define DECK_EDITED                                                                                                    \
    "EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=d.scope AND o.entity_kind='deck' AND o.entity_id=d.id"          \
    " AND o.action IN ('create','update') AND o.sync_retired=0)"

// Without a root the user's own cards that have no image of their present state: among years of cards these are few,
// and the index finds them without reading the cards. A lost file is noticed where it is shown. Only a root must have
// all files, so all of its cards are looked at.
#define CANDIDATES                                                                                                       \
    "(SELECT k.rowid FROM local_cards k INDEXED BY local_card_list WHERE ?2 IS NULL AND k.scope=?1 AND NOT EXISTS("      \
    "SELECT 1 FROM local_thumbnails t WHERE t.scope=k.scope AND t.kind='card' AND t.entity_id=k.id"                      \
    " AND t.card_id=k.id AND t.local_revision=k.local_revision)"                                                         \
    " UNION ALL SELECT k.rowid FROM local_download_members m JOIN local_cards k ON k.scope=m.scope AND k.id=m.entity_id" \
    " WHERE m.scope=?1 AND m.deck_id=?2 AND m.kind='card')"

// A cover from outside the root is no target, because `any_visibility_in` would answer its save
// with a conflict.
#define CARD_OF_ROOT                                                                                                   \
    "EXISTS(SELECT 1 FROM local_download_members m WHERE m.scope=c.scope AND m.deck_id=?2"                             \
    " AND m.kind='card' AND m.entity_id=c.id)"

// ?1 scope, ?2 download root, ?3 whether hidden material counts, ?4 what to skip, ?5 whether the root is a program,
// ?6 whether an image of any revision will do and notes need none.
constexpr const char* targets_sql =
    "WITH targets AS ("
    " SELECT c.*,'card' AS owner_kind,c.id AS owner_id FROM local_cards c"
    " WHERE +c.scope=?1 AND c.rowid IN " CANDIDATES " AND (?2 IS NOT NULL OR " CARD_EDITED ")"
    " AND (?3 OR (" CARD_VISIBLE " AND " CARD_ACCESSIBLE "))"
    " AND (NOT ?6 OR NOT EXISTS(SELECT 1 FROM local_download_members m WHERE m.scope=c.scope AND m.deck_id=?2"
    " AND m.kind='card' AND m.entity_id=c.id AND json_extract(m.learning,'$.localProgramNote')=1))"
    " UNION ALL"
    " SELECT c.*,'deck' AS owner_kind,d.id AS owner_id FROM local_decks d"
    " JOIN local_cards c ON c.scope=d.scope AND c.id=d.cover_card_id"
    " WHERE c.scope=?1 AND (?2 IS NOT NULL OR NOT EXISTS("
    "SELECT 1 FROM local_thumbnails t WHERE t.scope=c.scope AND t.kind='deck' AND t.entity_id=d.id"
    " AND t.card_id=c.id AND t.local_revision=c.local_revision))"
    " AND (CASE WHEN ?2 IS NULL THEN (" CARD_EDITED " OR " DECK_EDITED ") AND " DECK_VISIBLE " AND " DECK_ACCESSIBLE
    " ELSE (d.id=?2 OR (?5 AND EXISTS(SELECT 1 FROM local_download_members m WHERE m.scope=d.scope AND m.deck_id=?2"
    " AND m.kind='deck' AND m.entity_id=d.id AND json_extract(m.learning,'$.requiredCover')=1)))"
    " AND " CARD_OF_ROOT " END) AND (?3 OR (" DECK_VISIBLE ")))"
    " SELECT json_object('id',c.owner_id,'kind',c.owner_kind,'cardId',c.id,'localRevision',c.local_revision,"
    "'editorRevision',c.canonical_editor_revision,'contentVersion',c.canonical_content_version,"
    "'downloadRootId',CASE WHEN NOT ?5 THEN NULL WHEN c.owner_kind='deck' THEN c.owner_id"
    " ELSE (SELECT json_extract(m.learning,'$.downloadRootId') FROM local_download_members m"
    " WHERE m.scope=c.scope AND m.deck_id=?2 AND m.kind='card' AND m.entity_id=c.id) END,"
    "'renderLocally',EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=c.scope AND o.entity_kind='card'"
    " AND o.entity_id=c.id AND " IS_UNSETTLED ")),t.bytes_hash,t.byte_count"
    " FROM targets c LEFT JOIN local_thumbnails t ON t.scope=c.scope AND t.kind=c.owner_kind"
    " AND t.entity_id=c.owner_id AND t.card_id=c.id AND (?6 OR t.local_revision=c.local_revision)"
    " WHERE (c.owner_kind || ':' || c.owner_id) NOT IN (SELECT value FROM json_each(?4))"
    " ORDER BY c.id NOT IN (SELECT value FROM json_each(?7)),c.owner_kind,c.owner_id";

// How cards are drawn at present. Raise it when the images of unchanged cards have become wrong.
constexpr std::int64_t drawing = 2;

// `ready` is false only for a root still being checked, since `find_root` refuses the other
// states.
struct Root {
    bool program = false;
    bool ready = false;
};

// An unknown download gives the same Conflict as one in an unsuitable state.
Result<Root> find_root(sql::Connection& connection, std::int64_t scope, const std::string& id) {
    TRY_LET(const auto root,
            connection.row<std::string, bool>("SELECT state,root_kind='program' FROM local_deck_downloads"
                                              " WHERE scope=? AND deck_id=?",
                                              scope, id));
    if (!root) return std::unexpected(LibraryError::Conflict);
    const auto& [state, program] = *root;
    if (state != "checking" && state != "ready") return std::unexpected(LibraryError::Conflict);
    return Root{.program = program, .ready = state == "ready"};
}

}  // namespace

// Without a root only edited material is searched, and the query leaves out what already has an
// image of its revision. With a root its members are all candidates, and the loop below decides by
// their files.
Result<std::vector<Json>> targets(sql::Connection& connection, const std::filesystem::path& images, std::int64_t scope,
                                  const std::optional<std::string>& root, const std::vector<std::string>& skip,
                                  std::size_t limit, bool exclude_notes, const std::vector<std::string>& first,
                                  assets::Look look) {
    bool any_visibility = false, program = false, any_revision = false;
    if (root) {
        TRY_LET(const Root place, find_root(connection, scope, *root));
        // The same rule as in `any_visibility_in`: if the two differed, targets would be listed
        // whose source and save are then judged otherwise.
        any_visibility = place.program || !place.ready;
        program = place.program;
        // A ready program can be used with outdated images. A card at revision 5 with an intact
        // image of revision 3 is then no target, but it is one while the program is still being
        // checked or when `exclude_notes` is false.
        any_revision = exclude_notes && place.program && place.ready;
    }
    const std::string skipped = Json::array({skip.begin(), skip.end()}).dump();
    // The last parameter is ?7, the cards on the screen. NOT IN yields 0 for them and 1 for the
    // others, so they sort first; after that cards come before decks, and ids decide the rest.
    TRY_LET(auto rows, connection.query(targets_sql, scope, root, any_visibility, skipped, program, any_revision,
                                        Json::array({first.begin(), first.end()}).dump()));
    std::vector<Json> found;
    // The limit counts targets, not rows. With a limit of 1 and 200 intact images in front, 201
    // rows are looked at, and no file after that.
    while (found.size() < limit) {
        TRY_LET(const bool row, rows.step());
        if (!row) break;
        TRY_LET(const auto hash, rows.optional_text(1));
        TRY_LET(const auto byte_count, rows.optional_integer(2));
        // Both columns are null when the join found no fitting image row, and the file check is
        // then skipped. A recorded image whose file fails the check makes its owner a target as
        // well.
        if (hash && byte_count && assets::verified(images, *hash, static_cast<std::uint64_t>(*byte_count), look))
            continue;
        TRY_LET(const std::string text, rows.text(0));
        TRY_LET(Json target, Json::parse(text));
        found.push_back(std::move(target));
    }
    return found;
}

Result<void> outdate_former_images(sql::Connection& connection) {
    // The database keeps the number in its header, where SQLite leaves room for one of the application's own.
    TRY_LET(const auto drawn, connection.first_integer("PRAGMA application_id"));
    // Each later call ends here after one cheap read, so `run` can afford to ask before every
    // search.
    if (drawn == drawing) return {};
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    // The rows stay, so `read_batch` still returns these images, now as stale, until a save
    // overwrites them. The LEFT JOIN keeps images whose owner is no deck; for them only the edit
    // of the card counts.
    TRY(connection.run("UPDATE local_thumbnails AS t SET local_revision=-1 WHERE EXISTS(SELECT 1 FROM local_cards c"
                       " LEFT JOIN local_decks d ON d.scope=c.scope AND d.id=t.entity_id"
                       " WHERE c.scope=t.scope AND c.id=t.card_id AND (" CARD_EDITED " OR " DECK_EDITED "))"));
    TRY(connection.script("PRAGMA application_id=" + std::to_string(drawing)));
    return transaction.commit();
}

// An empty result means that nothing in the root lacks its image. One hit is enough to answer
// that, so the search ends at the first.
Result<std::vector<Json>> pending(sql::Connection& connection, const std::filesystem::path& images, std::int64_t scope,
                                  const std::string& root, assets::Look look) {
    return targets(connection, images, scope, root, {}, 1, true, {}, look);
}

}  // namespace library::thumbnails
