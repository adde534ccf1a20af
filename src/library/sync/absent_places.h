#pragma once

#include <cstdint>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"
#include "library/edit_rules.h"

namespace library::sync {

// A folder or card that was deleted here is still there on the server until that has agreed, and comes back if another
// device changed it meanwhile. An edit says anew in which folder the entity is, or which cards it lists; made without
// them, it would take the entity out for everybody, though nobody asked for that.
//
// Answers the members of the edit's content that must be sent otherwise for that, or an empty object. To be called
// before the edit is applied. What the server has deleted by then, it leaves out itself.
[[nodiscard]] Result<Json> with_absent_places(sql::Connection& connection, std::int64_t scope, const Edit& edit);

}  // namespace library::sync
