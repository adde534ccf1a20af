#pragma once

#include <expected>
#include <filesystem>
#include <string>

#include "incident/report.h"

namespace incident {

// The errors are for the learner.
[[nodiscard]] std::expected<void, std::string> save(const Input& report, const std::filesystem::path& destination);
// Answers the report's number. Any thread; takes no credentials and none of the session's locks.
[[nodiscard]] std::expected<std::string, std::string> send(const Input& report);

}  // namespace incident
