/*
 * Tests which windows may call which command and how bad arguments are reported, then which site
 * addresses the browser module builds, and last how page assets are served. The three subjects
 * share no state. Only the assets test touches the disk, in a folder of its own that it removes at
 * the end.
 */
#include "commands/commands.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "browser/browser.h"
#include "config/assets.h"

namespace {

// Each command must be open to the main window and closed to the thumbnail window. Those that a
// card window may call as well are collected and compared as a whole list, so granting one more
// fails just as taking one away does. A new command is covered only once its name is added here.
TEST(Commands, CardWindowsMayCallEight) {
    std::vector<std::string> allowed;
    for (const char* name : {"ai_request",          "ai_statistics",
                             "archive_http",        "check_update",
                             "desktop_started",     "finish_close",
                             "import_deck_archive", "incident_origin",
                             "install_update",      "local_library",
                             "open_account_page",   "open_sync_card_window",
                             "print_document",      "profile_http",
                             "read_image_drop",     "read_notices",
                             "render_thumbnail",    "request_window_close",
                             "save_archive_export", "save_diagnostics",
                             "save_incident",       "send_incident",
                             "session_billing",     "session_devices",
                             "session_login",       "session_logout",
                             "session_revalidate",  "session_revoke_device",
                             "session_status",      "sync_http",
                             "take_intents",        "update_available"}) {
        const auto* command = commands::find(name);
        ASSERT_TRUE(command) << name;
        EXPECT_TRUE(commands::allowed(*command, "main")) << name;
        EXPECT_FALSE(commands::allowed(*command, "thumbnail")) << name;
        // Names are collected in the order of the list above, and ElementsAre compares in order,
        // so both lists stay alphabetical.
        if (commands::allowed(*command, "sync-card-01")) allowed.emplace_back(name);
    }
    EXPECT_THAT(allowed,
                testing::ElementsAre("finish_close", "incident_origin", "local_library", "read_image_drop",
                                     "request_window_close", "save_incident", "send_incident", "session_status"));
    EXPECT_FALSE(commands::find("emit"));
}

// The message names argument and command in both cases, but ends differently for a value of the
// wrong type and for a missing key.
TEST(Commands, NameTheBadArgument) {
    const Json values{{"requestId", "x"}, {"confirmed", nullptr}};
    const commands::Arguments arguments("finish_close", values);
    EXPECT_EQ(arguments.read<std::uint32_t>("requestId").error(),
              Json("invalid args `requestId` for command `finish_close`: invalid type: string \"x\", expected u32"));
    EXPECT_EQ(arguments.read<std::string>("id").error(),
              Json("invalid args `id` for command `finish_close`: command finish_close missing required key id"));
    // For an optional type, null and a missing key both read as no value, while the missing string
    // above is an error.
    for (const char* unset : {"confirmed", "absent"})
        EXPECT_EQ(arguments.read<std::optional<bool>>(unset).value(), std::nullopt);
}

TEST(Browser, BuildsAddressesOfTheSiteOnly) {
    // A refused page becomes the word "refused", so good and bad pages can be compared as plain
    // strings.
    const auto address = [](browser::Page page) { return browser::address(page).value_or("refused"); };
    const auto buy = [&](Json selection) { return address({"billing", selection, {}, {}}); };
    EXPECT_THAT(address({"program", {}, {}, "spanish-a1"}), testing::EndsWith("/marketplace/programs/spanish-a1"));
    EXPECT_THAT(buy({{"kind", "plan"}, {"plan", "pro"}, {"interval", "year"}}),
                testing::EndsWith("?plan=pro&interval=year"));
    // The offer's own & and = are escaped, so "a&b=c" stays one parameter and can't add a second.
    EXPECT_THAT(buy({{"kind", "resource"}, {"resource", "ai"}, {"offer", "a&b=c"}}),
                testing::EndsWith("offer=a%26b%3Dc"));
    // The same selection passes with "pro" above, so it is the plan that is refused here.
    EXPECT_EQ(buy({{"kind", "plan"}, {"plan", "free"}, {"interval", "year"}}), "refused");
    // Joined to the path as it stands, this name would climb out of /marketplace/programs/.
    EXPECT_EQ(address({"program", {}, {}, "../login"}), "refused");
    EXPECT_EQ(address({"deck", {}, "1", {}}), "refused");
    EXPECT_EQ(address({"other", {}, {}, {}}), "refused");
    EXPECT_FALSE(browser::open("file:///etc/passwd"));
}

TEST(Assets, FallBackToTheStartPageAndCarryThePolicy) {
    // The process id keeps test runs at the same time out of each other's folder.
    const auto folder = std::filesystem::temp_directory_path() / ("sorvela-assets-" + std::to_string(getpid()));
    std::filesystem::create_directories(folder / "assets");
    std::ofstream(folder / "index.html") << "start";
    std::ofstream(folder / "thumbnail.html") << "thumbnail";
    std::ofstream(folder / "assets/a.js") << "1";
    const auto assets = config::Assets::folder(folder);
    // None of these paths names a file inside the folder, so each gets the start page instead of
    // an error. The last ones try to leave the folder: by parent steps, by a doubled slash and by
    // %2F, which decodes to a slash.
    for (const char* path : {"/", "/library", "/INDEX.html", "/../../etc/passwd", "//etc/passwd", "/%2Fetc/passwd"}) {
        const auto page = assets.serve(path);
        ASSERT_TRUE(page) << path;
        EXPECT_EQ(page->bytes, "start") << path;
        EXPECT_THAT(page->content_security_policy,
                    testing::HasSubstr("script-src 'self' 'sha256-a4ayc/80/OGda4BO/1o/V0etpOqiLx1JwB5S3beHW0s=';"));
    }
    // A path without an extension finds the page of that name, thumbnail.html.
    EXPECT_EQ(assets.serve("/thumbnail")->bytes, "thumbnail");
    // %61 is the letter a: the path is decoded before the file is looked up, and the type follows
    // from the extension.
    EXPECT_EQ(assets.serve("/assets/%61.js")->content_type, "text/javascript");
    std::filesystem::remove_all(folder);
}

}  // namespace
