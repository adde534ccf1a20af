/*
 * Checks how links between cards are found, rewritten and removed in the HTML of a card's text
 * nodes. Each test wraps its HTML in a small document, passes a function that decides on each
 * target, and reads the HTML back from the same node. A link that is dropped leaves its text
 * behind.
 */
#include "deck_archive/links.h"

#include <gtest/gtest.h>

#include <chrono>

namespace deck_archive::links {
namespace {

Json document(const std::string& html) {
    // The two members of meta show that rewriting removes cardReferences and keeps the rest.
    return {{"nodes", Json::array({{{"type", "text"}, {"content", Json{{"html", html}}}}})},
            {"meta", Json{{"cardReferences", 1}, {"kept", 2}}}};
}

std::string html(const Json& document) {
    return std::string(document["nodes"].items()->front()["content"]["html"].text());
}

TEST(Links, RewritesCardLinksOnly) {
    // An attribute counts only if quoted, and its value is trimmed. Targets are listed whether or
    // not they resolve, so Y and B are listed and then reduced to their text. An anchor that isn't
    // closed is listed but left as it was.
    const struct {
        const char* html;
        const char* rewritten;  // X resolves to k1, B to an id that is no key
        Ids listed;
    } cases[] = {
        {R"(<p>See <a class="ref" href="#X" data-card-id="X">this</a>.</p>)",
         R"(<p>See <a href="#k1" data-card-id="k1">this</a>.</p>)",
         {"X"}},
        {R"(<A DATA-CARD-ID = ' X '><b>a</b></A >б)", R"(<a href="#k1" data-card-id="k1"><b>a</b></a>б)", {"X"}},
        {R"(<a data-card-id="Y">this</a>, <a data-card-id="B">b</a>)", "this, b", {"Y", "B"}},
        {R"(<a href="https://x.test">web</a>)", R"(<a href="https://x.test">web</a>)", {}},
        {R"(<a data-card-id=X>x</a>)", R"(<a data-card-id=X>x</a>)", {}},
        {R"(<a xdata-card-id="X">x</a><abbr data-card-id="X">x</abbr>)",
         R"(<a xdata-card-id="X">x</a><abbr data-card-id="X">x</abbr>)",
         {}},
        {R"(<a data-card-ref="Y">text</a>)", "text", {}},
        {R"(<a data-card-id="X">never closed)", R"(<a data-card-id="X">never closed)", {"X"}},
        {R"(<a data-card-id=X data-card-id="X">x</a>)", R"(<a href="#k1" data-card-id="k1">x</a>)", {"X"}},
    };
    for (const auto& [before, after, listed] : cases) {
        Json card = document(before);
        EXPECT_EQ(card_links(card).targets, listed) << before;
        rewrite_card_links(card, [](const std::string& target) -> std::optional<std::string> {
            if (target == "X") return "k1";
            if (target == "B") return "not.a.key";
            return std::nullopt;
        });
        EXPECT_EQ(html(card), after) << before;
        EXPECT_EQ(card["meta"], (Json{{"kept", 2}}));
    }
    // A data-card-ref names no target to list, so it is reported through this flag.
    EXPECT_TRUE(card_links(document("<a data-card-ref=1>")).unresolved);
}

TEST(Links, UpdatesOnlyDecidedLinks) {
    Json card = document(R"(<a data-card-id="1">a</a><a data-card-id="2">b</a><a data-card-id="3">c</a>)");
    // There are three answers: a new key rewrites the link, a decision without a key removes it
    // but keeps the text, and no decision leaves it untouched.
    update_direct_card_links(card, [](const std::string& target) -> std::optional<Decision> {
        if (target == "1") return Decision{"n"};
        if (target == "2") return Decision{std::nullopt};
        return std::nullopt;
    });
    EXPECT_EQ(html(card), R"(<a href="#n" data-card-id="n">a</a>b<a data-card-id="3">c</a>)");
}

TEST(Links, StayLinearOnHostileText) {
    // About 5 MB of openings without a closing tag. Searching to the end from each of them would
    // take hundreds of billions of steps, far beyond the five seconds allowed.
    std::string text;
    for (int i = 0; i < 300'000; ++i) text += "<a data-card-id=\"";
    // The second text has one ">" in the middle, so a search for the end of a tag succeeds in its
    // first half and fails in the rest.
    for (const std::string& hostile : {text, text + ">" + text}) {
        Json card = document(hostile);
        const auto start = std::chrono::steady_clock::now();
        card_links(card);
        rewrite_card_links(card, [](const std::string&) { return std::nullopt; });
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    }
}

}  // namespace
}  // namespace deck_archive::links
