#pragma once

#include <optional>

#include "desktop/desktop.h"

namespace desktop {

// `Resumed`: this start goes on with one that the sandbox has ended, and that has asked all there was to ask.
enum class Start { Ordinary, RecoveryAsked, Resumed };

// Opens the profile, offering the latest copy of it when something went wrong before or now.
// The answer is the exit status when the start ends here.
std::optional<int> open_profile(Desktop& desktop, Start start);

// What the learner reads before restoring the latest copy: its date, and what would be gone. None without a copy.
std::optional<std::string> meaning_of_restore(const std::filesystem::path& data);

}  // namespace desktop
