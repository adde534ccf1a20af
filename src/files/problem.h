#pragma once

#include <string>

namespace files {

// Why the system refused a file or folder and what helps, in the user's words, to stand behind a colon.
std::string problem_text(int error_number);

}  // namespace files
