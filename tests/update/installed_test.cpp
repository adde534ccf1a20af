/*
 * Takes one AppImage in a temporary folder through the whole update: which paths count as
 * installed, a package that is refused, a write that fails midway, and a replacement that
 * succeeds. The steps share the folder and the APPIMAGE variable, so their order matters.
 */
#include "update/installed.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <cstdlib>
#include <fstream>

namespace {

namespace fs = std::filesystem;

// The length is given because the text contains null bytes, and the literal is split because E
// would be read as another hex digit of \x7F.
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
    const auto read = [](const fs::path& path) {
        std::ifstream file(path, std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    const auto installed = write("Sorvela.AppImage", package + "old");
    fs::create_symlink(installed, folder / "link");
    const auto available = [](const fs::path& path) {
        setenv("APPIMAGE", path.c_str(), 1);
        return update::available();
    };
    EXPECT_FALSE(available("Sorvela.AppImage"));
    EXPECT_FALSE(available(folder));
    // Refused even though it leads to the very file that is accepted below.
    EXPECT_FALSE(available(folder / "link"));
    // One byte short of the full mark.
    EXPECT_FALSE(available(write("short", package.substr(0, 10))));
    EXPECT_FALSE(available(write("plain", "\x7F"
                                          "ELF        ")));
    // This last call leaves APPIMAGE naming the file that the installs below replace.
    ASSERT_TRUE(available(installed));

    // The set-user-ID bit is there to be lost: the new file must end up with plain 0755.
    chmod(installed.c_str(), 04755);
    EXPECT_EQ(update::StagedUpdate("not a package").install().error(),
              "Не удалось проверить подпись и метаданные обновления.");

    // A disk that is full after the first bytes.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit unlimited;
    getrlimit(RLIMIT_FSIZE, &unlimited);
    // The package has 111 bytes, so writing fails after 20. With SIGXFSZ ignored the write returns
    // an error instead of killing the test, and the unchanged hard limit lets the soft one be
    // raised again.
    const rlimit full{20, unlimited.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_EQ(update::StagedUpdate(package + std::string(100, 'n')).install().error(),
              "Не удалось установить обновление. Откройте «Помощь» и повторите попытку.");
    setrlimit(RLIMIT_FSIZE, &unlimited);
    EXPECT_EQ(read(installed), package + "old");
    // The application, the link, "short" and "plain"; a fifth entry would be a leftover of the
    // failed install.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 4);

    ASSERT_TRUE(update::can_install(1000));
    EXPECT_THAT(update::can_install(1'000'000'000'000'000).error(), testing::HasSubstr("Освободите"));
    ASSERT_TRUE(update::StagedUpdate(package + "new").install());
    struct stat status;
    stat(installed.c_str(), &status);
    EXPECT_EQ(status.st_mode & 07777, 0755u);
    EXPECT_EQ(read(installed), package + "new");

    unsetenv("APPIMAGE");
    EXPECT_FALSE(update::available());
    fs::remove_all(folder);
}

}  // namespace
