#pragma once

#include <cstdint>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

namespace library::program {

// Questions of a review checkpoint may have been answered in the ordinary queue meanwhile: they leave the checkpoint.
// "externalReviewAnswers" then lists those answers, which the server has to know before it hears of the checkpoint.
[[nodiscard]] Result<void> reconcile_review(sql::Connection& connection, std::int64_t scope, Json& view);

}  // namespace library::program
