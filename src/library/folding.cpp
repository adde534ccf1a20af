/*
 * Keeps the queue of unsent operations short. One entry point merges a card's save with the one
 * before it; the other drops all operations of something that was created and deleted before the
 * server was sent any of it. Both make their checks before the first write, and if one fails they
 * leave the queue as it is and still report success. An operation that is dropped leaves a small
 * 'folded' row, which keeps an operation id taken. The writes belong to the caller's transaction.
 */
#include "library/folding.h"

#include <algorithm>
#include <optional>
#include <set>

#include "deck_archive/links.h"
#include "library/queue.h"

namespace library::folding {

namespace {

// A card's row in the queue. The sequence is its key and also its place in the order.
struct Save {
    std::int64_t sequence = 0;
    std::string action;
    Json payload;
};

// What other cards are linked by. Looking for it spares reading the many cards without links.
constexpr std::string_view link_attribute = "data-card-id";

// The condition is pasted into the SQL and must end in the placeholder that the sequence is bound
// to, so pass constants only. With saves 3, 5 and 9, "=?" for 9 reads 9 and "<?" reads 5, the
// nearest earlier one.
Result<std::optional<Save>> read_save(sql::Connection& connection, const std::string& condition, std::int64_t scope,
                                      const std::string& card, std::int64_t sequence) {
    return connection.row<Save>("SELECT sequence,action,payload FROM local_outbox WHERE scope=? AND"
                                " entity_kind='card' AND entity_id=? AND sync_retired=0 AND sequence" +
                                    condition + " ORDER BY sequence DESC LIMIT 1",
                                scope, card, sequence);
}

// Whether learning since then may refer to the card. Runs and tests hold the cards they were made of, and only what was
// opened in a run is reviewed.
Result<bool> learned(sql::Connection& connection, std::int64_t scope, const std::string& card, std::int64_t since) {
    // This cheap question comes first, so that the texts of runs and tests are searched only if
    // something other than library edits was queued since. 'folded' rows are left out, or each
    // dropped operation would look like learning.
    TRY_LET(const auto recent,
            connection.first_integer("SELECT EXISTS(SELECT 1 FROM local_outbox WHERE scope=? AND sequence>?"
                                     " AND entity_kind NOT IN ('folder','deck','card','route','folded'))",
                                     scope, since));
    if (recent == 0) return false;
    // A plain text search for the id. A chance match only means that the operations stay in the
    // queue.
    TRY_LET(
        const auto found,
        connection.first_integer("SELECT EXISTS("
                                 "SELECT 1 FROM local_learning_study_work WHERE scope=?1 AND instr(run,?2)"
                                 " UNION ALL SELECT 1 FROM local_learning_test_work WHERE scope=?1 AND instr(test,?2))",
                                 scope, card));
    return found == 1;
}

// An edit of the document alone passes here, and fold_save then need not ask about learning.
bool same_questions(const Json& before, const Json& after) {
    return before["bundle"]["recallItems"] == after["bundle"]["recallItems"] &&
           before["bundle"]["quizzes"] == after["bundle"]["quizzes"];
}

// The row's operation id stays taken: repeated late, its request must not be carried out again.
Result<void> retire(sql::Transaction& transaction, std::int64_t sequence) {
    // Ends the waiting in both directions. A caller that still needs what the row waited for has
    // to copy it before, as move_back does.
    TRY(transaction->run("DELETE FROM local_outbox_dependencies WHERE sequence=?1 OR depends_on=?1", sequence));
    // Replaced, because SQLite joins the pages of deleted rows only: each shrunk one would keep a page for itself.
    TRY(transaction->run("REPLACE INTO local_outbox(sequence,scope,operation_id,entity_kind,entity_id,action,"
                         "local_revision,request_hash,payload,receipt,sync_retired)"
                         " SELECT sequence,scope,operation_id,'folded','','none',local_revision,'','{}','null',1"
                         " FROM local_outbox WHERE sequence=?",
                         sequence));
    return {};
}

// Images that only the forgotten save of the card had. Their files go with the next start.
Result<void> release_images(sql::Transaction& transaction, std::int64_t scope, const std::string& card,
                            const Json& payload) {
    // Call this after the forgotten row was retired or rewritten. While its old payload is still
    // in the queue, the search below finds the image there and deletes nothing.
    const Json::Array* references = payload["assetRefs"].items();
    if (!references) return {};
    for (const Json& reference : *references) {
        TRY(transaction->run("DELETE FROM local_assets WHERE scope=?1 AND id=?2"
                             " AND NOT EXISTS(SELECT 1 FROM local_card_assets WHERE scope=?1 AND asset_id=?2)"
                             " AND NOT EXISTS(SELECT 1 FROM local_outbox WHERE scope=?1 AND entity_kind='card'"
                             " AND entity_id=?3 AND instr(payload,?2))",
                             scope, reference["assetId"].text(), card));
    }
    return {};
}

// The later save takes the place of the earlier one in the queue, and everything that waits for that one.
Result<void> move_forward(sql::Transaction& transaction, const Save& earlier, const Save& later, const Json& payload) {
    // Read before retire, which blanks the hash and the receipt. If save 5 has the id A and save 9
    // the id B, row 5 ends with B and the merged payload, and row 9 is a folded one with A. A late
    // repetition of either request thus still finds its id.
    TRY_LET(const auto row, transaction->row<std::string, std::string, std::string, std::int64_t, std::string>(
                                "SELECT operation_id,request_hash,receipt,local_revision,"
                                "(SELECT operation_id FROM local_outbox WHERE sequence=?)"
                                " FROM local_outbox WHERE sequence=?",
                                earlier.sequence, later.sequence));
    const auto& [operation, request_hash, receipt, revision, replaced] = *row;
    TRY(retire(transaction, later.sequence));
    // Never two rows with one id, not even on the way.
    TRY(transaction->run("UPDATE local_outbox SET operation_id='' WHERE sequence=?", later.sequence));
    // The action is not touched, so a creation remains one. The sequence stays too, and with it
    // the dependencies of all that wait for this row.
    TRY(transaction->run("UPDATE local_outbox SET operation_id=?,request_hash=?,receipt=?,local_revision=?,payload=?"
                         " WHERE sequence=?",
                         operation, request_hash, receipt, revision, payload.dump(), earlier.sequence));
    TRY(transaction->run("UPDATE local_outbox SET operation_id=? WHERE sequence=?", replaced, later.sequence));
    return {};
}

// The merged save stays in the later place and keeps its own id, hash and receipt. It takes over
// what the earlier one waited for, which must be copied before retire deletes it; OR IGNORE passes
// over what both waited for. Other operations that wait for the earlier save would lose their
// dependency, so fold_save comes here only if there are none.
Result<void> move_back(sql::Transaction& transaction, const Save& earlier, const Save& later, const Json& payload) {
    TRY(transaction->run("INSERT OR IGNORE INTO local_outbox_dependencies(sequence,depends_on)"
                         " SELECT ?,depends_on FROM local_outbox_dependencies WHERE sequence=?",
                         later.sequence, earlier.sequence));
    TRY(retire(transaction, earlier.sequence));
    TRY(transaction->run("UPDATE local_outbox SET payload=? WHERE sequence=?", payload.dump(), later.sequence));
    return {};
}

// Of a deletion: every operation that has to do with what was deleted. None: something still there needs them.
struct Deleted {
    // Ordered, so the first is the oldest operation; forget_deleted looks for learning from there
    // on.
    std::set<std::int64_t> sequences;
    std::set<std::string, std::less<>> cards;
};
// Starts from all operations of the deleted entity, adds those that wait for them, then all others
// of the entities these change, until nothing new turns up. For a deck created at 2 and deleted at
// 8, a card creation 3 that waits for 2 comes in, and with it every later save of that card. The
// last column tells whether a row may go: an unsent deck, card or route operation whose entity was
// created in this queue and is no longer in its table.
Result<std::optional<Deleted>> operations_to_forget(sql::Connection& connection, std::int64_t scope,
                                                    std::int64_t sequence) {
    // Whatever waits for an operation of the entity, and all other operations of what that changes.
    TRY_LET(
        const auto rows,
        connection.rows<std::int64_t, std::string, std::string, bool>(
            "WITH RECURSIVE gone(sequence) AS ("
            "SELECT e.sequence FROM local_outbox d JOIN local_outbox e ON e.scope=d.scope AND e.entity_kind=d.entity_kind"
            " AND e.entity_id=d.entity_id WHERE d.sequence=?1"
            " UNION SELECT w.sequence FROM gone g JOIN local_outbox_dependencies w ON w.depends_on=g.sequence"
            " UNION SELECT e.sequence FROM gone g JOIN local_outbox o ON o.sequence=g.sequence JOIN local_outbox e"
            " ON e.scope=o.scope AND e.entity_kind=o.entity_kind AND e.entity_id=o.entity_id)"
            " SELECT o.sequence,o.entity_kind,o.entity_id,o.entity_kind IN ('deck','card','route') AND o.sync_retired=0"
            " AND o.frozen_envelope IS NULL AND o.sync_receipt IS NULL"
            " AND EXISTS(SELECT 1 FROM local_outbox made WHERE made.scope=o.scope AND made.entity_kind=o.entity_kind"
            " AND made.entity_id=o.entity_id AND made.action='create')"
            " AND NOT EXISTS(SELECT 1 FROM local_decks e WHERE o.entity_kind='deck' AND e.scope=o.scope AND e.id=o.entity_id)"
            " AND NOT EXISTS(SELECT 1 FROM local_cards e WHERE o.entity_kind='card' AND e.scope=o.scope AND e.id=o.entity_id)"
            " AND NOT EXISTS(SELECT 1 FROM local_routes e WHERE o.entity_kind='route' AND e.scope=o.scope"
            " AND e.id=o.entity_id)"
            " FROM gone g JOIN local_outbox o ON o.sequence=g.sequence WHERE o.scope=?2",
            sequence, scope));
    Deleted deleted;
    for (const auto& [operation, kind, id, forgettable] : rows) {
        // A single row that has to stay keeps them all, as it is tied to the others by a
        // dependency or a common entity.
        if (!forgettable) return std::nullopt;
        deleted.sequences.insert(operation);
        if (kind == "card") deleted.cards.insert(id);
    }
    return deleted;
}

Result<bool> linked_from_elsewhere(sql::Connection& connection, std::int64_t scope, const Deleted& deleted) {
    if (deleted.cards.empty()) return false;
    // The text search leaves only payloads with a link attribute, so few documents have to be
    // parsed.
    TRY_LET(auto row, connection.query("SELECT sequence,json_extract(payload,'$.bundle.document') FROM local_outbox"
                                       " WHERE scope=? AND entity_kind='card' AND instr(payload,?)",
                                       scope, link_attribute));
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) return false;
        TRY_LET(const std::int64_t sequence, row.integer(0));
        TRY_LET(const auto text, row.optional_text(1));
        // Links in operations that are themselves about to go do not count.
        if (!text || deleted.sequences.contains(sequence)) continue;
        TRY_LET(const Json document, Json::parse(*text));
        const auto links = deck_archive::links::card_links(document);
        if (std::ranges::any_of(links.targets, [&](const auto& card) { return deleted.cards.contains(card); })) {
            return true;
        }
    }
}

}  // namespace

