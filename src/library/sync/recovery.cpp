/*
 * Settles queued operations whose answer can no longer arrive by comparing the bytes that were
 * sent with the records of a full snapshot. reconcile reads those operations in sequence order,
 * indexes the snapshot once and asks lost_receipt about each. Where the server's record agrees
 * with a creation, a receipt is built here and handed to acknowledge; otherwise the row is marked
 * as unknown. The index holds pointers and string views into the caller's entries, so these must
 * stay unchanged until reconcile returns.
 */
#include "library/sync/recovery.h"

#include <algorithm>
#include <map>
#include <optional>
#include <string>
#include <utility>

#include "base/identifier.h"
#include "base/json_list.h"
#include "library/downloads/program_roots.h"
#include "library/sync/equivalence.h"
#include "library/sync/receipts.h"
#include "library/sync/records.h"
#include "store/fingerprint.h"

namespace library::sync::recovery {

namespace {

// Filled by position from the SELECT in undecided, so the field order has to follow its columns.
struct Undecided {
    std::int64_t sequence = 0;
    std::string envelope;  // the bytes that were sent
};

Result<std::vector<Undecided>> undecided(sql::Connection& connection, std::int64_t scope) {
    return connection.rows<Undecided>("SELECT sequence,CAST(frozen_envelope AS TEXT) FROM local_outbox WHERE scope=?"
                                      " AND " OUTCOME_EXPIRED " ORDER BY sequence",
                                      scope);
}

// A deletion, or a record in another projection version, is treated as if the server had no such
// record, so nothing is confirmed from fields that may mean something else.
bool readable_upsert(const Json& record) {
    return record["action"].text() == "upsert" && record["projectionVersion"] == Json(1);
}

// Order and length count: local items 1,2 don't match server items 2,1. An item with a title of
// its own never matches, because only id and cardId are compared with the server's.
bool same_items(const Json& local, const Json& server) {
    return std::ranges::equal(elements(local), elements(server), [](const Json& ours, const Json& theirs) {
        return ours["titleOverride"].is_null() && same_fields(ours, theirs, {"id", "cardId"});
    });
}

bool same_deck(const Json& payload, const Json& data) {
    // The server may have taken an imported deck for one it had already.
    return !payload.contains("archiveImport") && payload["deckKind"] == data["kind"] &&
           same_fields(payload, data, {"lineId", "title", "description", "folderId"}) &&
           std::ranges::equal(elements(payload["cardIds"]), elements(data["cardIds"]));
}

// Sections are compared in order, each with its own items, so a section that was moved or has one
// item more makes the whole route unconfirmed.
bool same_route(const Json& payload, const Json& record) {
    const Json& structure = payload["structure"];
    const Json& data = record["data"];
    return payload["deckId"] == record["deckId"] &&
           same_fields(structure, data, {"title", "description", "quizPolicy", "isDefault", "archiveKey"}) &&
           same_items(structure["unsectionedItems"], data["unsectionedItems"]) &&
           std::ranges::equal(
               elements(structure["sections"]), elements(data["sections"]), [](const Json& ours, const Json& theirs) {
                   return same_fields(ours, theirs, {"id", "title", "description", "archiveKey", "requirements"}) &&
                          same_items(ours["items"], theirs["items"]);
               });
}

// Where the server put the card in its deck's default route.
std::optional<Json> default_route(const std::vector<Json>& entries, const Json& card) {
    const auto is_default = [&](const Json& entry) {
        return readable_upsert(entry) && entry["kind"].text() == "route" && entry["deckId"] == card["deckId"] &&
               entry["data"]["isDefault"] == Json(true);
    };
    const auto route = std::ranges::find_if(entries, is_default);
    // Exactly one default route must exist for the deck. With none the search ends at once; with
    // two, the second any_of finds the other one and the card's place counts as unknown.
    if (route == entries.end() || std::any_of(route + 1, entries.end(), is_default)) return std::nullopt;

    // Pointers to the item ids inside entries, gathered from the items outside sections and then
    // from each section.
    std::vector<const Json*> places;
    const auto look = [&](const Json& items) {
        for (const Json& item : elements(items)) {
            if (item["cardId"] == card["id"]) places.push_back(&item["id"]);
        }
    };
    look((*route)["data"]["unsectionedItems"]);
    for (const Json& section : elements((*route)["data"]["sections"])) look(section["items"]);
    // The card must stand in the route exactly once: with no place there is nothing to report, and
    // with two the right routeItemId can't be told.
    if (places.size() != 1 || !valid_id((*route)["id"].text()) || !valid_id(places.front()->text())) {
        return std::nullopt;
    }
    return Json{{"routeId", (*route)["id"]}, {"routeItemId", *places.front()}};
}

// Adds to the receipt what the server would have told with it.
bool confirm_card(const Json& payload, const Json& record, const std::vector<Json>& entries, Json& receipt) {
    const Json& ours = payload["bundle"];
    const Json& data = record["data"];
    const Json& theirs = data["bundle"];
    // Any difference in what the learner wrote means that the server's card isn't provably this
    // creation. The archive key is compared only if the payload has one.
    if (theirs["id"] != record["id"] || ours["deckId"] != record["deckId"] ||
        !same_fields(ours, theirs, {"title", "assignment"}) ||
        !equivalent_document(ours["document"], theirs["document"]) ||
        ours["description"].text() != theirs["description"].text() ||
        !std::ranges::equal(elements(ours["meta"]["tags"]), elements(theirs["meta"]["tags"])) ||
        (payload.contains("archiveKey") && payload["archiveKey"] != data["cardKey"])) {
        return false;
    }
    // All three parts are worked out before the receipt is touched, so a failure leaves no
    // half-filled receipt behind.
    auto assessments = assessment_mapping(ours, theirs);
    auto assets = asset_mapping(payload["assetRefs"], data["assetRefs"]);
    auto place = default_route(entries, record);
    if (!assessments || !assets || !place) return false;
    receipt.set("assessmentMapping", std::move(*assessments));
    receipt.set("assetMapping", std::move(*assets));
    receipt.set("defaultRoute", std::move(*place));
    return true;
}

// Each kind has its own comparison, and a kind not named here is never confirmed. Only a card
// needs the other entries and adds to the receipt, since its place is found in a route record.
bool confirm_creation(std::string_view kind, const Json& payload, const Json& record, const std::vector<Json>& entries,
                      Json& receipt) {
    if (kind == "folder") return same_fields(payload, record["data"], {"title", "parentId"});
    if (kind == "deck") return same_deck(payload, record["data"]);
    if (kind == "route") return same_route(payload, record);
    return kind == "card" && confirm_card(payload, record, entries, receipt);
}

using Latest = std::map<std::pair<std::string_view, std::string_view>, const Json*>;

// The keys are views into the entries and the values point at them, so nothing is copied. If a
// kind and id occur twice, the later entry replaces the earlier one.
Latest latest_upserts(const std::vector<Json>& entries) {
    Latest latest;
    for (const Json& entry : entries) {
        if (!readable_upsert(entry) || !entry["kind"].is_string() || !entry["id"].is_string()) continue;
        latest[{entry["kind"].text(), entry["id"].text()}] = &entry;
    }
    return latest;
}

// The receipt that was lost, if the server holds exactly what the operation would have created.
std::optional<Json> lost_receipt(const Json& envelope, const std::string& bytes, const Latest& latest,
                                 const std::vector<Json>& entries) {
    // Only creations can be confirmed. An update, a deletion or a rating ends here and is marked
    // by reconcile as unknown.
    if (envelope["action"].text() != "create") return std::nullopt;
    const auto found = latest.find({envelope["kind"].text(), envelope["id"].text()});
    // A missing or non-integer revision becomes 0 and is refused like 0 itself; a receipt needs a
    // positive one.
    if (found == latest.end() || found->second->operator[]("revision").integer().value_or(0) <= 0) return std::nullopt;
    const Json& record = *found->second;
    // The fingerprint is taken from the stored bytes and not from the parsed envelope, because
    // writing the JSON out again could give other bytes. The last field marks the receipt as
    // derived from a snapshot.
    Json receipt{{"operationId", envelope["operationId"]},
                 {"fingerprint", store::fingerprint(bytes)},
                 {"kind", envelope["kind"]},
                 {"id", envelope["id"]},
                 {"revision", record["revision"]},
                 {"status", "applied"},
                 {"recoveredFromSnapshot", true}};
    if (!confirm_creation(envelope["kind"].text(), envelope["payload"], record, entries, receipt)) return std::nullopt;
    return receipt;
}

}  // namespace

// Works in the caller's transaction. The first error ends the loop, and it is for the caller to
// see that the earlier changes don't stay without the rest.
Result<void> reconcile(sql::Transaction& transaction, std::int64_t scope, const std::vector<Json>& entries) {
    TRY_LET(const auto operations, undecided(transaction.connection(), scope));
    // Spares building the index over the full snapshot when nothing is undecided.
    if (operations.empty()) return {};
    const Latest latest = latest_upserts(entries);
    for (const Undecided& operation : operations) {
        TRY_LET(const Json envelope, Json::parse(operation.envelope));
        const auto receipt = lost_receipt(envelope, operation.envelope, latest, entries);
        if (!receipt) {
            TRY(transaction->run("UPDATE local_outbox SET last_sync_problem='snapshot_outcome_unknown'"
                                 " WHERE sequence=?",
                                 operation.sequence));
            // An import or a download under way may have begun before the rating arrived.
            if (envelope["kind"].text() == "review_event") {
                // The program is refreshed only if the rating names one, while the bootstrap row
                // of its deck is removed in either case.
                const std::string program(envelope["payload"]["programParticipationId"].text());
                if (!program.empty()) TRY(downloads::refresh_program(transaction, scope, program));
                TRY(transaction->run("DELETE FROM local_learning_bootstrap WHERE scope=? AND deck_id=?", scope,
                                     envelope["payload"]["deckId"].text()));
            }
            continue;
        }
        // A second receipt is accepted only where there is none.
        TRY(transaction->run("UPDATE local_outbox SET sync_receipt=NULL WHERE sequence=?", operation.sequence));
        // Must follow the clearing of the old receipt in the same transaction: the row still held
        // the expired outcome until then.
        TRY(acknowledge(transaction, scope, *receipt));
    }
    return {};
}

}  // namespace library::sync::recovery
