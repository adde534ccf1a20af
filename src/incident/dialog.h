#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "incident/report.h"

namespace incident {

enum class Choice { Continue, Restore, Close };

// What the dialog offers besides closing; both are the caller's work.
struct Offers {
    std::optional<std::string> restore;  // what restoring the copy means; asked once more with this text
    bool go_on = false;
};

// Tells of an incident while no page can: the learner may look at the report, comment on it, save it and send it.
// Main thread; blocks until the dialog is closed. Without a data directory no drafts are kept.
Choice present(const std::optional<std::filesystem::path>& data, const Input& report, const std::string& message,
               Offers offers);

}  // namespace incident
