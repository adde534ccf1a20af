#pragma once

#include <optional>

#include "desktop/desktop.h"

namespace desktop {

// Opens the profile, offering the latest copy of it when something went wrong before or now.
// The answer is the exit status when the start ends here.
std::optional<int> open_profile(Desktop& desktop, bool recovery_asked);

}  // namespace desktop