// The sequence is that of the later save. It must be an update, and the save before it a creation
// or an update; a deletion in between is never folded over.
Result<void> fold_save(sql::Transaction& transaction, std::int64_t scope, const std::string& card,
                       std::int64_t sequence) {
    sql::Connection& connection = transaction.connection();
    TRY_LET(const auto later, read_save(connection, "=?", scope, card, sequence));
    TRY_LET(const auto earlier, read_save(connection, "<?", scope, card, sequence));
    if (!earlier || !later || later->action != "update" || earlier->action == "delete") return {};
    // A row with a frozen envelope or a sync receipt counts as sent, and its content must not
    // change any more.
    TRY_LET(const auto sent, connection.first_integer("SELECT frozen_envelope IS NOT NULL OR sync_receipt IS NOT NULL"
                                                      " FROM local_outbox WHERE sequence=?",
                                                      earlier->sequence));
    if (sent != 0) return {};
    // A run or test may hold the questions of the earlier save. If they changed and the card was
    // learned since, both saves stay.
    if (!same_questions(earlier->payload, later->payload)) {
        TRY_LET(const bool needed, learned(connection, scope, card, earlier->sequence));
        if (needed) return {};
    }

    // The merged payload has the later content on the earlier base. Saves that expected revisions
    // 4 and 5 become one that expects 4, because 5 came only from the save that disappears.
    // learningChanged is set if either save had it, while deckTag remains only if both did.
    const Json& before = earlier->payload;
    Json payload = later->payload;
    if (before.contains("learningChanged")) payload.set("learningChanged", true);
    if (before["deckTag"].is_null()) payload.erase("deckTag");
    payload.set("expectedLocalRevision", before["expectedLocalRevision"]);
    if (earlier->action == "create") payload = queue::creation_of(before, std::move(payload));

    // A card is sent after those that it links to, and before those that link to it.
    if (deck_archive::links::card_links(later->payload["bundle"]["document"]).targets.empty()) {
        // Without links the card needs no other card sent first, so it can take the earlier place,
        // where the operations that wait for it still find it.
        TRY(move_forward(transaction, *earlier, *later, payload));
    } else {
        TRY_LET(const auto awaited,
                connection.first_integer("SELECT EXISTS(SELECT 1 FROM local_outbox_dependencies WHERE depends_on=?"
                                         " AND sequence!=?)",
                                         earlier->sequence, sequence));
        // Moving back is no choice for a creation, as the remaining row would be an update of a
        // card that was never created. Nor is it one if any operation but the later save waits for
        // the earlier. Both rows then stay.
        if (earlier->action == "create" || awaited != 0) return {};
        TRY(move_back(transaction, *earlier, *later, payload));
    }
    return release_images(transaction, scope, card, earlier->payload);
}

