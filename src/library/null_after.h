#pragma once

#include <utility>

#include "base/json.h"
#include "base/library_error.h"

namespace library {

// The answer of a command that has nothing to tell.
inline Result<Json> null_after(Result<void> done) {
    TRY(std::move(done));
    return Json();
}

}  // namespace library
