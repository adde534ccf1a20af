/*
 * Turns the staged snapshot of a download into content of the library, within the caller's
 * transaction. `activate` clears the old member list and feeds the staged entries in order to
 * `Activation::take`, which writes the new members and collects changes, fingerprints and totals.
 * Only when `check` finds that the totals agree with the manifest are the changes applied,
 * directly for a deck and through `store_program` for a program. Then the download is marked as
 * checking, its stage is emptied and the members are pruned. `learning` reads the stored members
 * of a usable deck back.
 */
#include "library/downloads/activation.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "base/identifier.h"
#include "library/downloads/pruning.h"
#include "library/downloads/snapshot_entry.h"
#include "library/downloads/staging.h"
#include "library/learning.h"
#include "library/sync/projection.h"
#include "library/sync/records.h"
#include "library/visibility.h"
#include "library/written_list.h"
#include "store/fingerprint.h"

namespace library::downloads {

namespace {

constexpr auto malformed = LibraryError(LibraryError::Storage);

// Reads a snapshot entry by entry: what it holds, what becomes of the download's members, and what the library takes.
struct Activation {
    // References to what the caller holds, so an `Activation` mustn't outlive the call that made
    // it.
    sql::Transaction& transaction;
    std::int64_t scope;
    const std::string& root;
    bool is_program = false;
    // Filled for a program only; a deck download leaves nothing out.
    std::set<std::string> excluded = {};

    std::optional<std::string> title = {};
    // Null until the program's entry has been read. That is how a second such entry is noticed,
    // and how `activate` chooses the way to store the result.
    Json program = {};
    // Held back until the whole snapshot has been checked, so nothing from a damaged one is
    // projected.
    std::vector<Json> changes = {};
    // The fingerprints of all entries joined in their order; the manifest's checksum is the
    // fingerprint of this string, so a lost or displaced entry changes it.
    std::string fingerprints = {};
    // The keys double as the list of kinds an entry may have. `activate` adds "program" for a
    // program, so a program entry inside a deck download is malformed.
    std::map<std::string, std::int64_t, std::less<>> counts = {{"assets", 0}, {"card", 0},     {"deck", 0},
                                                               {"folder", 0}, {"packages", 0}, {"route", 0}};
    // Keyed by hash, so an image that several entries use counts once.
    std::map<std::string, std::uint64_t> images = {};
    // Filled by `take_deck` and read when cards are kept, so a deck's entry has to come before
    // those of its cards.
    std::set<std::string> editable = {};

    // Entries that are left out still go into the fingerprints and totals, because the manifest
    // describes the whole snapshot and not the part this device wants.
    Result<void> take(std::string_view text) {
        fingerprints += store::fingerprint(text);
        TRY_LET(SnapshotEntry entry, SnapshotEntry::read(text));
        const auto count = counts.find(entry.kind);
        // "assets" and "packages" are totals in the manifest and not kinds of entry, though they
        // share the map.
        if (count == counts.end() || entry.kind == "assets" || entry.kind == "packages") {
            return std::unexpected(malformed);
        }
        ++count->second;
        if (entry.kind == "program") return take_program(entry);

        // An entry is left out with the deck that owns it, and a deck also by its own id.
        const bool left_out = excluded.contains(entry.deck) || (entry.kind == "deck" && excluded.contains(entry.id));
        // Nothing of an excluded entry is written, so a newer version of it is no reason to stop.
        if (!left_out) TRY(refuse_older(entry));
        if (entry.kind == "deck") TRY(take_deck(entry));
        TRY_LET(const std::int64_t packages, entry.read_packages());
        counts["packages"] += packages;
        TRY(entry.count_images(images));
        return left_out ? Result<void>{} : keep(std::move(entry));
    }

    // Accepts one entry, whose own id and summary id both equal the root, with a valid
    // publication.
    Result<void> take_program(const SnapshotEntry& entry) {
        const Json& data = entry.data();
        if (entry.id != root || data["summary"]["id"] != Json(entry.id) || !program.is_null() ||
            !valid_id(data["bindings"]["publicationId"].text())) {
            return std::unexpected(malformed);
        }
        title = data["summary"]["title"].optional_text();
        program = data;
        return {};
    }

