#pragma once

#include <cstdint>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

namespace library {

// Three bundles of a card that was changed elsewhere while somebody wrote in it. All are in the editor's form: what
// merely opening a card puts right must not count as a change.
struct UnsavedWork {
    Json opened;
    Json written;
    Json newer;
};

// Merges them as synchronisation does, and writes nothing: {"bundle", "parts"} of `card_merge::propose`.
[[nodiscard]] Result<Json> merge_unsaved_work(sql::Connection& connection, std::int64_t scope, UnsavedWork work);

}  // namespace library
