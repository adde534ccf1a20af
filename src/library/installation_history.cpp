#include "library/installation_history.h"

namespace library::installation_history {
namespace {

// Lives with the connection: a hold must not outlast the program that took it.
Result<void> ensure_learning_holds(sql::Connection& connection) {
    TRY(connection.run("CREATE TEMP TABLE IF NOT EXISTS installation_learning_holds("
                       "scope INTEGER NOT NULL, kind TEXT NOT NULL, result_id TEXT NOT NULL, "
                       "PRIMARY KEY (scope, kind))"));
    return {};
}

}  // namespace

Result<std::optional<Json>> resume_test(sql::Connection&, std::int64_t, const std::string&, std::int64_t) {
    return std::nullopt;
}
Result<std::optional<Json>> resume_study(sql::Connection&, std::int64_t, const std::string&, std::int64_t) {
    return std::nullopt;
}
Result<std::optional<std::string>> resumable_test_id(sql::Connection&, std::int64_t, const std::string&,
                                                     const std::string&) {
    return std::nullopt;
}
Result<std::optional<std::string>> resume_study_route(sql::Connection&, std::int64_t, const std::string&) {
    return std::nullopt;
}
Result<std::optional<Json>> commit_resumed_study(sql::Transaction&, std::int64_t, const std::string&,
                                                 const std::string&, const Json&) {
    return std::nullopt;
}
Result<std::optional<Json>> commit_resumed_test(sql::Transaction&, std::int64_t, const std::string&,
                                                const std::string&, const Json&) {
    return std::nullopt;
}

Result<void> hold_learning(sql::Connection& connection, std::int64_t scope, std::string_view kind,
                           std::string_view id) {
    TRY(ensure_learning_holds(connection));
    TRY(connection.run("INSERT OR REPLACE INTO installation_learning_holds VALUES (?,?,?)", scope, kind, id));
    return {};
}

Result<bool> release_learning(sql::Connection& connection, std::int64_t scope, std::string_view kind) {
    TRY(ensure_learning_holds(connection));
    TRY_LET(const std::int64_t released,
            connection.run("DELETE FROM installation_learning_holds WHERE scope=? AND kind=?", scope, kind));
    return released > 0;
}

Result<void> clear_learning_holds(sql::Connection& connection) {
    TRY(ensure_learning_holds(connection));
    TRY(connection.run("DELETE FROM installation_learning_holds"));
    return {};
}

}  // namespace library::installation_history
