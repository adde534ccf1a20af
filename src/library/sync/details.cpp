/*
 * Gathers into one answer what the user has to settle or know of: cards in conflict, disputed
 * versions of other entities, refused operations, and whether imported learning is stuck here.
 * sync_details() collects the cards and versions first and remembers their ids, so that the
 * failures can leave out conflicts already listed. disputed_versions() starts from the items of
 * conflicts() and puts titles in place of ids through shown(). failure_entry() shapes a row from
 * the entity, the payload and the receipt, as far as each has something to tell.
 */
#include <set>
#include <utility>

#include "library/sync/conflicts.h"
#include "library/sync/entity_merge.h"
#include "library/sync/records.h"
#include "library/sync/route_edits.h"

namespace library::sync {

namespace {

struct Failure {
    std::string operation;
    std::string kind;
    std::string id;
    std::string action;
    Json payload;
    Json receipt;
    // Empty for kinds other than card, deck, folder and route, and for an entity that is no longer
    // here.
    std::optional<std::string> title;
    std::optional<std::int64_t> base_revision;
    // Empty unless the server's record is here and is an "upsert".
    std::optional<std::int64_t> server_revision;
    std::optional<std::string> problem;
};

// The first of the values that is a text, or null.
Json first_text(std::initializer_list<const Json*> values) {
    for (const Json* value : values) {
        if (value->is_string()) return *value;
    }
    return nullptr;
}

Json failure_entry(const Failure& row) {
    // Without a title there is no entity here to correct, so no field is offered for editing.
    const bool repairable = row.title && repairable_route_revision(row.action, row.base_revision, row.server_revision);
    const Json title(row.title);
    const Json problem(row.problem);
    const Json& bundle = row.payload["bundle"];
    // The title in the library comes before those in the payload: renamed from A to B after the
    // refusal, the entry says B. Once the entity is gone, the payload still supplies A.
    return Json{
        {"operationId", row.operation},
        {"kind", row.kind},
        {"id", row.id},
        {"title", first_text({&title, &bundle["title"], &row.payload["structure"]["title"], &row.payload["title"]})},
        {"deckId", first_text({&row.payload["deckId"], &row.payload["sourceDeckId"], &bundle["deckId"]})},
        {"programParticipationId", row.payload["programParticipationId"]},
        {"code", first_text({&row.receipt["code"], &problem})},
        {"editableField", repairable ? Json(editable_failed_field(row.kind, row.action, row.receipt)) : Json()},
        {"installedDeckId", row.receipt["installedDeck"]["id"]}};
}

// A folder or card by its title.
Result<Json> shown(sql::Connection& connection, std::int64_t scope, std::string_view field, const Json& value) {
    const bool folder = field == "folderId" || field == "parentId";
    // Everything else passes unchanged, also a folder field that holds no id.
    if (!value.is_string() || (!folder && field != "coverCardId")) return value;
    TRY_LET(const auto title, connection.first_text(folder ? "SELECT title FROM local_folders WHERE scope=? AND id=?"
                                                           : "SELECT title FROM local_cards WHERE scope=? AND id=?",
                                                    scope, value.text()));
    return Json(title);
}

// Folders, decks and routes of which two devices changed the same, with what the user chooses between.
Result<Json> disputed_versions(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(const auto items, conflicts(connection, scope, {}, Listed::WithoutCards));
    Json versions = Json::array();
    for (const Json& item : items) {
        if (!entity_merge::applies(item)) continue;
        TRY_LET(Json::Array parts, entity_merge::disputed(connection, scope, item));
        for (Json& part : parts) {
            for (const char* side : {"local", "server"}) {
                TRY_LET(Json value, shown(connection, scope, part["field"].text(), part[side]));
                part.set(side, std::move(value));
            }
        }
        std::string kind(item["kind"].text());
        if (kind == "deck") {
            TRY_LET(const auto known, connection.first_text("SELECT kind FROM local_decks WHERE scope=? AND id=?",
                                                            scope, item["id"].text()));
            // The item knows only "deck", while local_decks has the deck's own kind. A deck that
            // is gone here keeps the general one.
            if (known) kind = *known;
        }
        versions.push_back({{"operationId", item["operationId"]},
                            {"kind", std::move(kind)},
                            {"id", item["id"]},
                            {"title", first_text({&item["local"]["title"], &item["local"]["structure"]["title"],
                                                  &item["server"]["data"]["title"]})},
                            {"serverRevision", item["server"]["revision"]},
                            {"localSequence", item["localSequence"]},
                            {"parts", std::move(parts)}});
    }
    return versions;
}

}  // namespace

Result<Json> sync_details(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(Json cards, card_conflicts(connection, scope));
    // Holds views into the ids within cards and versions. Neither may be changed or moved before
    // the loop over the failures has ended, which is why both are moved only into the answer.
    std::set<std::string_view> listed;
    for (const Json& card : *cards.items()) listed.insert(card["id"].text());
    TRY_LET(Json versions, disputed_versions(connection, scope));
    for (const Json& version : *versions.items()) listed.insert(version["id"].text());

// Used in both queries below: the first looks for these imports and the second leaves them out, so
// they show as one flag and not as a list of failures.
#define CARRIED_OVER "(o.action='import' AND o.entity_kind IN ('study_run','test_session','review_event','study_open'))"
    // Built once, at the first call. An operation that has no receipt yet counts as blocked only
    // for the four problems named here.
    static const std::string learning_results_blocked =
        with_blocked_work(
            "NOT " AWAITS_DECK
            " AND (json_extract(sync_receipt,'$.status') IN ('conflict','rejected') OR (sync_receipt IS NULL"
            " AND last_sync_problem IN ('limit_reached','capability_or_quota','entitlement_denied','access_blocked')))") +
        " SELECT EXISTS(SELECT 1 FROM blocked b CROSS JOIN local_outbox o ON o.sequence=b.sequence"
        " WHERE " CARRIED_OVER ")";
    TRY_LET(const auto learning_results, connection.first_integer(learning_results_blocked, scope));
    // A row gets in as rejected or in conflict, and if retired only when ONLY_ON_THIS_DEVICE
    // holds, or as a card without a receipt that lacks a linked card or its assets. IS NOT
    // 'not_in_learning' keeps the rows without a problem, which != would drop as NULL.
    TRY_LET(
        const auto refused,
        connection.rows<Failure>(
            "SELECT o.operation_id,o.entity_kind,o.entity_id,o.action,o.payload,o.sync_receipt,"
            "CASE o.entity_kind WHEN 'card' THEN (SELECT title FROM local_cards e WHERE e.scope=o.scope AND e.id=o.entity_id)"
            " WHEN 'deck' THEN (SELECT title FROM local_decks e WHERE e.scope=o.scope AND e.id=o.entity_id)"
            " WHEN 'folder' THEN (SELECT title FROM local_folders e WHERE e.scope=o.scope AND e.id=o.entity_id)"
            " WHEN 'route' THEN (SELECT json_extract(structure,'$.title') FROM local_routes e"
            " WHERE e.scope=o.scope AND e.id=o.entity_id) END,"
            "o.server_base_revision,"
            "(SELECT json_extract(s.canonical_json,'$.revision') FROM local_server_shadows s WHERE s.scope=o.scope"
            " AND s.entity_kind=o.entity_kind AND s.entity_id=o.entity_id"
            " AND json_extract(s.canonical_json,'$.action')='upsert'),o.last_sync_problem"
            " FROM local_outbox o WHERE NOT " CARRIED_OVER " AND NOT " AWAITS_DECK " AND NOT " AWAITS_LEARNING
            " AND o.last_sync_problem IS NOT 'not_in_learning' AND ("
            "(json_extract(o.sync_receipt,'$.status') IN ('rejected','conflict')"
            " AND (o.sync_retired=0 OR (" ONLY_ON_THIS_DEVICE ")))"
            " OR (o.entity_kind='card' AND o.sync_retired=0 AND o.sync_receipt IS NULL"
            " AND o.last_sync_problem IN ('linked_card_unavailable','assets_required')))"
            // Each half has an index, which spares reading the learning of years.
            " AND o.sequence IN (SELECT sequence FROM local_outbox WHERE scope=?1 AND sync_retired=1 UNION ALL"
            " SELECT sequence FROM local_outbox WHERE scope=?1 AND " UNSETTLED("") ") ORDER BY o.sequence DESC",
            scope));
#undef CARRIED_OVER
    Json failures = Json::array();
    std::set<std::pair<std::string, std::string>> seen;
    for (const Failure& failure : refused) {
        // Only the status "conflict" is passed over. A rejected operation on a listed entity still
        // gets its entry, and since this comes before seen is filled, a skipped conflict doesn't
        // hide an older rejection.
        if (failure.receipt["status"].text() == "conflict" && listed.contains(failure.id)) {
            continue;  // told of already
        }
        // The rows come newest first, so of refusals at 12 and 7 on the same card only 12 is
        // reported.
        if (!seen.emplace(failure.kind, failure.id).second) continue;  // only its newest
        failures.push_back(failure_entry(failure));
    }
    return Json{{"cards", std::move(cards)},
                {"versions", std::move(versions)},
                {"failures", std::move(failures)},
                {"learningResultsOnDevice", learning_results == 1}};
}

}  // namespace library::sync
