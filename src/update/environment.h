#pragma once

#include <string>
#include <vector>

namespace update {

// The environment for other programs, as it was before the package's start added its own folders (see
// packages/appimage/start.c). With them, a browser would load our libraries. Each text is NAME=VALUE.
std::vector<std::string> outer_environment();
// Texts as exec() and its like take them: the list ends with a null.
std::vector<char*> pointers(std::vector<std::string>& texts);

}  // namespace update
