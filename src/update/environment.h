#pragma once

#include <string>
#include <vector>

namespace update {

// The environment for other programs, as it was before the package's start added its own folders (see
// packages/appimage/start.c). With them, a browser would load our libraries. Each text is NAME=VALUE.
std::vector<std::string> outer_environment();
// Sets a variable for this process and its web views only, unless the user has set it. Call it before there are
// threads.
void set_inner_variable(const char* name, const char* value);
// Texts as exec() and its like take them: the list ends with a null.
std::vector<char*> pointers(std::vector<std::string>& texts);

}  // namespace update