    // The device may have heard of a later version since the snapshot was made.
    Result<void> refuse_older(const SnapshotEntry& entry) {
        // Looks at two places: the last known state from the server, and edits made here that the
        // server has applied. The comparison is strict: with an entry at revision 5, a known 5
        // passes and a known 6 is a conflict. It isn't called malformed, since the snapshot is
        // sound and merely late.
        TRY_LET(const auto newer,
                transaction->first_integer(
                    "SELECT EXISTS(SELECT 1 FROM local_server_shadows WHERE scope=?1 AND entity_kind=?2"
                    " AND entity_id=?3 AND json_extract(canonical_json,'$.revision')>?4"
                    " UNION ALL SELECT 1 FROM local_outbox WHERE scope=?1 AND entity_kind=?2 AND entity_id=?3"
                    " AND json_extract(sync_receipt,'$.status')='applied'"
                    " AND json_extract(sync_receipt,'$.revision')>?4)",
                    scope, entry.kind, entry.id, entry.revision));
        if (newer == 1) return std::unexpected(LibraryError::Conflict);
        return {};
    }

    Result<void> take_deck(const SnapshotEntry& entry) {
        const Json& data = entry.data();
        // In a program the title comes from the program's entry instead.
        if (!is_program && entry.id == root) title = data["title"].optional_text();
        if (data["editable"].boolean() != true) return {};
        // Finds the deck only if it is in the library for its own sake and not just through a
        // download. No row comes back otherwise, so the test below is for presence and not for a
        // value.
        TRY_LET(const auto own,
                transaction->first_integer("SELECT 1 FROM local_decks d WHERE d.scope=?1 AND d.id=?2 AND NOT EXISTS("
                                           "SELECT 1 FROM local_download_only o WHERE o.scope=d.scope"
                                           " AND o.kind='deck' AND o.entity_id=d.id)",
                                           scope, entry.id));
        if (own || entry.id == root) editable.insert(entry.id);
        return {};
    }

    // True for the deck of notes and for the deck of any module. The program's entry must have
    // been read by then; in a deck download `program` is null and nothing is bound.
    bool binds(const std::string& deck) const {
        const Json& bindings = program["bindings"];
        if (bindings["notesDeckId"] == Json(deck)) return true;
        const Json::Array* modules = bindings["modules"].items();
        return modules &&
               std::ranges::any_of(*modules, [&](const Json& module) { return module["deckId"] == Json(deck); });
    }

    // Builds what the member row keeps for study, apart from the library's own rows. `editable` is
    // narrower here than in `keep`: it holds only for entries of the root deck, not for other
    // editable decks of a program. A route is stored whole, because a default route has no other
    // place.
    Json learning(const SnapshotEntry& entry) const {
        const Json& data = entry.data();
        const bool deck = entry.kind == "deck";
        return {{"defaultRoute", data["isDefault"]},
                {"downloadRootId", data["downloadRootId"]},
                {"editable", entry.deck == root && editable.contains(root) && entry.kind != "folder"},
                {"ownerDeckId", entry.deck},
                {"packages", data["packages"]},
                {"programDeck", deck && data["deckLearning"].is_object()},
                {"programNote", data["programNote"]},
                {"recallDefinitions", data["recallDefinitions"]},
                {"requiredCover", deck && binds(entry.id)},
                {"reviewState", data["reviewState"]},
                {"structure", entry.kind == "route" ? data : Json()}};
    }

    // The member row comes first, from the untouched data, since the steps below strip keys that
    // it needs and move the quizzes away.
    Result<void> keep(SnapshotEntry entry) {
        TRY(transaction->run("INSERT INTO local_download_members VALUES (?,?,?,?,?)", scope, root, entry.kind, entry.id,
                             learning(entry).dump()));
        // A deck's default route isn't one of the user's routes: it is read from the member.
        if (entry.kind == "route" && entry.data()["isDefault"].boolean() == true) return {};
        Json data = entry.data();
        if (!data.is_object()) return std::unexpected(malformed);
        // Where the user can edit the card, or it is a program's note, its quizzes go back into
        // the bundle that the library stores.
        if (entry.kind == "card" && (editable.contains(entry.deck) || data["programNote"].is_object())) {
            Json bundle = data["bundle"];
            if (!bundle.is_null() && !bundle.is_object()) return std::unexpected(malformed);
            bundle.set("quizzes", std::move(entry.quizzes));
            data.set("bundle", std::move(bundle));
        }
        // These belong to the download and were saved in the member row above. `deckLearning`
        // isn't removed, because `store_program` still reads it from the changes.
        for (const char* key : {"packages", "recallDefinitions", "reviewState", "programNote", "downloadRootId"}) {
            data.erase(key);
        }
        // Has to be asked before the projection, after which the row would exist in any case. What
        // is new here is marked as present through a download only; what was there before isn't
        // marked.
        TRY_LET(const bool exists, sync::row_exists(transaction.connection(), scope, entry.kind, entry.id));
        if (!exists) {
            TRY(transaction->run("INSERT OR IGNORE INTO local_download_only VALUES (?,?,?)", scope, entry.kind,
                                 entry.id));
        }
        entry.record.set("data", std::move(data));
        changes.push_back(std::move(entry.record));
        return {};
    }

