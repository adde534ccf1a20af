/*
 * Goes through the refused ratings and either sends one again on the card's own deck, retires it
 * or leaves it listed. refused_ratings collects the rows with their code, and
 * settle_refused_ratings decides on each in sequence order. The workspace revision is raised once
 * at the end, and only if something changed.
 */
#include "library/sync/refused_ratings.h"

#include <string>
#include <vector>

#include "library/sync/records.h"
#include "library/sync/resolution_rows.h"
#include "library/workspace.h"

namespace library::sync {

namespace {

// Filled by position from the query below and unpacked in the same order by the loop.
struct Rating {
    std::int64_t sequence = 0;
    std::string question;
    Json payload;
    std::string code;
    bool rated_anew = false;
};

// What a restored server no longer knows isn't refused: it goes again.
Result<std::vector<Rating>> refused_ratings(sql::Connection& connection, std::int64_t scope) {
    // A row without a code is left out, since comparing NULL gives no true. rated_anew needs a
    // later rating of the same question that was applied; one still waiting isn't enough.
    return connection.rows<Rating>(
        "SELECT sequence,entity_id,payload,json_extract(sync_receipt,'$.code') code,"
        "EXISTS(SELECT 1 FROM local_outbox later WHERE later.scope=o.scope AND later.entity_kind='review_event'"
        " AND later.entity_id=o.entity_id AND later.sequence>o.sequence"
        " AND json_extract(later.sync_receipt,'$.status')='applied')"
        " FROM local_outbox o WHERE scope=? AND +entity_kind='review_event' AND action='rate'"
        " AND code!='operation_window_expired' AND " UNSETTLED("") " ORDER BY sequence",
        scope);
}

}  // namespace

Result<RefusedRatings> settle_refused_ratings(sql::Transaction& transaction, std::int64_t scope) {
    sql::Connection& connection = transaction.connection();
    TRY_LET(auto ratings, refused_ratings(connection, scope));
    RefusedRatings settled;
    for (auto& [sequence, question, payload, code, rated_anew] : ratings) {
        const std::string own_deck(payload["sourceDeckId"].text());
        const bool no_access = code == "review_access_changed" || code == "deleted";
        // With deckId S and sourceDeckId D, the rating was given in S and goes again on D. Once
        // both are D this no longer holds, so a second refusal can't send it round again.
        if (no_access && payload["deckId"].text() != own_deck && !payload["programParticipationId"].is_string()) {
            payload.set("deckId", own_deck);
            TRY(send_anew(transaction, scope, "review_event", question, {{sequence, payload}}));
            settled.changed = true;
            continue;
        }
        TRY_LET(const bool deleted, deleted_on_server(connection, scope, "deck", own_deck));
        TRY_LET(const bool here, row_exists(connection, scope, "deck", own_deck));
        // Lost access alone isn't enough: the question counts as gone only if its own deck is
        // missing here too.
        const bool gone = code == "review_question_changed" || code == "deleted" || deleted || (no_access && !here);
        if (!gone && !rated_anew) continue;
        TRY(retire(transaction, {sequence}));
        settled.changed = true;
        // A rating retired merely because a newer one was applied isn't counted, as the learner
        // has lost nothing.
        settled.dropped += gone ? 1 : 0;
    }
    if (settled.changed) TRY(raise_workspace_revision(connection, scope));
    return settled;
}

}  // namespace library::sync
