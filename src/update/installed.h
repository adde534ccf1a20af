#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string>

// The application updates itself only when it runs from an installed AppImage, whose path the runtime passes on.
namespace update {

std::optional<std::filesystem::path> appimage_path();
bool available();

// Whether the installed AppImage could be replaced by one of this size. The error is a message that says what helps.
[[nodiscard]] std::expected<void, std::string> can_install(std::uintmax_t bytes);

// A whole file, or nothing when it can't be read.
std::string read(const std::filesystem::path& path);

// A verified package, kept in memory until the application closes.
class StagedUpdate {
public:
    explicit StagedUpdate(std::string package) : package_(std::move(package)) {}
    // Replaces the installed AppImage in one step; the error is a message for the user.
    [[nodiscard]] std::expected<void, std::string> install() const;

private:
    std::string package_;
};

// Runs the installed AppImage in place of this process. Comes back only with the reason why it could not.
std::string restart();
// Runs this application anew in place of this process, be it installed, unpacked or no package at all, with one more
// variable (NAME=VALUE). An empty argument is none. Comes back only when it could not.
void start_again(const std::string& argument, const std::string& variable);

}  // namespace update
