// One card edit as the library grows: from the command to the committed row, on a disk that costs nothing.
#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

#include "base/identifier.h"
#include "library/edit.h"
#include "library/library.h"
#include "store/store.h"
#include "support.h"

namespace {

using bench::id, bench::must, bench::seconds;

// Cards 0 to 49 belong to deck 0, cards 50 to 99 to deck 1, so 10,000 cards make 200 decks.
constexpr int cards_in_deck = 50;

// Builds the whole edit command for a card. An expected revision of 0 makes it a create, any other
// an update. Everything but the action and the revision follows from the number, so an update
// names the same deck and the same recall items as the create did.
Json card(int number, std::int64_t expected_revision) {
    Json nodes = Json::array();
    // Six nodes out of a step of seven keep the numbers in the texts apart: card 1 uses 7 to 12,
    // card 2 uses 14 to 19.
    for (int i = 0; i < 6; ++i) {
        const std::string text = "<p>Правило номер " + std::to_string(number * 7 + i) + " объясняют на примере.</p>";
        nodes.push_back({{"id", std::to_string(i)},
                         {"type", "text"},
                         {"style", Json{{"color", "ink"}, {"align", "left"}, {"size", "body"}}},
                         {"content", Json{{"format", "html"}, {"html", text + text + text}}}});
    }
    Json recall_items = Json::array();
    for (int i = 0; i < 3; ++i) {
        // Three identifiers for each card without overlap: card 2 has items 6, 7 and 8.
        recall_items.push_back({{"id", id('R', number * 3 + i)},
                                {"prompt", "Что это?"},
                                {"answer", "Вот что."},
                                {"context", Json{{"kind", "card"}}}});
    }
    return {{"kind", "card"},
            {"action", expected_revision == 0 ? "create" : "update"},
            {"id", id('C', number)},
            {"expectedLocalRevision", expected_revision},
            {"bundle", Json{{"deckId", id('D', number / cards_in_deck)},
                            {"title", "Карточка " + std::to_string(number)},
                            {"meta", Json{{"tags", Json::array({"правила"})}}},
                            {"document", Json{{"schemaVersion", 2},
                                              {"card", Json{{"orientation", "portrait"}}},
                                              {"nodes", std::move(nodes)}}},
                            {"assets", Json::array()},
                            {"recallItems", std::move(recall_items)},
                            {"quizzes", Json::array()}}}};
}

// The middle one of many edits, in milliseconds.
double edit_time(const library::Workspace& workspace, int cards, std::vector<int>& revisions) {
    std::vector<double> times;
    for (int i = 0; i < 400; ++i) {
        // Spreads the edits over the library. 7919 shares no factor with 100 or 10,000, so no card
        // comes twice before all have come once: among 10,000 cards the order is 0, 7919, 5838 and
        // so on, 400 different cards, while among 100 cards each is edited four times.
        const int number = static_cast<int>(i * 7919LL % cards);
        // Passes the revision the card has now and notes the one it will have after the edit, so
        // that the next edit of the same card expects the right one. The command is built before
        // the clock starts.
        const Json change = card(number, revisions[number]++);
        times.push_back(1000 * seconds([&] { must(library::edit(workspace, library::new_operation_id(), change)); }));
    }
    // Puts the element at index 200 of 400 where sorting would put it, without sorting the rest.
    // The middle is hardly moved by a few slow edits.
    std::ranges::nth_element(times, times.begin() + times.size() / 2);
    return times[times.size() / 2];
}

}  // namespace

int main() {
    const auto folder = bench::memory_directory();
    auto store = must(store::Store::open(folder));
    sql::Connection& connection = store.connection();
    auto library = must(library::Library::open(connection, folder));
    library::Context who;
    who.user_id = "user";
    who.workspace_id = "workspace";
    who.current_time = 1'750'000'000;
    who.can_edit = true;

    // Indexed by card number, each entry is the local revision that the card's next edit must
    // expect. The length is the number of cards made so far, which grow uses to carry on where it
    // stopped.
    std::vector<int> revisions;
    // Brings the library up to the given number of cards; it does not add that many. After
    // grow(100), grow(10'000) makes cards 100 to 9,999. One transaction holds them all, so there
    // is a single commit.
    const auto grow = [&](int cards) {
        auto transaction = must(sql::Transaction::begin_immediate(connection));
        library::Workspace workspace = must(library.workspace(connection, who));
        // The scope is set inside the transaction, before the first edit uses the workspace.
        workspace.scope = must(library::ensure_workspace(connection, who.user_id, who.workspace_id));
        for (int number = static_cast<int>(revisions.size()); number < cards; ++number) {
            // The first card of each fifty makes the deck, so the deck is there before any card
            // that names it.
            if (number % cards_in_deck == 0) {
                const std::string deck = id('D', number / cards_in_deck);
                must(library::edit_in(transaction, workspace, library::new_operation_id(),
                                      Json{{"kind", "deck"},
                                           {"action", "create"},
                                           {"id", deck},
                                           {"lineId", deck},
                                           {"deckKind", "deck"},
                                           {"title", "Колода"}}));
            }
            must(library::edit_in(transaction, workspace, library::new_operation_id(), card(number, 0)));
            // A created card stands at revision 1, which its first update will expect.
            revisions.push_back(1);
        }
        must(transaction.commit());
    };
    grow(100);
    // The small library has to be measured before it grows. Both measurements share the revisions:
    // these 400 edits leave each of the first 100 cards at revision 5, and the later ones go on
    // from there.
    const double small = edit_time(must(library.workspace(connection, who)), 100, revisions);
    grow(10'000);
    const double large = edit_time(must(library.workspace(connection, who)), 10'000, revisions);
    // The value is a ratio: 0.30 ms after 0.25 ms would print 1.2. It stays near 1 if the cost of
    // an edit does not depend on the size of the library.
    std::printf("edit, growth\t%f\t1.5\t%.2f ms among 100 cards, %.2f ms among 10,000\n", large / small, small, large);
    // With limits, what the workspace holds is counted before and after.
    who.limits = Json{{"personal_cards", 20'000}, {"user_recall_items", 60'000}, {"media_storage_bytes", 1}};
    // The limits are set before the workspace is asked for. The library stays under them, with
    // 10,000 cards of 20,000 and 30,000 recall items of 60,000, and the cards have no assets.
    std::printf("edit with limits, ms\t%f\t20\tamong 10,000 cards\n",
                edit_time(must(library.workspace(connection, who)), 10'000, revisions));
}
