#pragma once

#include <string>

#include "base/sqlite.h"
#include "library/context.h"
#include "library/error.h"

namespace library::archive {

// Drops what an imported deck kept of its archive beside the deck itself.
Result<void> forget_metadata(sql::Connection& connection, const Context& context, const std::string& deck_id);

}  // namespace library::archive