// The sequence is that of the deletion, whose own row is retired with the others.
Result<void> forget_deleted(sql::Transaction& transaction, std::int64_t scope, std::int64_t sequence) {
    sql::Connection& connection = transaction.connection();
    TRY_LET(const auto deleted, operations_to_forget(connection, scope, sequence));
    if (!deleted) return {};
    for (const std::string& card : deleted->cards) {
        // Counts from the oldest operation of the whole group, not of this card. The set cannot be
        // empty here, since each card came with a sequence.
        TRY_LET(const bool needed, learned(connection, scope, card, *deleted->sequences.begin()));
        if (needed) return {};
    }
    TRY_LET(const bool linked, linked_from_elsewhere(connection, scope, *deleted));
    if (linked) return {};
    // Kept aside, because the loop retires this row too and blanks both values.
    TRY_LET(const auto answered, (transaction->row<std::string, std::string>(
                                     "SELECT request_hash,receipt FROM local_outbox WHERE sequence=?", sequence)));
    const auto& [request_hash, receipt] = *answered;
    for (const std::int64_t operation : deleted->sequences) {
        // Entity and payload have to be read before retire replaces them. An image that two saves
        // of a card share survives the first round, as the second payload still names it, and goes
        // with the last.
        TRY_LET(const auto card,
                connection.first_text("SELECT entity_id FROM local_outbox WHERE sequence=?", operation));
        TRY_LET(const auto text, connection.first_text("SELECT payload FROM local_outbox WHERE sequence=?", operation));
        TRY_LET(const Json payload, Json::parse(text.value_or("{}")));
        TRY(retire(transaction, operation));
        TRY(release_images(transaction, scope, card.value_or(""), payload));
    }
    // The deletion itself has just been answered, and a repetition of it gets the same answer.
    TRY(transaction->run("UPDATE local_outbox SET request_hash=?,receipt=? WHERE sequence=?", request_hash, receipt,
                         sequence));
    return {};
}

}  // namespace library::folding
