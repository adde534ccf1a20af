#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// What this device did and the server has yet to hear of: the rows of `local_outbox`, sent in the order of their
// sequence. Whatever is to reach the server is queued here, in the transaction that changes the tables.
namespace library::queue {

struct Operation {
    std::string id;  // a UUID that whoever asked for the change chose
    std::string entity_kind;
    std::string entity_id;
    std::string action;
    std::int64_t revision = 1;  // the entity's, after this operation
    std::string request_hash;   // fingerprint of the request as it was received
    std::string payload;        // the text that is sent; never written anew
    Json receipt;               // answered now, and to every repetition
    // The server's revision that the change was made on. The entity's copy of the server's record replaces it, unless
    // earlier operations of the entity are still on their way.
    std::optional<std::int64_t> server_revision;
    std::vector<std::int64_t> after;  // sequences of the operations that must reach the server first
};

// The receipt of an operation that was queued before, if it was. The same id with another request is a conflict.
// Asked before anything is changed.
[[nodiscard]] Result<std::optional<Json>> earlier_receipt(sql::Connection& connection, std::int64_t scope,
                                                          const std::string& operation,
                                                          const std::string& request_hash);

// Queues the operation and answers its sequence.
[[nodiscard]] Result<std::int64_t> add(sql::Transaction& transaction, std::int64_t scope, const Operation& operation);

// For work whose own view of the server's revision counts, whatever the copy of the server's record says.
[[nodiscard]] Result<void> set_server_revision(sql::Transaction& transaction, std::int64_t sequence,
                                               std::optional<std::int64_t> revision);

}  // namespace library::queue
