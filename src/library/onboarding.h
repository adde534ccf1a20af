#pragma once

#include <string>
#include <string_view>

#include "library/workspace.h"

// The built-in deck of the installation profile: installed or brought up to date at every start, until the learner
// excludes it for good.
namespace library::onboarding {

[[nodiscard]] Result<void> install(const Workspace& workspace);
// Takes the archive and its thumbnails instead of the executable's own.
[[nodiscard]] Result<void> install(const Workspace& workspace, std::string_view archive_bytes,
                                   std::string_view thumbnails);
[[nodiscard]] Result<void> exclude(const Workspace& workspace, const std::string& id);

}  // namespace library::onboarding
