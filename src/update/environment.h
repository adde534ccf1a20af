#pragma once

#include <string>
#include <vector>

namespace update {

// The environment for other programs, as it was before the package's start added its own folders (see
// packages/appimage/start.c). With them, a browser would load our libraries. Each text is NAME=VALUE.
std::vector<std::string> outer_environment();

}  // namespace update
