/*
 * Carries out a choice between the local and the server's version of something in conflict.
 * resolve opens one write transaction, looks the conflict up again, checks that the request still
 * fits the current versions, calls settle, and commits after the quota check. settle asks allowed
 * first and then branches by kind: program actions and review events are just retired,
 * entity_merge takes the items it applies to, and the rest goes to keep_local or keep_server. When
 * both versions are to stay, copy_card runs before keep_server.
 */
#include "library/sync/resolve.h"

#include <algorithm>
#include <chrono>

#include "base/identifier.h"
#include "base/text.h"
#include "library/quota.h"
#include "library/sync/conflicts.h"
#include "library/sync/entity_merge.h"
#include "library/sync/projection.h"
#include "library/sync/records.h"
#include "library/sync/resolution_rows.h"
#include "library/sync/server_versions.h"
#include "store/drafts.h"

namespace library::sync {

namespace {

// The operation in conflict and what the learner did in the program after it.
Result<void> settle_program_action(sql::Transaction& transaction, std::int64_t scope, const Json& item) {
    // Takes the operation in conflict and the later ones of the same entity, except those with an
    // applied receipt. Without a receipt the status is null, and coalesce makes it an empty text,
    // for a comparison with null would leave the row out. If the operation isn't found, the
    // subquery is null and nothing is retired.
    TRY(transaction->run("UPDATE local_outbox SET sync_retired=1 WHERE scope=?1 AND entity_kind='program_learning'"
                         " AND entity_id=?2 AND sequence>=("
                         "SELECT sequence FROM local_outbox WHERE scope=?1 AND operation_id=?3)"
                         " AND coalesce(json_extract(sync_receipt,'$.status'),'')!='applied'",
                         scope, item["id"].text(), item["operationId"].text()));
    return raise_workspace_revision(transaction.connection(), scope);
}

// For the server's version its flag alone decides. The local version and the copy also need a deck
// that has no row in local_material_access. An unknown choice is compared as a null Json and
// refused.
Result<bool> allowed(sql::Transaction& transaction, std::int64_t scope, const Json& item, std::string_view choice) {
    if (choice == "server") return item["canKeepServer"] == Json(true);
    const Json& permitted = choice == "local" ? item["canKeepLocal"] : choice == "both" ? item["canKeepBoth"] : Json();
    if (permitted != Json(true)) return false;
    const std::string_view deck = item["kind"].text() == "deck" ? item["id"].text() : item["server"]["deckId"].text();
    TRY_LET(const auto refused,
            transaction->first_integer("SELECT EXISTS(SELECT 1 FROM local_material_access WHERE scope=? AND deck_id=?)",
                                       scope, deck));
    // EXISTS gives 0 or 1. An empty optional doesn't equal 0 either, so it too counts as refused.
    return refused == 0;
}

// Sends the newest version again, on top of the server's.
Result<void> keep_local(sql::Transaction& transaction, std::int64_t scope, const Json& item,
                        const std::vector<QueuedWork>& work) {
    const auto server_revision = item["server"]["revision"].integer();
    if (!server_revision) return std::unexpected(LibraryError::Storage);
    // payload_for_all takes the last element, so an empty list has to end here.
    if (work.empty()) return std::unexpected(LibraryError::Missing);
    // However many operations there are, one goes out: local edits 4, 5 and 6 against server
    // revision 12 become a single operation, built on the payload of 6 and based on 12.
    TRY(supersede(transaction, scope, work,
                  {.kind = item["kind"].text(),
                   .id = item["id"].text(),
                   .payloads = {payload_for_all(work)},
                   .server_revision = server_revision}));
    return {};
}

// A question of the copy is another question.
void renew(Json& entry) {
    if (!entry.is_object()) return;
    entry.set("clientKey", new_operation_id());
    entry.erase("serverId");
}

// The lists are taken out as separate values, changed and set again, or the bundle would keep the
// old keys. A quiz with three answers gets four new keys, one of them its own. A missing list is
// not added.
void renew_questions(Json& bundle) {
    for (const char* key : {"recallItems", "quizzes"}) {
        Json questions = bundle[key];
        if (!questions.items()) continue;
        for (Json& question : *questions.items()) {
            renew(question);
            Json answers = question["items"];
            if (!answers.items()) continue;
            for (Json& answer : *answers.items()) renew(answer);
            question.set("items", std::move(answers));
        }
        bundle.set(key, std::move(questions));
    }
}

// The route that a test put together lives only as long as the test, unless the server has it. Edits of the route would
// be refused, and listed for ever.
Result<void> drop_test(sql::Transaction& transaction, std::int64_t scope, std::string_view id) {
// The routes are found through the retired result_route operations of the test, so its work must
// be retired before this runs. An upsert in the server's shadow keeps both the route and its
// edits. The column is a parameter because one statement starts from the outbox and the other from
// the routes.
#define ROUTE_OF_TEST(route)                                                                                           \
    route " IN (SELECT json_extract(payload,'$.resultRoute.id') FROM local_outbox WHERE scope=?1"                      \
          " AND entity_kind='test_session' AND entity_id=?2 AND action='result_route' AND sync_retired=1)"             \
          " AND NOT EXISTS (SELECT 1 FROM local_server_shadows s WHERE s.scope=?1 AND s.entity_kind='route'"           \
          " AND s.entity_id=" route " AND json_extract(s.canonical_json,'$.action')='upsert')"
    TRY(transaction->run("UPDATE local_outbox AS o SET sync_retired=1 WHERE o.scope=?1 AND o.entity_kind='route'"
                         " AND " IS_UNSETTLED " AND " ROUTE_OF_TEST("o.entity_id"),
                         scope, id));
    TRY(transaction->run("DELETE FROM local_routes AS r WHERE r.scope=?1 AND " ROUTE_OF_TEST("r.id"), scope, id));
#undef ROUTE_OF_TEST
    TRY(transaction->run("DELETE FROM local_learning_test_work WHERE scope=? AND id=?", scope, id));
    return {};
}

Result<void> discard_card_draft(sql::Transaction& transaction, std::int64_t scope, const std::string& card) {
    // Drafts are looked up by user and workspace, not by scope, so the workspace row has to
    // translate. Without it the whole resolution fails.
    TRY_LET(const auto owner, transaction->row<std::string, std::string>(
                                  "SELECT user_id,workspace_id FROM local_workspaces WHERE id=?", scope));
    if (!owner) return std::unexpected(LibraryError::Storage);
    const auto& [user, workspace] = *owner;
    return store::discard_draft(transaction.connection(), user, workspace, card, false);
}

Result<void> keep_server(sql::Transaction& transaction, std::int64_t scope, const Json& item,
                         const std::vector<QueuedWork>& work) {
    const std::string kind(item["kind"].text());
    const std::string id(item["id"].text());
    // Without payloads the work is given up and what waited for it is released. It comes first,
    // for drop_test looks for retired operations.
    TRY(supersede(transaction, scope, work, {.kind = kind, .id = id}));
    if (kind == "study_run") {
        TRY(transaction->run("DELETE FROM local_learning_study_work WHERE scope=? AND id=?", scope, id));
    } else if (kind == "test_session") {
        TRY(drop_test(transaction, scope, id));
    } else if (kind == "folder" || kind == "deck" || kind == "card" || kind == "route") {
        // If the server's version is a deletion, this is false and the draft of the card stays.
        const bool card = kind == "card" && item["server"]["action"].text() == "upsert";
        // Has to be asked before write_version, or it would no longer tell whether the entity was
        // missing here.
        TRY_LET(const bool here, row_exists(transaction.connection(), scope, kind, id));
        Returned returned;
        TRY_LET(const bool written, write_version(transaction, scope, item["server"], returned));
        TRY(set_materialized(transaction, scope, kind, id, written));
        TRY(restore_contents(transaction, scope, std::move(returned)));
        if (kind == "deck" && !here) TRY(complete_selections(transaction, scope));
        if (card && written && !here) TRY(restore_mentions(transaction, scope, id));
        if (card) TRY(discard_card_draft(transaction, scope, id));
    }
    return {};
}

}  // namespace

Result<std::int64_t> copy_card(sql::Transaction& transaction, std::int64_t scope, const std::string& copy_id,
                               const std::string& deck, const Json& local, std::string_view title) {
    // The outbox is searched too, for an id may have queued operations and no card row. Since an
    // accepted id has none, enqueue_resolution starts the copy at local revision 1.
    TRY_LET(const auto used,
            transaction->first_integer("SELECT EXISTS(SELECT 1 FROM local_cards WHERE scope=?1 AND id=?2 UNION ALL"
                                       " SELECT 1 FROM local_outbox WHERE scope=?1 AND entity_kind='card'"
                                       " AND entity_id=?2)",
                                       scope, copy_id));
    if (used == 1) return std::unexpected(LibraryError::Conflict);

    Json bundle = local["bundle"];
    bundle.set("id", copy_id);
    bundle.set("deckId", deck);
    bundle.set("title", title);
    renew_questions(bundle);
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    // createdAt is in whole seconds since 1970; a clock set to an earlier time gives a negative
    // number, which max raises to 0.
    TRY(apply_card(
        transaction, scope, copy_id, deck,
        Json{{"bundle", bundle},
             {"assetRefs", local["assetRefs"]},
             {"cardKey", copy_id},
             {"createdAt", std::max<std::int64_t>(0, std::chrono::floor<std::chrono::seconds>(now).count())}}));

    // Fields of the local payload that aren't replaced below go along unchanged. The bundle can be
    // moved now, because apply_card was given its own copy.
    Json payload = local;
    payload.set("bundle", std::move(bundle));
    payload.set("action", "create");
    payload.set("id", copy_id);
    payload.erase("archiveKey");  // the original's own: a key names one card of a deck
    return enqueue_resolution(transaction, scope, "card", copy_id, payload, {});
}

Result<void> settle(sql::Transaction& transaction, std::int64_t scope, const Json& item, std::string_view choice,
                    const std::optional<std::string>& copy_id) {
    const std::string_view kind = item["kind"].text();
    // Comes before the first write, so a forbidden choice changes nothing.
    TRY_LET(const bool permitted, allowed(transaction, scope, item, choice));
    if (!permitted) return std::unexpected(LibraryError::Forbidden);
    if (kind == "program_learning") return settle_program_action(transaction, scope, item);
    if (kind == "review_event") {
        // Retires this one operation; unlike with program actions, later ones are left in the
        // queue.
        TRY(transaction->run("UPDATE local_outbox SET sync_retired=1 WHERE scope=? AND operation_id=?", scope,
                             item["operationId"].text()));
        return raise_workspace_revision(transaction.connection(), scope);
    }

    if (entity_merge::applies(item)) {
        TRY(entity_merge::settle(transaction, scope, item,
                                 choice == "local" ? entity_merge::Prefer::Local : entity_merge::Prefer::Server));
        return raise_workspace_revision(transaction.connection(), scope);
    }

    TRY_LET(const auto work, unsettled_work(transaction.connection(), scope, kind, item["id"].text()));
    if (choice == "local") {
        TRY(keep_local(transaction, scope, item, work));
    } else {
        if (choice == "both") {
            if (!copy_id || !valid_id(*copy_id)) return std::unexpected(LibraryError::Storage);
            const Json& local = item["local"];
            // Cut before the suffix is added, so that a long title can't push the suffix out.
            const std::string title(text::start(local["bundle"]["title"].text(), 150));
            TRY(copy_card(transaction, scope, *copy_id, std::string(item["server"]["deckId"].text()), local,
                          title + " (локальная копия)"));
        }
        TRY(keep_server(transaction, scope, item, work));
    }
    return raise_workspace_revision(transaction.connection(), scope);
}

Result<void> resolve(const Workspace& workspace, const Resolve& request) {
    const std::int64_t scope = workspace.scope;
    // An immediate transaction takes SQLite's write lock at the start, so no other connection can
    // change the conflict between the checks and the writes.
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(workspace.connection));
    std::optional<quota::Usage> before;
    if (request.choice == "both") {
        // Measured before the copy exists, so that quota::check gets the earlier usage. For the
        // other choices it stays empty.
        TRY_LET(before, quota::usage(workspace.connection, scope, workspace.context));
    }
    TRY_LET(const auto items, conflicts(workspace.connection, scope));
    const auto item =
        std::ranges::find_if(items, [&](const Json& item) { return item["operationId"].text() == request.operation; });
    if (item == items.end()) return std::unexpected(LibraryError::Missing);
    // If the request expects revision 7 and the server's version is now 8, the choice was made on
    // an outdated version and is refused. The local sequence is compared only when the request
    // gives one.
    if ((*item)["server"]["revision"].integer() != request.expected_revision ||
        (request.expected_local_sequence && (*item)["localSequence"].integer() != request.expected_local_sequence)) {
        return std::unexpected(
            LibraryError::invalid("Карточка изменилась. Проверьте актуальные версии и повторите выбор."));
    }
    TRY(settle(transaction, scope, *item, request.choice, request.copy_id));
    // Runs after settle, so that the copy is there to be counted, and before commit, so that a
    // refusal returns without committing.
    TRY(quota::check(workspace.connection, scope, workspace.context, before));
    TRY(transaction.commit());
    return {};
}

}  // namespace library::sync
