#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// Copies of the whole profile, taken before a newer schema changes it. Everything here runs at start-up, while nothing
// else has the profile open. Copies are never deleted by the program.
namespace recovery {

struct Error {
    Error(std::string text) : message(std::move(text)) {}
    Error(const char* text) : message(text) {}
    Error(const sql::Error& error) : message(error.message) {}
    Error(const library::LibraryError& error) : message(error.presentation().message) {}
    // The operating system's last error.
    static Error system();
    static Error system(int number);

    int os_error = 0;  // 0: not from the operating system
    std::string message;
};

template <typename T>
using Result = std::expected<T, Error>;

// What a complete copy consists of.
struct Manifest {
    std::uint64_t schema = 0;
    std::string database_hash;
    std::vector<std::string> assets;

    std::string text() const;
    static Result<Manifest> parse(std::string_view text);
};

// The database is gone, emptied or without any table while images or copies of the profile are there. Taken for a new
// profile, it would show an empty library and cost the learner everything else.
bool database_missing(const std::filesystem::path& data);
// Whether anything in the database is damaged, texts in sound pages included. Reads all of it, beside the profile's own
// connection. The search index doesn't count.
bool database_damaged(const std::filesystem::path& data);
// A newer version of the program has changed the database.
bool database_newer(const std::filesystem::path& data);

// Copies a profile of an older schema; does nothing for a current one or when there is none.
[[nodiscard]] Result<void> checkpoint_before_migration(const std::filesystem::path& data);
bool has_checkpoint(const std::filesystem::path& data);

// What a restore would bring and cost. The numbers are missing where a database can't be read.
struct Comparison {
    struct Contents {
        std::int64_t decks = 0, cards = 0;
    };
    std::chrono::system_clock::time_point taken;
    std::optional<Contents> copy, profile;
};
std::optional<Comparison> compare(const std::filesystem::path& data);
// True from a copy's completion until the interface has come up once on the migrated profile.
bool awaiting_start(const std::filesystem::path& data);
[[nodiscard]] Result<void> mark_started(const std::filesystem::path& data);

// Puts the latest copy back in place of the profile, which is preserved beside it.
[[nodiscard]] Result<void> restore(const std::filesystem::path& data);
// For a running application, which has the profile open: the next start restores the copy.
[[nodiscard]] Result<void> restore_later(const std::filesystem::path& data);
bool take_restore_request(const std::filesystem::path& data);
// Completes a restore that was interrupted. Called at every start, before anything else touches the profile.
[[nodiscard]] Result<void> finish_pending_restore(const std::filesystem::path& data);

[[nodiscard]] Result<Manifest> verify(const std::filesystem::path& checkpoint);
// SHA-256 of a file, in lower-case hexadecimal digits.
[[nodiscard]] Result<std::string> hash(const std::filesystem::path& file);

}  // namespace recovery
