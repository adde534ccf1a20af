/*
 * Finds the AppImage that this process came from, replaces it and starts the program anew.
 * can_install(), install() and restart() each ask appimage_path() again, so a file that was moved
 * or removed in the meantime is noticed. install() stages the package in the AppImage's own folder
 * and then commits it over the old file. restart() and start_again() replace the running process
 * through become(), with the environment for outside programs.
 */
#include "update/installed.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string_view>

#include "files/staged_file.h"
#include "update/environment.h"

namespace update {

namespace {

constexpr std::size_t header_size = 11;

bool appimage_header(std::string_view bytes) {
    // The length is tested first, since substr(8, 3) throws on a text shorter than 8 bytes. An
    // AppImage of type 2 is an ELF file with "AI" and the byte 2 at offset 8.
    return bytes.size() >= header_size &&
           bytes.starts_with("\x7F"
                             "ELF") &&
           bytes.substr(8, 3) == "AI\x02";
}

std::unexpected<std::string> not_installed() {
    return std::unexpected<std::string>("Не удалось установить обновление. Откройте «Помощь» и повторите попытку.");
}

// A killed installation leaves its file, as large as the package. No other work of ours runs during one.
void remove_abandoned(const std::filesystem::path& folder) {
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(folder, error)) {
        const std::string name = entry.path().filename();
        if (name.starts_with(".sorvela-") && name.ends_with(".stage")) std::filesystem::remove(entry.path(), error);
    }
}

void become(std::vector<std::string> command, std::vector<std::string> variables) {
    // Returns only on failure, with the reason in errno, which restart() reads. Both lists of
    // pointers live until the call is over.
    execve(command.front().c_str(), pointers(command).data(), pointers(variables).data());
}

std::filesystem::path own_program() {
    // From the most to the least packaged: the AppImage, the start program of an unpacked one,
    // then the running executable.
    if (const auto installed = appimage_path()) return *installed;
    if (const char* unpacked = std::getenv("APPDIR")) return std::filesystem::path(unpacked) / "AppRun";
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error);
}

}  // namespace

std::optional<std::filesystem::path> appimage_path() {
    const char* named = std::getenv("APPIMAGE");
    if (!named) return std::nullopt;
    const std::filesystem::path path(named);
    std::error_code error;
    // symlink_status() doesn't follow links, so a link named in APPIMAGE counts as not installed.
    if (!path.is_absolute() || symlink_status(path, error).type() != std::filesystem::file_type::regular)
        return std::nullopt;
    std::string header(header_size, '\0');
    if (!std::ifstream(path, std::ios::binary).read(header.data(), header_size) || !appimage_header(header))
        return std::nullopt;
    return path;
}

std::string read(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

bool available() { return appimage_path().has_value(); }

std::expected<void, std::string> can_install(std::uintmax_t bytes) {
    const auto installed = appimage_path();
    if (!installed) return not_installed();
    const auto folder = installed->parent_path();
    // Tries out whether a file can be made in the folder where install() will stage the package.
    if (!files::StagedFile::create(folder))
        return std::unexpected(
            "Сорвела лежит в папке " + folder.string() +
            ", где её файл нельзя заменить. Переместите его в свою домашнюю папку, запустите оттуда и "
            "обновите снова.");
    std::error_code error;
    const auto space = std::filesystem::space(folder, error);
    // If the free space can't be told, the update isn't held up. With 150,000,000 bytes needed and
    // 100,400,000 free, 49,600,000 are short; the division gives 49, and the 1 added makes it 50
    // MB.
    if (!error && space.capacity > 0 && space.available < bytes)
        return std::unexpected("Для обновления не хватает места на диске. Освободите в папке " + folder.string() +
                               " ещё " + std::to_string((bytes - space.available) / 1'000'000 + 1) +
                               " МБ и повторите попытку.");
    return {};
}

std::expected<void, std::string> StagedUpdate::install() const {
    const auto installed = appimage_path();
    if (!installed) return not_installed();
    if (!appimage_header(package_)) return std::unexpected("Не удалось проверить подпись и метаданные обновления.");
    struct stat status;
    if (lstat(installed->c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return not_installed();
    // Has to come before the new staged file is made, or it could delete that one as well.
    remove_abandoned(installed->parent_path());
    auto staged = files::StagedFile::create(installed->parent_path());
    // The new file takes over the permissions of the old one, such as 0755, before it is put in
    // place. Set afterwards, they would leave a moment in which the installed file might not be
    // executable.
    if (!staged || !staged->write(package_) || chmod(staged->path().c_str(), status.st_mode & 0777) != 0 ||
        !staged->commit(*installed))
        return not_installed();
    return {};
}

std::string restart() {
    const auto path = appimage_path();
    if (!path) return "Не удалось найти установленный AppImage.";
    become({*path}, outer_environment());
    return strerror(errno);
}

void start_again(const std::string& argument, const std::string& variable) {
    auto variables = outer_environment();
    variables.push_back(variable);
    become({own_program(), argument}, std::move(variables));
}

}  // namespace update
