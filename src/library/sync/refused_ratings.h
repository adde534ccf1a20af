#pragma once

#include <cstdint>

#include "base/library_error.h"
#include "base/sqlite.h"

namespace library::sync {

struct RefusedRatings {
    bool changed = false;
    std::int64_t dropped = 0;  // their questions have changed or are gone: the learner is to be told
};

// The server's refusal of a rating is final, and nobody can correct one. Given in a selection that is gone, it goes
// again on the card's own deck. Any other stays listed with its advice, until its question is no longer the same or has
// been rated anew.
[[nodiscard]] Result<RefusedRatings> settle_refused_ratings(sql::Transaction& transaction, std::int64_t scope);

}  // namespace library::sync
