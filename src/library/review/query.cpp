/*
 * Checks what a review query asks for, gives it the key under which its session is stored, and
 * finds sessions and receipts by such keys. A query is either for a program or for a choice of
 * deck, route and card, and validation, key and receipt lookup all keep these two apart.
 */
#include "base/identifier.h"
#include "library/program/materials.h"
#include "library/review/internal.h"

namespace library::review {

Result<void> Query::validate() const {
    // An id that is left out passes; one that is given must be well formed.
    const auto valid = [](const std::optional<std::string>& id) { return !id || valid_id(*id); };
    const bool fits = program_participation_id
                          ? valid_id(*program_participation_id) && !deck_id && !route_id && !card_id && !include_all
                          : valid(deck_id) && valid(route_id) && valid(card_id);
    if (!fits) return std::unexpected(LibraryError::Missing);
    return {};
}

std::string Query::key(const std::optional<std::string>& cycle) const {
    if (program_participation_id) {
        // Six parts for a program and four for the rest, so the two kinds of key can't be equal. A
        // query for deck "d" alone gives ["d",null,null,false]; the cycle counts for programs
        // only.
        return Json::array({nullptr, nullptr, nullptr, false, *program_participation_id, cycle}).dump();
    }
    return Json::array({deck_id, route_id, card_id, include_all}).dump();
}

Result<std::optional<std::string>> session(sql::Connection& connection, std::int64_t scope, const std::string& key) {
    TRY_LET(auto id, connection.first_text(
                         "SELECT session_id FROM local_review_sessions WHERE scope=? AND session_key=?", scope, key));
    return id;
}

Result<std::optional<Json>> saved(sql::Connection& connection, std::int64_t scope, const Query& query,
                                  const std::string& operation) {
    TRY(query.validate());
    // A program must be ready before its receipts are looked up. The statement below compares with
    // IS, since without a program the parameter is NULL, and = would then match no row.
    if (query.program_participation_id) {
        TRY_LET(const bool ready, program::is_ready(connection, scope, *query.program_participation_id));
        if (!ready) return std::unexpected(LibraryError::Missing);
    }
    // An answer given in a program's queue counts only there; one given in a deck that a program covers counts as the
    // deck's.
    TRY_LET(const auto receipt,
            connection.first_text("SELECT receipt FROM local_outbox WHERE scope=? AND entity_kind='review_event' "
                                  "AND operation_id=? AND (CASE WHEN json_extract(payload,'$.programDeckReview')=1 "
                                  "THEN NULL ELSE json_extract(payload,'$.programParticipationId') END) IS ?",
                                  scope, operation, query.program_participation_id));
    if (!receipt) return std::nullopt;
    TRY_LET(Json answer, Json::parse(*receipt));
    return answer;
}

}  // namespace library::review
