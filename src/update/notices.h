#pragma once

#include "base/json.h"

namespace update {

// The licences of what the package carries: {libraries: [{name, version, text}], licences: [{name, text}], sources:
// text}. The libraries' texts name the licences. Without a package there is nothing to tell.
Json package_notices();

}  // namespace update
