#pragma once

#include <string_view>

namespace incident {

// The fixed words of a report. The interface reads the same file, so the two halves can't disagree.
enum class Words { Operations, Phases, Results, Codes, Screens };
bool in_catalog(Words list, std::string_view word);

}  // namespace incident
