/*
 * Copies review sessions from one scope to another. A stored key, itself a JSON array, is decoded
 * back into the query it came from, the query is run again in the old scope, and its result is
 * saved as the new session's candidate list.
 */
#include "library/review.h"
#include "library/written_list.h"

namespace library::review {

Result<void> transfer_installation_sessions(sql::Connection& connection, std::int64_t from, std::int64_t to) {
    TRY_LET(
        const auto sessions,
        connection.rows<Json>(
            "SELECT json_object('key',session_key,'id',session_id) FROM local_review_sessions WHERE scope=?", from));
    for (const Json& session : sessions) {
        const std::string_view key = session["key"].text();
        TRY_LET(const Json parsed, Json::parse(key));
        const Json::Array* parts = parsed.items();
        if (!parts || parts->size() != 4) continue;
        // The key holds the query's fields by position, so this order must match the one in which
        // keys are written.
        const auto query = Query::decode(Json{
            {"deckId", (*parts)[0]}, {"routeId", (*parts)[1]}, {"cardId", (*parts)[2]}, {"includeAll", (*parts)[3]}});
        if (!query) return std::unexpected(LibraryError::Storage);

        const auto items = select_installation(connection, from, *query);
        if (!items) {
            // Its route is gone since, and nobody can come back to the session.
            if (items.error().kind() == LibraryError::Missing) continue;
            return std::unexpected(items.error());
        }
        WrittenList candidates;
        for (const std::string& item : *items) candidates.add(item);
        if (candidates.empty()) continue;
        TRY_LET(const std::int64_t added, connection.run("INSERT OR IGNORE INTO local_review_sessions VALUES (?,?,?)",
                                                         to, key, session["id"].text()));
        if (added == 0) continue;  // the account has a session of its own there
        // Written only for a session inserted just above, so the candidate list of an existing
        // session is not touched.
        TRY(connection.run("INSERT INTO local_installation_review_sessions VALUES (?,?,?)", to, key,
                           std::move(candidates).json().dump()));
    }
    return {};
}

}  // namespace library::review
