#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// Learning that was begun in the installation profile and carried over to an account. A run or test that was under way
// can be continued there; while the learner is in it, a hold keeps it from being sent.
//
// installation_history.cpp has what is continued, installation/carried_*.cpp how all of it reaches the server.
namespace library::installation_history {

// Takes the learning of one scope to another, before the material goes. Openings of cards and ratings are queued at
// once; study runs and tests are kept as they are until enqueue_runs() and enqueue_tests().
[[nodiscard]] Result<void> enqueue(sql::Transaction& transaction, std::int64_t from, std::int64_t to);

// Ends an operation whose card, route or question the server will never know: it is not sent, and not an error.
[[nodiscard]] Result<void> reject_unmapped(sql::Transaction& transaction, std::int64_t sequence);
// Ends what the server refused: there is nothing that anybody could correct. Answers how many ratings, runs and tests
// stay on this device for good, each once.
[[nodiscard]] Result<std::int64_t> settle_refused(sql::Transaction& transaction, std::int64_t scope);

// Puts an operation into the server's terms before it is sent, and answers the id that the server knows its entity by.
// None: the server doesn't know what it speaks of, and the payload is spoilt.
[[nodiscard]] Result<std::optional<std::string>> resolve_identity(sql::Connection& connection, std::int64_t scope,
                                                                  std::string_view kind, const std::string& id,
                                                                  Json& payload);

// Work that can be continued, in the form of a study or test state. "None" tells the caller of any of these to go on
// with its ordinary handling.
[[nodiscard]] Result<std::optional<Json>> resume_test(sql::Connection& connection, std::int64_t scope,
                                                      const std::string& id, std::int64_t utc);
[[nodiscard]] Result<std::optional<Json>> resume_study(sql::Connection& connection, std::int64_t scope,
                                                       const std::string& route, std::int64_t utc);
[[nodiscard]] Result<std::optional<std::string>> resumable_test_id(sql::Connection& connection, std::int64_t scope,
                                                                   const std::string& route, const std::string& kind);
[[nodiscard]] Result<std::optional<std::string>> resume_study_route(sql::Connection& connection, std::int64_t scope,
                                                                    const std::string& deck);
[[nodiscard]] Result<std::optional<Json>> commit_resumed_study(sql::Transaction& transaction, std::int64_t scope,
                                                               const std::string& operation,
                                                               const std::string& request_hash, const Json& change);
[[nodiscard]] Result<std::optional<Json>> commit_resumed_test(sql::Transaction& transaction, std::int64_t scope,
                                                              const std::string& operation,
                                                              const std::string& request_hash, const Json& change);

// One run and one test can be held in a scope; `kind` is "study_run" or "test_session".
[[nodiscard]] Result<void> hold_learning(sql::Connection& connection, std::int64_t scope, std::string_view kind,
                                         std::string_view id);
// Answers whether there was a hold.
[[nodiscard]] Result<bool> release_learning(sql::Connection& connection, std::int64_t scope, std::string_view kind);
[[nodiscard]] Result<void> clear_learning_holds(sql::Connection& connection);
// Makes the table `installation_learning_holds`(scope, kind, result_id), which the choice of what to send reads.
[[nodiscard]] Result<void> ensure_learning_holds(sql::Connection& connection);

// Queue the carried-over runs or tests that have no outbox row yet.
[[nodiscard]] Result<void> enqueue_runs(sql::Transaction& transaction, std::int64_t scope);
[[nodiscard]] Result<void> enqueue_tests(sql::Transaction& transaction, std::int64_t scope);
// After the server's changes arrived: queues what had to wait for them, and answers whether there was any.
[[nodiscard]] Result<bool> enqueue_again(sql::Transaction& transaction, std::int64_t scope);

}  // namespace library::installation_history
