#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// Queued work that a conflict stopped is retired, and what is to become of it goes out in new operations. Other work
// may wait for the retired one, and it may have waited for other work: both pass on.
namespace library::sync {

struct QueuedWork {
    std::int64_t sequence = 0;
    Json payload;
};

// Everything of the entity that the server hasn't applied, the oldest first.
[[nodiscard]] Result<std::vector<QueuedWork>> unsettled_work(sql::Connection& connection, std::int64_t scope,
                                                             std::string_view kind, std::string_view id);
std::vector<std::int64_t> sequences(const std::vector<QueuedWork>& work);

[[nodiscard]] Result<void> retire(sql::Transaction& transaction, const std::vector<std::int64_t>& sequences);

// The payload of the last of them, to be sent for all. What earlier ones changed of the learning is still news to
// others.
[[nodiscard]] Json payload_for_all(const std::vector<QueuedWork>& work);

// Queues an operation that no user asked for and answers its sequence. It is based on the given revision of the server,
// whatever its shadow says.
[[nodiscard]] Result<std::int64_t> enqueue_resolution(sql::Transaction& transaction, std::int64_t scope,
                                                      std::string_view kind, std::string_view id, const Json& payload,
                                                      std::optional<std::int64_t> server_revision);

struct Successors {
    std::string_view kind;
    std::string_view id;
    std::vector<Json> payloads = {};                   // sent in this order; none: the work is given up
    std::optional<std::int64_t> server_revision = {};  // that the first is based on
    std::vector<std::int64_t> after = {};              // what it waits for besides
};

// Retires the work and queues its successors; answers the sequence of the last. They wait for what the work waited for,
// and what waited for the work waits for them, or for nothing.
[[nodiscard]] Result<std::optional<std::int64_t>> supersede(sql::Transaction& transaction, std::int64_t scope,
                                                            const std::vector<QueuedWork>& work,
                                                            const Successors& successors);

// The same for a successor that is queued already: the creation of a copy.
[[nodiscard]] Result<void> pass_on(sql::Transaction& transaction, const std::vector<QueuedWork>& work,
                                   std::int64_t successor);

// The operation was made on the same version of the server as an earlier one.
[[nodiscard]] Result<void> base_on(sql::Transaction& transaction, std::int64_t sequence, std::int64_t earlier);

// Sends each operation again, with the payload that it has here, made on the same version of the server as before.
[[nodiscard]] Result<void> send_anew(sql::Transaction& transaction, std::int64_t scope, std::string_view kind,
                                     std::string_view id, const std::vector<QueuedWork>& work,
                                     std::vector<std::int64_t> after = {});

}  // namespace library::sync