    // Compares the complete set of counts, so a kind with zero entries must be in the manifest
    // too. Two images of 300 and 200 bytes used by five cards give 2 assets and 500 bytes. A
    // missing title means that the root's entry never came or had none.
    Result<void> check(const Json& manifest) {
        counts["assets"] = static_cast<std::int64_t>(images.size());
        std::uint64_t bytes = 0;
        for (const auto& [hash, size] : images) bytes += size;
        Json counted = Json::object();
        for (const auto& [kind, count] : counts) counted.set(kind, count);
        if (!title || manifest["checksum"] != Json(store::fingerprint(fingerprints)) || manifest["counts"] != counted ||
            manifest["bytes"] != Json(bytes)) {
            return std::unexpected(malformed);
        }
        return {};
    }

    Result<void> store_program() {
        const Json& cover = program["coverCardId"];
        const Json& notes = program["bindings"]["notesDeckId"];
        const bool has_notes = notes.is_string() && !excluded.contains(std::string(notes.text()));
        // The cover must be a card among the members. With the notes deck excluded its cards were
        // left out of them, and the cover may be one of those, so the test is skipped.
        if (cover.is_string() && !excluded.contains(std::string(notes.text()))) {
            TRY_LET(const auto listed,
                    transaction->first_integer("SELECT 1 FROM local_download_members WHERE scope=? AND deck_id=?"
                                               " AND kind='card' AND entity_id=?",
                                               scope, root, cover.text()));
            if (!listed) return std::unexpected(malformed);
        }
        // Recommendations were made on this device and hold for as long as the study does.
        TRY(transaction->run(
            "INSERT INTO local_program_materials VALUES (?,?,?) ON CONFLICT(scope,participation_id) DO UPDATE SET"
            " snapshot=CASE WHEN json_type(local_program_materials.snapshot,'$.aiRecommendations')='object'"
            " AND json_extract(local_program_materials.snapshot,'$.study.id')"
            "=json_extract(excluded.snapshot,'$.study.id')"
            " THEN json_set(excluded.snapshot,'$.aiRecommendations',"
            "json_extract(local_program_materials.snapshot,'$.aiRecommendations')) ELSE excluded.snapshot END",
            scope, root, program.dump()));
        // The decks have to be in the library before their learning data is stored below. The
        // changes are read once more after this call.
        TRY(sync::apply_projection(transaction, scope, std::nullopt, changes, sync::Source::Program));
        // Cleared and rebuilt, so a deck that has left the program, or is now excluded, keeps no
        // learning data from the earlier snapshot.
        TRY(transaction->run("DELETE FROM local_program_deck_learning WHERE scope=? AND participation_id=?", scope,
                             root));
        for (const Json& change : changes) {
            const Json& learning = change["data"]["deckLearning"];
            if (change["kind"].text() != "deck" || !learning.is_object()) continue;
            TRY(learning::store_program_deck(transaction.connection(), scope, root, std::string(change["id"].text()),
                                             learning));
        }
        TRY(learning::settle_unknown_program_ratings(transaction, scope, root));
        // Without a wanted notes deck there is nothing to add. Otherwise unsent notes must be
        // listed again, since the old members were cleared and the snapshot can't contain them.
        if (!has_notes) return {};
        // Notes that the user wrote meanwhile and the server has yet to receive.
        TRY(transaction->run(
            "INSERT OR IGNORE INTO local_download_members(scope,deck_id,kind,entity_id,learning)"
            " SELECT c.scope,?2,'card',c.id,json_object('downloadRootId',c.deck_id,'localProgramNote',1)"
            " FROM local_cards c WHERE c.scope=?1 AND c.deck_id=?3 AND EXISTS("
            "SELECT 1 FROM local_outbox o WHERE o.scope=c.scope AND o.entity_kind='card' AND o.entity_id=c.id"
            " AND o.action='create' AND o.sync_retired=0 AND json_extract(o.payload,'$.programParticipationId')=?2)",
            scope, root, notes.text()));
        return {};
    }
};

// The comparison gives 0 or 1 for a known download; no row at all means that the root was never
// registered, which is an error and not a "no".
Result<bool> is_program(sql::Connection& connection, std::int64_t scope, const std::string& root) {
    TRY_LET(const auto program,
            connection.first_integer("SELECT root_kind='program' FROM local_deck_downloads WHERE scope=? AND deck_id=?",
                                     scope, root));
    if (!program) return std::unexpected(malformed);
    return program == 1;
}

}  // namespace

Result<void> activate(sql::Transaction& transaction, std::int64_t scope, const std::string& root, const Json& manifest,
                      const std::string& cursor) {
    Activation activation{transaction, scope, root};
    TRY_LET(activation.is_program, is_program(transaction.connection(), scope, root));
    if (activation.is_program) {
        // Adding the key both admits the program's entry and makes the manifest's counts include
        // it.
        activation.counts["program"] = 0;
        TRY_LET(activation.excluded, excluded_decks(transaction.connection(), scope));
    }
    // Must precede the entries, because `keep` inserts members without any provision for rows that
    // are already there.
    TRY(transaction->run("DELETE FROM local_download_members WHERE scope=? AND deck_id=?", scope, root));
    {
        // The block ends the statement before `reset_stage` changes the table it reads. Each text
        // is a view into the current row, valid until the next step, so `take` has to finish with
        // it within the round.
        TRY_LET(auto staged, transaction->query("SELECT wire FROM local_download_stage WHERE scope=? AND deck_id=?"
                                                " ORDER BY position",
                                                scope, root));
        while (true) {
            TRY_LET(const bool row, staged.step());
            if (!row) break;
            TRY_LET(const std::string_view text, staged.view(0));
            TRY(activation.take(text));
        }
    }
    // Member rows and download marks have been written by now, so a mismatch relies on the caller
    // to roll the transaction back.
    TRY(activation.check(manifest));
    if (activation.program.is_null()) {
        TRY(sync::apply_projection(transaction, scope, std::nullopt, activation.changes, sync::Source::Download));
    } else {
        TRY(activation.store_program());
    }
    // These images are here now; synchronisation needn't fetch them.
    TRY(transaction->run("DELETE FROM local_sync_pending_assets AS p WHERE p.scope=?1 AND EXISTS("
                         "SELECT 1 FROM local_assets a JOIN local_download_assets da ON da.scope=a.scope"
                         " AND da.bytes_hash=a.bytes_hash WHERE a.scope=p.scope AND a.id=p.asset_id"
                         " AND da.deck_id=?2)",
                         scope, root));
    // A deck that was usable stays so, even if the connection ends before its small images are complete.
    TRY(transaction->run("UPDATE local_deck_downloads SET state='checking',checksum=?,verified_cursor=?,title=?,"
                         "thumbnails_complete=(thumbnails_complete AND root_kind='deck') WHERE scope=? AND deck_id=?",
                         manifest["checksum"].text(), cursor, activation.title, scope, root));
    // The staged text has served its purpose, and a later download of this root starts from an
    // empty stage.
    TRY(reset_stage(transaction, scope, root));
    // Comes last, when the new member list stands, and takes the whole scope rather than this root
    // alone.
    return prune_members(transaction, scope);
}

// Gives the cards and routes of one deck download with their stored learning data. A root that
// isn't usable, is a program, or has been refused by the server yields an empty list and not an
// error. The fixed order by kind and id makes equal content give equal text.
Result<Json> learning(sql::Connection& connection, std::int64_t scope, const std::string& root) {
    WrittenList members;
    TRY(members.add_rows(connection,
                         "SELECT json_object('kind',m.kind,'id',entity_id,'data',json(learning))"
                         " FROM local_download_members m JOIN local_deck_downloads d USING(scope,deck_id)"
                         " WHERE scope=? AND deck_id=? AND " USABLE_DECK_ROOT(
                             "d") " AND d.root_kind='deck' AND m.kind IN ('card','route') AND NOT EXISTS("
                                  "SELECT 1 FROM local_material_access a WHERE a.scope=m.scope AND a.deck_id=m.deck_id)"
                                  " ORDER BY m.kind,entity_id",
                         scope, root));
    return std::move(members).json();
}

}  // namespace library::downloads
