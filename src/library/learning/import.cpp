#include "base/identifier.h"
#include "library/learning/internal.h"
#include "library/sync/records.h"

// The server owns the learning records. A deck's copy of them arrives page by page and is swapped in whole with the
// last page, so that no reader ever sees half of it.
namespace library::learning {
namespace {

constexpr std::size_t largest_page = 10;

LibraryError invalid_page() { return LibraryError::invalid("Некорректная страница учебных данных."); }

bool valid_page(const Stage& request) {
    const Page& page = request.page;
    const auto count = static_cast<std::int64_t>(page.changes.size());
    std::int64_t end = 0;
    return page.version == 1 && page.deck_id == request.id && valid_id(request.id) && request.after >= 0 &&
           page.position >= 0 && !page.snapshot_token.empty() && !page.cursor.empty() && !page.timezone.empty() &&
           page.changes.size() <= largest_page && (count > 0 || !page.has_more) &&
           !__builtin_add_overflow(request.after, count, &end) && end == page.offset;
}

// Continues the deck's import, or starts one with its first page.
Result<void> continue_import(sql::Connection& connection, std::int64_t scope, const Stage& request) {
    const Page& page = request.page;
    TRY_LET(const auto running,
            connection.row<std::string, std::string, std::int64_t>(
                "SELECT token,cursor,next_offset FROM local_learning_bootstrap WHERE scope=? AND deck_id=?", scope,
                request.id));
    if (running) {
        const auto& [token, cursor, next] = *running;
        if (token != page.snapshot_token || cursor != page.cursor || next != request.after) {
            return std::unexpected(LibraryError::Conflict);
        }
        return {};
    }
    if (request.after != 0) return std::unexpected(LibraryError::Conflict);
    TRY(connection.run("INSERT INTO local_learning_bootstrap VALUES (?,?,?,?,0)", scope, request.id,
                       page.snapshot_token, page.cursor));
    return {};
}

Result<void> finish_import(sql::Connection& connection, std::int64_t scope, const std::string& deck, const Page& page) {
    TRY(connection.run("INSERT INTO local_learning_coverage VALUES (?,?,?,?,?,?) ON CONFLICT(scope,deck_id) "
                       "DO UPDATE SET cursor=excluded.cursor, position=excluded.position, "
                       "timezone=excluded.timezone, extended_test_history=excluded.extended_test_history",
                       scope, deck, page.cursor, page.position, page.timezone, page.extended_test_history));
    if (page.review_versions) {
        TRY(connection.run("INSERT INTO local_review_coverage(scope,deck_id,algorithm,parameters,eligibility) "
                           "VALUES (?,?,?,?,?) ON CONFLICT(scope,deck_id) DO UPDATE SET "
                           "algorithm=excluded.algorithm,parameters=excluded.parameters, "
                           "eligibility=excluded.eligibility",
                           scope, deck, page.review_versions->algorithm, page.review_versions->parameters,
                           page.review_versions->eligibility));
    } else {
        TRY(connection.run("DELETE FROM local_review_coverage WHERE scope=? AND deck_id=?", scope, deck));
    }
    TRY(connection.run("DELETE FROM local_learning_server_records WHERE scope=? AND deck_id=?", scope, deck));
    TRY(connection.run("INSERT INTO local_learning_server_records SELECT scope,deck_id,kind,id,entry "
                       "FROM local_learning_stage WHERE scope=? AND deck_id=?",
                       scope, deck));

    // Ratings of which the server forgot whether it had them: those that it has are done, the others go again.
    TRY(connection.run("UPDATE local_outbox AS o SET last_sync_problem='not_in_learning',"
                       "sync_retired=EXISTS(SELECT 1 FROM local_learning_server_records r WHERE r.scope=o.scope "
                       "AND r.deck_id=?2 AND r.kind='review_event' "
                       "AND json_extract(r.entry,'$.data.actionId')=o.operation_id) "
                       "WHERE o.scope=?1 AND " UNSETTLED("") " AND " AWAITS_LEARNING
                                                             " AND json_extract(o.payload,'$.deckId')=?2",
                       scope, deck));

    // Local work goes once the imported records hold all of it; whatever the server hasn't applied yet stays.
    for (const auto& [table, kind] :
         {std::pair("local_learning_test_work", "test_session"), std::pair("local_learning_study_work", "study_run")}) {
        TRY(connection.run(std::string("DELETE FROM ") + table +
                               " AS w WHERE scope=?1 AND deck_id=?2 AND NOT EXISTS (SELECT 1 FROM local_outbox o "
                               "WHERE o.scope=w.scope AND o.entity_kind=?4 AND o.entity_id=w.id AND o.sync_retired=0 "
                               "AND (coalesce(json_extract(o.sync_receipt,'$.status'),'')!='applied' "
                               "OR coalesce(json_extract(o.sync_receipt,'$.revision'),0)>?3))",
                           scope, deck, page.position, kind));
    }
    return reset_bootstrap(connection, scope, deck);
}

}  // namespace

Result<Json> bootstrap_state(sql::Connection& connection, std::int64_t scope, const std::string& deck) {
    TRY_LET(const auto state, connection.first_text("SELECT json_object('token',token,'offset',next_offset) "
                                                    "FROM local_learning_bootstrap WHERE scope=? AND deck_id=?",
                                                    scope, deck));
    if (!state) return Json();
    TRY_LET(Json answer, Json::parse(*state));
    return answer;
}

Result<void> reset_bootstrap(sql::Connection& connection, std::int64_t scope, const std::string& deck) {
    TRY(connection.run("DELETE FROM local_learning_bootstrap WHERE scope=? AND deck_id=?", scope, deck));
    return {};
}

Result<void> stage(sql::Connection& connection, std::int64_t scope, const Stage& request) {
    const Page& page = request.page;
    if (!valid_page(request)) return std::unexpected(invalid_page());

    static const std::string deck_is_ready = "SELECT EXISTS(SELECT 1 FROM (" + ready_decks + ") WHERE deck_id=?2)";
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    TRY_LET(const auto ready, connection.first_integer(deck_is_ready, scope, request.id));
    if (ready != 1) return std::unexpected(LibraryError::Conflict);
    TRY(continue_import(connection, scope, request));

    for (const Json& record : page.changes) {
        if (!valid_record(record, page.review_versions.has_value())) return std::unexpected(invalid_page());
        TRY(connection.run("INSERT INTO local_learning_stage VALUES (?,?,?,?,?)", scope, request.id,
                           record["kind"].text(), record["id"].text(), record.dump()));
    }
    if (page.has_more) {
        TRY(connection.run("UPDATE local_learning_bootstrap SET next_offset=? WHERE scope=? AND deck_id=?", page.offset,
                           scope, request.id));
    } else {
        TRY(finish_import(connection, scope, request.id, page));
    }
    TRY(transaction.commit());
    return {};
}

}  // namespace library::learning
