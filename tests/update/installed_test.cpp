#include "update/installed.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <fstream>

namespace {

namespace fs = std::filesystem;

const std::string package = std::string("\x7F"
                                        "ELF\0\0\0\0AI\x02",
                                        11);

TEST(InstalledUpdate, ReplacesOnlyAnInstalledAppImage) {
    const auto folder = fs::temp_directory_path() / ("sorvela-update-" + std::to_string(getpid()));
    fs::create_directory(folder);
    const auto write = [&](const char* name, const std::string& bytes) {
        std::ofstream(folder / name, std::ios::binary) << bytes;
        return folder / name;
    };
    const auto installed = write("Sorvela.AppImage", package + "old");
    fs::create_symlink(installed, folder / "link");
    const auto available = [](const fs::path& path) {
        setenv("APPIMAGE", path.c_str(), 1);
        return update::available();
    };
    EXPECT_FALSE(available("Sorvela.AppImage"));
    EXPECT_FALSE(available(folder));
    EXPECT_FALSE(available(folder / "link"));
    EXPECT_FALSE(available(write("short", package.substr(0, 10))));
    EXPECT_FALSE(available(write("plain", "\x7F"
                                          "ELF        ")));
    ASSERT_TRUE(available(installed));

    chmod(installed.c_str(), 04755);
    EXPECT_EQ(update::StagedUpdate("not a package").install().error(),
              "Не удалось проверить подпись и метаданные обновления.");
    ASSERT_TRUE(update::StagedUpdate(package + "new").install());
    struct stat status;
    stat(installed.c_str(), &status);
    EXPECT_EQ(status.st_mode & 07777, 0755u);
    std::ifstream file(installed, std::ios::binary);
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), package + "new");

    unsetenv("APPIMAGE");
    EXPECT_FALSE(update::available());
    fs::remove_all(folder);
}

}  // namespace
