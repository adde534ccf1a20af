/*
 * Checks that the environment for outside programs has the values from before the package changed
 * them, using variables set in the test's own process.
 */
#include "update/environment.h"

#include <gmock/gmock.h>

#include <cstdlib>

namespace {

using testing::Contains;
using testing::Each;
using testing::Not;
using testing::StartsWith;

TEST(OuterEnvironment, IsWhatItWasBeforeThePackage) {
    setenv("APPIMAGE", "/opt/Sorvela.AppImage", 1);
    setenv("GTK_PATH", "/package/gtk", 1);
    // An empty saved value means the variable did not exist before, so GTK_PATH must vanish; a
    // leading "=" marks a value to restore, here /usr/share.
    setenv("SORVELA_BEFORE_GTK_PATH", "", 1);
    setenv("XDG_DATA_DIRS", "/usr/share:/package/share", 1);
    setenv("SORVELA_BEFORE_XDG_DATA_DIRS", "=/usr/share", 1);
    setenv("OF_THE_USER", "a=b", 1);
    setenv("CHOSEN", "by the user", 1);
    update::set_inner_variable("CHOSEN", "by us");
    // Unset first, so the inner value has nothing to go back to, unlike CHOSEN.
    unsetenv("GDK_GL");
    update::set_inner_variable("GDK_GL", "disable");
    EXPECT_STREQ(getenv("GDK_GL"), "disable");
    const auto outer = update::outer_environment();
    EXPECT_THAT(outer, Contains("XDG_DATA_DIRS=/usr/share"));
    EXPECT_THAT(outer, Contains("OF_THE_USER=a=b"));
    EXPECT_THAT(outer, Contains("CHOSEN=by the user"));
    for (const char* name : {"APPIMAGE=", "GDK_GL=", "GTK_PATH=", "SORVELA_BEFORE_"})
        EXPECT_THAT(outer, Each(Not(StartsWith(name)))) << name;
}

}  // namespace
