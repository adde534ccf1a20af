#include "library/sync/end_of_run.h"

#include <algorithm>
#include <array>

#include "library/assets.h"
#include "library/installation_history.h"
#include "library/queue.h"
#include "library/sync/assets.h"
#include "library/sync/card_merge.h"
#include "library/sync/conflicts.h"
#include "library/sync/deck_deletion.h"
#include "library/sync/entity_merge.h"
#include "library/sync/envelopes.h"
#include "library/sync/records.h"
#include "library/sync/refused_learning.h"
#include "library/sync/refused_ratings.h"
#include "library/sync/rescue.h"
#include "library/sync/resolution_rows.h"
#include "library/sync/resolve.h"
#include "library/sync/route_edits.h"
#include "library/sync/sync.h"

namespace library::sync {

namespace {

struct Settled {
    bool changed = false;
    std::int64_t with_server_version = 0;
    std::int64_t rescued = 0;
};

struct Row {
    std::int64_t sequence = 0;
    Json payload;
    Json receipt;
};

// None: settling an earlier conflict retired it.
Result<std::optional<Row>> operation(sql::Connection& connection, std::int64_t scope, std::string_view id) {
    return connection.row<Row>("SELECT sequence,payload,sync_receipt FROM local_outbox"
                               " WHERE scope=? AND operation_id=? AND sync_retired=0",
                               scope, id);
}

// Earlier versions sent empty requirements with a new route, which the server refuses.
Result<bool> repair_route(sql::Transaction& transaction, std::int64_t scope, const Json& item, const Row& row) {
    Json payload = row.payload;
    if (item["kind"].text() != "route" || item["reason"].text() != "validation" ||
        payload["action"].text() != "create" || !row.receipt["fields"]["requirements"].is_array() ||
        !omit_null_route_requirements(payload)) {
        return false;
    }
    TRY(send_anew(transaction, scope, "route", item["id"].text(), {{row.sequence, std::move(payload)}}));
    return true;
}

// The server began anew and no longer knows the operation, and its whole library doesn't show it either. So it goes
// again: the server tells whether anything else has changed since. Later work on the entity follows it, for the newest
// operation holds the newest version.
Result<bool> send_again(sql::Transaction& transaction, std::int64_t scope, const Json& item, const Row& row) {
    const std::string_view kind = item["kind"].text();
    if (item["reason"].text() != "operation_window_expired") return false;
    TRY_LET(const auto examined,
            transaction->first_integer("SELECT 1 FROM local_outbox o WHERE sequence=?"
                                       " AND last_sync_problem IN ('snapshot_outcome_unknown','not_in_learning')"
                                       " AND NOT " AWAITS_LEARNING,
                                       row.sequence));
    if (!examined) return false;
    std::vector<QueuedWork> work{{row.sequence, row.payload}};
    if (kind != "review_event") {  // every rating stands for itself
        TRY_LET(work, unsettled_work(transaction.connection(), scope, kind, item["id"].text()));
        std::erase_if(work, [&](const QueuedWork& each) { return each.sequence < row.sequence; });
    }
    TRY(send_anew(transaction, scope, kind, item["id"].text(), work));
    return true;
}

// Earlier versions could send an edit before the new card or folder that it names, which the server refuses. It goes
// again behind them, with what followed it. Refused even so, it stays.
Result<bool> send_after_named(sql::Transaction& transaction, std::int64_t scope, const Json& item, const Row& row) {
    if (item["reason"].text() != "missing" || item["server"]["action"].text() != "upsert") return false;
    TRY_LET(const auto creations,
            transaction->rows<std::int64_t>(
                "SELECT sequence FROM local_outbox WHERE scope=?1 AND entity_kind IN ('card','folder')"
                " AND entity_id IN (SELECT atom FROM json_tree(?2)) AND entity_id!=?3 AND action='create'"
                " AND sync_retired=0",
                scope, row.payload.dump(), item["id"].text()));
    TRY_LET(const auto awaited, transaction->rows<std::int64_t>(
                                    "SELECT depends_on FROM local_outbox_dependencies WHERE sequence=?", row.sequence));
    const auto was_awaited = [&](std::int64_t creation) { return std::ranges::count(awaited, creation) != 0; };
    if (std::ranges::all_of(creations, was_awaited)) return false;
    TRY_LET(const auto work, unsettled_work(transaction.connection(), scope, item["kind"].text(), item["id"].text()));
    TRY(send_anew(transaction, scope, item["kind"].text(), item["id"].text(), work, creations));
    return true;
}

// The account already had the deck from the same file, but the user has written in this one. Nothing of that could ever
// leave the device, so it becomes a deck of its own. Likewise when it was emptied or deleted: that would wait for ever.
Result<bool> part_from_installed(sql::Transaction& transaction, std::int64_t scope, const Json& item, const Row& row) {
    if (item["reason"].text() != "deck_archive_already_installed") return false;
    TRY_LET(const auto written,
            transaction->first_integer(
                "SELECT 1 FROM local_outbox o LEFT JOIN local_cards c ON c.scope=o.scope AND c.deck_id=o.entity_id"
                " LEFT JOIN local_archive_learning_maps m ON m.scope=o.scope AND m.deck_id=o.entity_id"
                " WHERE o.sequence=? AND o.last_sync_problem='archive_snapshot_checked'"
                " AND (c.id IS NULL"
                " OR json_extract(m.bindings,'$.linkCardRevisions.\"'||c.id||'\"[0]') IS NOT c.local_revision) LIMIT 1",
                row.sequence));
    if (!written) return false;
    TRY_LET(auto work, unsettled_work(transaction.connection(), scope, "deck", item["id"].text()));
    for (QueuedWork& each : work) each.payload.erase("archiveImport");
    TRY(send_anew(transaction, scope, "deck", item["id"].text(), work));
    // Its questions are no longer those of the other deck either.
    TRY(transaction->run("DELETE FROM local_sync_id_mappings WHERE scope=?1"
                         " AND card_id IN (SELECT id FROM local_cards WHERE scope=?1 AND deck_id=?2)",
                         scope, item["id"].text()));
    TRY(transaction->run("DELETE FROM local_archive_learning_maps WHERE scope=? AND deck_id=?", scope,
                         item["id"].text()));
    return true;
}

// The edit was refused only after the user had corrected it.
Result<bool> take_correction(sql::Transaction& transaction, std::int64_t scope, const Json& item, const Row& row) {
    const auto newest = item["localSequence"].integer();
    if (item["kind"].text() != "route" || row.receipt["status"].text() != "rejected" || !newest ||
        *newest <= row.sequence || item["local"]["action"].text() != "update") {
        return false;
    }
    return replace_failed_route_edit(transaction, scope, std::string(item["id"].text()), *newest);
}

// A card whose edit can't go is tried again once it was changed, or isn't missed once it was deleted. Otherwise both
// would wait behind that edit for ever.
Result<void> send_newest(sql::Transaction& transaction, std::int64_t scope, std::string_view card) {
    TRY_LET(const auto work, unsettled_work(transaction.connection(), scope, "card", card));
    const QueuedWork& first = work.front();
    const bool created = first.payload["action"].text() == "create";
    Json payload = payload_for_all(work);
    payload.erase("_editNotBefore");  // holds only for the last of these edits
    if (created && payload["action"].text() == "delete") {
        TRY(supersede(transaction, scope, work, {.kind = "card", .id = card}));
        return {};
    }
    if (created) {
        payload = queue::creation_of(first.payload, std::move(payload));
        // It goes after the edits since, and one of them may have given the deck another cover.
        TRY_LET(const auto other_cover,
                transaction->first_integer("SELECT 1 FROM local_cards c JOIN local_decks d ON d.scope=c.scope"
                                           " AND d.id=c.deck_id WHERE c.scope=? AND c.id=? AND d.cover_card_id!=c.id",
                                           scope, card));
        if (other_cover) payload.erase("archiveCover");
    }
    TRY_LET(const auto sequence,
            supersede(transaction, scope, work, {.kind = "card", .id = card, .payloads = {payload}}));
    return base_on(transaction, *sequence, first.sequence);
}

Result<bool> take_newer_card(sql::Transaction& transaction, std::int64_t scope, const Json& item, const Row& row) {
    if (item["kind"].text() != "card" || row.receipt["status"].text() != "rejected" ||
        item["reason"].text() == "operation_window_expired" ||
        item["localSequence"].integer().value_or(0) <= row.sequence) {
        return false;
    }
    TRY(send_newest(transaction, scope, item["id"].text()));
    return true;
}

// The same for an edit with an image that neither this device nor the server has any more.
Result<bool> pass_lost_images(sql::Transaction& transaction, std::int64_t scope) {
    TRY_LET(const auto cards,
            transaction->rows<std::string>(
                "SELECT entity_id FROM local_outbox WHERE scope=? AND +entity_kind='card'"
                " AND " UNSETTLED("") " GROUP BY +entity_id"
                                      " HAVING count(*)>1 AND max(last_sync_problem IS 'assets_required')",
                scope));
    for (const std::string& card : cards) TRY(send_newest(transaction, scope, card));
    return !cards.empty();
}

// What is tried on a refused operation, in this order. Each answers whether it was the one.
constexpr std::array remedies{repair_route,        take_correction, send_again,
                              part_from_installed, take_newer_card, send_after_named};

Result<bool> remedy(sql::Transaction& transaction, std::int64_t scope, const Json& item, const Row& row) {
    for (const auto attempt : remedies) {
        TRY_LET(const bool helped, attempt(transaction, scope, item, row));
        if (helped) return true;
    }
    return false;
}

// A deck that was deleted took its routes along; one that was only withdrawn still has them, and may come back.
Result<bool> withdrawn(sql::Connection& connection, std::int64_t scope, const Json& item) {
    const std::string_view action = item["server"]["action"].text();
    if (action != "deleted") return action == "blocked";
    TRY_LET(const auto route, connection.first_integer("SELECT 1 FROM local_server_shadows"
                                                       " WHERE scope=? AND entity_kind='route'"
                                                       " AND json_extract(canonical_json,'$.deckId')=?"
                                                       " AND json_extract(canonical_json,'$.action')='upsert' LIMIT 1",
                                                       scope, item["id"].text()));
    return route.has_value();
}

// A card that can be opened is merged, or left to the user. One that was deleted on either side, or with its deck,
// can't be: it would stay in conflict for ever, and hold up whatever names it. A deck that was only withdrawn may come
// back, though it counts as deleted until then.
Result<bool> left_to_the_user(sql::Connection& connection, std::int64_t scope, const Json& item) {
    if (item["kind"].text() == "deck") return withdrawn(connection, scope, item);
    if (item["kind"].text() != "card" || item["server"]["action"].text() == "deleted") return false;
    TRY_LET(const auto here,
            connection.first_integer(
                "SELECT 1 FROM local_cards c WHERE c.scope=? AND c.id=? AND (EXISTS("
                "SELECT 1 FROM local_sync_access_versions v WHERE v.scope=c.scope AND v.deck_id=c.deck_id)"
                " OR NOT EXISTS(SELECT 1 FROM local_server_shadows d WHERE d.scope=c.scope"
                " AND d.entity_kind='deck' AND d.entity_id=c.deck_id"
                " AND json_extract(d.canonical_json,'$.action')='deleted'))",
                scope, item["id"].text()));
    return here.has_value();
}

// The server has the entity, so work on others needn't wait until the user has chosen its version.
Result<bool> release_others(sql::Transaction& transaction, std::int64_t scope, const Json& item) {
    TRY_LET(const std::int64_t released,
            transaction->run("WITH undecided AS (SELECT sequence FROM local_outbox WHERE scope=?1 AND entity_kind=?2"
                             " AND entity_id=?3 AND " UNSETTLED(
                                 "") ")"
                                     " DELETE FROM local_outbox_dependencies AS d WHERE (d.depends_on IN undecided"
                                     " OR d.depends_on IN (SELECT retired_sequence FROM local_sync_replacements"
                                     " WHERE replacement_sequence IN undecided))"
                                     " AND EXISTS(SELECT 1 FROM local_outbox o WHERE o.sequence=d.sequence"
                                     " AND o.sync_retired=0 AND (o.entity_kind!=?2 OR o.entity_id!=?3))",
                             scope, item["kind"].text(), item["id"].text()));
    return released > 0;
}

Result<Settled> settle_conflicts(sql::Transaction& transaction, std::int64_t scope) {
    sql::Connection& connection = transaction.connection();
    TRY_LET(auto items, conflicts(connection, scope));
    // What names cards finds those that were rescued.
    std::ranges::stable_partition(items, [](const Json& item) { return item["kind"].text() == "card"; });
    Settled settled;
    std::vector<RescuedCard> cards;
    for (const Json& item : items) {
        TRY_LET(const auto row, operation(connection, scope, item["operationId"].text()));
        if (!row) continue;
        TRY_LET(const bool remedied, remedy(transaction, scope, item, *row));
        if (remedied) {
            settled.changed = true;
            continue;
        }
        if (row->receipt["status"].text() != "conflict" || item["canKeepServer"] != Json(true)) continue;
        if (entity_merge::applies(item)) {
            TRY_LET(const bool merged, entity_merge::settle(transaction, scope, item, entity_merge::Prefer::Neither));
            TRY_LET(const bool released, merged ? Result<bool>(true) : release_others(transaction, scope, item));
            settled.changed = settled.changed || released;
            continue;
        }
        TRY_LET(const bool left, left_to_the_user(connection, scope, item));
        if (left) continue;
        TRY_LET(const bool rescued, rescue(transaction, scope, item, cards));
        TRY(settle(transaction, scope, item, "server"));
        settled.changed = true;
        settled.rescued += rescued ? 1 : 0;
        ++settled.with_server_version;
    }
    TRY(link_rescued_cards(transaction, scope, cards));
    return settled;
}

// The server makes the route of a test's results from the test. When that never reached it (a card of the test was
// deleted elsewhere, or the deck withdrawn), the learner's route has to go by itself. If it is no longer here either,
// the server can only refuse what was edited of it.
Result<bool> send_orphaned_routes(sql::Transaction& transaction, std::int64_t scope) {
    TRY(transaction->run("UPDATE local_outbox AS o SET sync_retired=1 WHERE o.scope=? AND o.entity_kind='route'"
                         " AND o.sync_retired=0 AND json_extract(o.sync_receipt,'$.status')='rejected'"
                         " AND json_extract(o.sync_receipt,'$.code')='missing'"
                         " AND NOT EXISTS(SELECT 1 FROM local_routes r WHERE r.scope=o.scope AND r.id=o.entity_id)"
                         " AND NOT EXISTS(SELECT 1 FROM local_server_shadows s"
                         " WHERE s.scope=o.scope AND s.entity_kind='route' AND s.entity_id=o.entity_id)",
                         scope));
    TRY_LET(const auto routes,
            transaction->rows<Json>(
                "SELECT json_object('kind','route','action','create','id',r.id,'deckId',r.deck_id,"
                "'structure',json(r.structure)) FROM local_routes r"
                " JOIN local_server_shadows d ON d.scope=r.scope AND d.entity_kind='deck' AND d.entity_id=r.deck_id"
                " WHERE r.scope=? AND json_extract(d.canonical_json,'$.action')='upsert'"
                " AND NOT EXISTS(SELECT 1 FROM local_material_access a WHERE a.scope=r.scope AND a.deck_id=r.deck_id)"
                " AND NOT EXISTS(SELECT 1 FROM local_server_shadows s"
                " WHERE s.scope=r.scope AND s.entity_kind='route' AND s.entity_id=r.id)"
                " AND NOT EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=r.scope"
                " AND o.entity_kind='route' AND o.entity_id=r.id AND o.action='create')"
                " AND NOT EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=r.scope AND o.entity_kind='test_session'"
                " AND o.action='result_route' AND json_extract(o.payload,'$.resultRoute.id')=r.id"
                " AND (o.sync_retired=0 OR json_extract(o.sync_receipt,'$.status')='applied'))"
                // A test that is kept to be sent as a whole brings its route, unless it can never go: the route that it
                // went through is gone.
                " AND NOT EXISTS(SELECT 1 FROM local_installation_test_history h WHERE h.scope=r.scope"
                " AND json_extract(h.test,'$.resultRouteId')=r.id AND (h.route_id=h.deck_id"
                " OR EXISTS(SELECT 1 FROM local_routes x WHERE x.scope=h.scope AND x.id=h.route_id)"
                " OR EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=h.scope AND o.entity_kind='test_session'"
                " AND o.action='import' AND o.entity_id=h.id)))",
                scope));
    for (const Json& route : routes) {
        const std::string_view id = route["id"].text();
        TRY_LET(const auto work, unsettled_work(transaction.connection(), scope, "route", id));
        TRY(supersede(transaction, scope, work, {.kind = "route", .id = id, .payloads = {route}}));
    }
    return !routes.empty();
}

}  // namespace

Result<Json> record_run(const Workspace& workspace, const RecordRun& request) {
    sql::Connection& connection = workspace.connection;
    const std::int64_t scope = workspace.scope;
    Settled settled;
    RefusedRatings ratings;
    std::int64_t left_behind = 0;
    std::int64_t unseen = 0;
    if (request.succeeded) {
        if (workspace.context.can_edit) {
            TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
            TRY_LET(left_behind, carry_refused_learning(transaction, scope, workspace.context.current_time));
            TRY_LET(ratings, settle_refused_ratings(transaction, scope));
            TRY_LET(unseen, deck_deletion::rescue_unseen(transaction, scope));
            TRY_LET(settled, settle_conflicts(transaction, scope));
            TRY_LET(const bool passed, pass_lost_images(transaction, scope));
            TRY_LET(const bool merged, card_merge::reconcile(transaction, scope));
            TRY_LET(const bool sent, send_orphaned_routes(transaction, scope));
            TRY_LET(const std::int64_t refused, installation_history::settle_refused(transaction, scope));
            TRY_LET(const bool carried, installation_history::enqueue_again(transaction, scope));
            TRY(transaction.commit());
            left_behind += refused;
            settled.changed = settled.changed || ratings.changed || unseen != 0 || passed || merged || sent || carried;
        }
        TRY(cleanup_assets(connection, scope));
        TRY(assets::recover(connection, workspace.images));
    }
    TRY(connection.run("INSERT INTO local_sync_state(scope,last_success,retry_after) VALUES (?,?,?)"
                       " ON CONFLICT(scope) DO UPDATE SET last_success=coalesce(excluded.last_success,last_success),"
                       "retry_after=excluded.retry_after",
                       scope, request.succeeded ? std::optional(workspace.context.current_time) : std::nullopt,
                       request.retry_at));
    TRY_LET(Json answer, state(connection, scope));
    if (settled.changed) answer.set("rebased", true);
    if (settled.with_server_version != 0) answer.set("automaticallyResolved", settled.with_server_version);
    if (settled.rescued != 0) answer.set("rescued", settled.rescued);
    if (unseen != 0) answer.set("rescuedUnseen", unseen);
    if (ratings.dropped != 0) answer.set("ratingsDropped", ratings.dropped);
    if (left_behind != 0) answer.set("learningLeftOnDevice", left_behind);
    return answer;
}

}  // namespace library::sync
