#pragma once

#include <cstdint>
#include <string>

#include "base/library_error.h"
#include "base/sqlite.h"

// Without an account nothing is ever sent, and every save would keep its whole card in the queue until the first
// sign-in uploads them all. So the queue of the installation profile keeps of a card what the server needs to learn.
// What learning refers to stays: an answer is carried over with the wording that it was given to.
namespace library::folding {

// After a save of a card was queued: makes it and the one before a single operation, where nothing else needs both.
[[nodiscard]] Result<void> fold_save(sql::Transaction& transaction, std::int64_t scope, const std::string& card,
                                     std::int64_t sequence);

// After a deletion was queued: forgets all operations of material that was made and deleted here, unless something that
// is still there refers to it.
[[nodiscard]] Result<void> forget_deleted(sql::Transaction& transaction, std::int64_t scope, std::int64_t sequence);

}  // namespace library::folding
