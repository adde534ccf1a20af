#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "incident/report.h"

// Reports that outlive the process: the marker of a crash, and drafts that couldn't be sent. Both live for a week.
namespace incident {

// Called on the faulting thread; never reports an error.
void mark_crash(const std::filesystem::path& data, std::optional<std::uint64_t> schema_version);
// From now on the kernel's fatal signals, and whatever ends in abort(), leave the marker as well. Called again, it
// renews what the marker will say.
void watch_signals(const std::filesystem::path& data, std::optional<std::uint64_t> schema_version);
// The marker is gone afterwards, readable or not.
std::optional<Input> take_crash(const std::filesystem::path& data);

struct Draft {
    std::filesystem::path path;
    Input report;
    bool legacy() const;  // kept by an older release
};
// The newest first.
std::vector<Draft> recovery_drafts(const std::filesystem::path& data);
// Deletes expired drafts.
void prune_drafts(const std::filesystem::path& data);
std::filesystem::path draft_path(const std::filesystem::path& data, const Input& report);

// Replaces the file whole. The time, if there is one, becomes its modification time.
[[nodiscard]] std::expected<void, std::string>
write_json_with_timestamp(const std::filesystem::path& path, const Input& report,
                          std::optional<std::filesystem::file_time_type> modified = {});

}  // namespace incident
