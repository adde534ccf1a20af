/*
 * Tests the way of a program start: its arguments are parsed into a Launch, a start that finds the
 * program running hands its Launch to that instance, and Intents queues launches as JSON until
 * they are taken. The parsing and queue tests work in memory; the instance test uses threads, an
 * environment variable and a real folder.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "instance/instance.h"

namespace {

using instance::Launch;

// Takes a vector so that tests can pass a braced list of arguments.
std::expected<Launch, std::string> parse(std::vector<std::string_view> arguments) { return Launch::parse(arguments); }

TEST(Launch, TakesLinksArchivesAndNothingElse) {
    EXPECT_EQ(parse({}), Launch{});
    EXPECT_EQ(parse({"--recovery"})->kind, Launch::Recovery);
    EXPECT_EQ(parse({"sorvela://open/library/cards/fixture"})->value, "/library/cards/fixture");
    EXPECT_EQ(parse({"/home/Мои колоды/a.sorvela"}), (Launch{Launch::File, "/home/Мои колоды/a.sorvela"}));
    // A relative path is completed with the current directory, so it names the same file in a
    // process started elsewhere.
    EXPECT_EQ(parse({"a.sorvela"})->value, std::filesystem::current_path() / "a.sorvela");
    // A link counts by its whole beginning, not by an archive-like end, and ".sorvela" alone has
    // no name before the extension.
    for (const std::string_view wrong :
         {"--help", "a.txt", "sorvela://open/other", "sorvela://x/a.sorvela", "https://x/a.sorvela", ".sorvela"})
        EXPECT_FALSE(parse({wrong})) << wrong;
    EXPECT_FALSE(parse({"a.sorvela", "b.sorvela"}));
    // argument() must give back the text that was parsed. The archive has an absolute path because
    // a relative one would come back completed.
    for (const std::string_view link : {"", "--recovery", "sorvela://open/account-return", "/a.sorvela"})
        EXPECT_EQ(parse({link})->argument(), link);
}

TEST(Launch, IntentsKeepTheirOrderAndHideArchivePaths) {
    instance::Intents intents;
    intents.add({Launch::File, "/home/a.sorvela"});
    intents.add({Launch::AccountReturn, ""});
    const Json taken = intents.take();
    EXPECT_EQ((*taken.items())[0]["value"]["name"], "a.sorvela");
    // The JSON carries only the file name and an id. The full path stays inside Intents and is
    // still found by that id after take() has emptied the queue.
    EXPECT_EQ(taken.dump().find("/home"), std::string::npos);
    EXPECT_EQ((*taken.items())[1], (Json{{"kind", "accountReturn"}}));
    EXPECT_EQ(intents.take(), Json::array());
    EXPECT_EQ(intents.archive((*taken.items())[0]["value"]["id"].text()), "/home/a.sorvela");
}

// Twelve threads claim one folder together. One gets an instance; the other eleven succeed with a
// null pointer, and their launches reach the callback of the one that stayed.
TEST(Instance, OfManyStartsAtOneMomentOneStaysAndHearsTheOthers) {
    // Longer than a socket address may be.
    const auto root = std::filesystem::temp_directory_path() / ("sorvela-instance-" + std::to_string(getpid()));
    const auto folder = root / std::string(120, 'd');
    std::filesystem::create_directories(folder);
    constexpr int starts = 12;
    std::atomic_int heard = 0, stayed = 0;
    // Set before the threads start, as changing the environment while others read it is a data
    // race.
    setenv("XDG_ACTIVATION_TOKEN", "now", 1);
    // Declared outside the block, so the instance that stays keeps listening until every thread is
    // done. Each thread writes only its own slot.
    std::vector<std::unique_ptr<instance::Instance>> instances(starts);
    {
        // The threads are joined at the end of this block, which makes both counters final for the
        // checks below.
        std::vector<std::jthread> threads;
        for (int i = 0; i < starts; ++i)
            threads.emplace_back([&, i] {
                auto claimed = instance::Instance::claim(
                    folder, {Launch::File, "/a.sorvela"}, [&](const Launch& launch, const std::string& activation) {
                        heard += launch == Launch{Launch::File, "/a.sorvela"} && activation == "now";
                        return true;
                    });
                ASSERT_TRUE(claimed) << claimed.error();
                stayed += *claimed != nullptr;
                instances[i] = std::move(*claimed);
            });
    }
    EXPECT_EQ(stayed, 1);
    EXPECT_EQ(heard, starts - 1);
    // Letting the instance go frees the folder, so the next claim stays in its turn.
    instances.clear();
    const auto next = instance::Instance::claim(folder, {}, [](auto&, auto&) { return true; });
    EXPECT_TRUE(next && *next);
    std::filesystem::remove_all(root);
}

}  // namespace
