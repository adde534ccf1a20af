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

// Queues an operation in the place of retired ones and answers its sequence. It is based on the given revision of the
// server, whatever its shadow says.
[[nodiscard]] Result<std::int64_t> enqueue_resolution(sql::Transaction& transaction, std::int64_t scope,
                                                      std::string_view kind, std::string_view id, const Json& payload,
                                                      std::optional<std::int64_t> server_revision);

// The new operation waits for what `heirs_of` waited for of other entities. Left out is whatever itself waits for the
// retired work, and now for the operation that replaces it: neither would ever be sent.
[[nodiscard]] Result<void> inherit_dependencies(sql::Transaction& transaction, std::int64_t sequence,
                                                const std::vector<std::int64_t>& heirs_of,
                                                const std::vector<std::int64_t>& retired);

// Whatever waits for retired work waits for the operation from now on,
[[nodiscard]] Result<void> replace_work(sql::Transaction& transaction, const std::vector<std::int64_t>& retired,
                                        std::int64_t replacement);
// or for nothing, when no operation took its place.
[[nodiscard]] Result<void> drop_work(sql::Transaction& transaction, const std::vector<std::int64_t>& retired);

}  // namespace library::sync
