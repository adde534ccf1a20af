/*
 * Settles outbox ratings by looking for their `operation_id` among the `actionId`s of review
 * events. Two functions do so in one statement over stored records, one for a deck and one for a
 * program participation. look_for_ratings does it over the pages of a deck's records as they come,
 * and needs the last page before it can settle the ratings that none of them named.
 */
#include "library/learning/internal.h"
#include "library/sync/records.h"

// Ratings of which the server forgot whether it had them. Its learning records name those that it has: they are done,
// and the others go again.
namespace library::learning {

// Both columns are set in one pass, so a rating gets the new problem whether it was found or not,
// and EXISTS decides if it is retired. With a and b waiting and a record naming a, a gets
// sync_retired 1 and b gets 0.
Result<void> settle_unknown_ratings(sql::Connection& connection, std::int64_t scope, const std::string& deck) {
    TRY(connection.run("UPDATE local_outbox AS o SET last_sync_problem='not_in_learning',"
                       "sync_retired=EXISTS(SELECT 1 FROM local_learning_server_records r WHERE r.scope=o.scope "
                       "AND r.deck_id=?2 AND r.kind='review_event' "
                       "AND json_extract(r.entry,'$.data.actionId')=o.operation_id) "
                       "WHERE o.scope=?1 AND " UNSETTLED("") " AND " AWAITS_DECK_LEARNING
                                                             " AND json_extract(o.payload,'$.deckId')=?2",
                       scope, deck));
    return {};
}

Result<void> settle_unknown_program_ratings(sql::Transaction& transaction, std::int64_t scope,
                                            const std::string& participation) {
    TRY(transaction->run(
        "UPDATE local_outbox AS o SET last_sync_problem='not_in_learning',"
        "sync_retired=EXISTS(SELECT 1 FROM local_program_deck_learning_records r WHERE r.scope=o.scope "
        "AND r.participation_id=?2 AND r.kind='review_event' "
        "AND json_extract(r.entry,'$.data.actionId')=o.operation_id) "
        "WHERE o.scope=?1 AND " UNSETTLED("") " AND " AWAITS_PROGRAM_LEARNING
                                              " AND json_extract(o.payload,'$.programParticipationId')=?2",
        scope, participation));
    return {};
}

// Answers true if the page was searched, even when it named no waiting rating, and false if the
// search doesn't apply: the deck's bootstrap has begun, or no rating waits for it.
Result<bool> look_for_ratings(sql::Connection& connection, std::int64_t scope, const Stage& request) {
    const Page& page = request.page;
    // Its first pages were kept, and weren't looked at.
    TRY_LET(const auto begun,
            connection.first_integer("SELECT 1 FROM local_learning_bootstrap WHERE scope=? AND deck_id=?", scope,
                                     request.id));
    if (begun) return false;
    // Shared by the check and both updates, so that they mean the same rows. It uses ?1 and ?2,
    // which leaves ?3 for the list of ids.
    static constexpr char awaiting[] =
        "o.scope=?1 AND " UNSETTLED("") " AND " AWAITS_DECK_LEARNING " AND json_extract(o.payload,'$.deckId')=?2";
    TRY_LET(const auto awaited,
            connection.first_integer(std::string("SELECT 1 FROM local_outbox o WHERE ") + awaiting, scope, request.id));
    if (!awaited) return false;

    // Passed as one JSON parameter, so the statement is the same for a list of any length; an
    // empty one retires nothing.
    Json had = Json::array();
    for (const Json& record : page.changes) {
        if (record["kind"].text() == "review_event") had.push_back(record["data"]["actionId"]);
    }
    TRY(connection.run(
        std::string("UPDATE local_outbox AS o SET last_sync_problem='not_in_learning',sync_retired=1 WHERE ") +
            awaiting + " AND o.operation_id IN (SELECT value FROM json_each(?3))",
        scope, request.id, had.dump()));
    // A later page may still name the other ratings, so they go on waiting.
    if (page.has_more) return true;
    // What still waits after the last page was named by none, so its problem changes and
    // `sync_retired` is left as it is.
    TRY(connection.run(std::string("UPDATE local_outbox AS o SET last_sync_problem='not_in_learning' WHERE ") +
                           awaiting,
                       scope, request.id));
    return true;
}

}  // namespace library::learning
