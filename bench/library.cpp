// The local library at the size of a diligent learner's: 10,000 cards in 200 decks.
#include "library/library.h"

#include <algorithm>
#include <cstdio>
#include <functional>
#include <random>

#include "library/search.h"
#include "library/snapshot.h"
#include "support.h"

namespace {

// fill numbers the decks from 1 to 200 and puts 50 cards in each.
constexpr int decks = 200;
constexpr int cards_in_deck = 50;

// The median of several runs.
double milliseconds(int runs, const std::function<void()>& work) {
    // At least one run is needed, as the middle of an empty list would lie outside it. With 21
    // runs the result is the eleventh fastest, with ten on either side.
    std::vector<double> times;
    for (int i = 0; i < runs; ++i) {
        times.push_back(1000 * bench::seconds(work));
    }
    std::ranges::nth_element(times, times.begin() + runs / 2);
    return times[static_cast<std::size_t>(runs / 2)];
}

// One line for each figure, its columns parted by tabs: name, value, the aim to hold it against,
// and a note for the reader.
void report(const std::string& name, double value, double aim, const std::string& note) {
    std::printf("%s\t%f\t%g\t%s\n", name.c_str(), value, aim, note.c_str());
}

// Invented words, the first of them used most, as in any language.
class Words {
public:
    // Builds 8,000 words of three or four syllables from the digits of i in base 14, each digit
    // shifted by its place. Word 0 begins with syllables 0, 1 and 2, word 1 has 1, 1, 2 and 3.
    Words() {
        const char* syllables[] = {"ка", "ро", "ни", "та", "ве", "ло", "си", "му", "де", "по", "ли", "за", "ры", "го"};
        for (int i = 0; i < 8000; ++i) {
            std::string word;
            for (int n = i, length = 0; length < 3 + i % 2; ++length, n /= 14) word += syllables[(n + length) % 14];
            // Every seventh word ends in its number, so that there are tokens with digits too:
            // word 7 ends in 7. For the others the text is "0" with its first character cut off,
            // which leaves nothing.
            words_.push_back(word + std::to_string(i % 7 == 0 ? i : 0).substr(i % 7 == 0 ? 0 : 1));
        }
    }
    // Draws a word. The cube pulls an even draw towards the front of the list: 0.5 becomes 0.125
    // and picks word 1,000, so half of all draws fall on the first 1,000 words. The draw stays
    // below 1, which keeps the index inside the list.
    const std::string& next() {
        const double at = std::uniform_real_distribution<>(0, 1)(chance_);
        return words_[static_cast<std::size_t>(at * at * at * static_cast<double>(words_.size()))];
    }
    std::string text(int count) {
        std::string text;
        for (int i = 0; i < count; ++i) text += (i ? " " : "") + next();
        return text;
    }

private:
    // The seed is fixed, so each Words object repeats the same sequence. The library is the same
    // on each run, and a second object starts again with the words that filled it first.
    std::mt19937 chance_{7};
    std::vector<std::string> words_;
};

// Pads a number with zeros to the 26 characters of a ULID: 1050 becomes 22 zeros and 1050. Numbers
// must not be negative, and must differ wherever identifiers have to.
std::string ulid(int number) {
    const std::string digits = std::to_string(number);
    return std::string(26 - digits.size(), '0') + digits;
}

// Some 120 words of text in the nodes and 30 more in the recall items, so that the index has a
// full card to take in.
Json card(Words& words, int number, int deck) {
    Json nodes = Json::array();
    for (int i = 0; i < 6; ++i) {
        nodes.push_back(Json{{"id", "node" + std::to_string(i)},
                             {"type", "text"},
                             {"frame", {{"x", 10.5 * i}, {"y", 20}, {"width", 320}, {"height", 48}, {"rotation", 0}}},
                             {"style", {{"color", "ink"}, {"align", "left"}, {"size", "body"}, {"weight", 400}}},
                             {"content", {{"html", "<p>" + words.text(20) + "</p>"}}}});
    }
    Json items = Json::array();
    for (int i = 0; i < 3; ++i) {
        // Item numbers begin at 1,000,000, far above decks and cards, with three for each card:
        // card 1,050 has 1,003,150 to 1,003,152.
        items.push_back(Json{{"id", ulid(1'000'000 + number * 3 + i)},
                             {"prompt", words.text(6)},
                             {"answer", words.text(4)},
                             {"context", {{"kind", "card"}}}});
    }
    return Json{
        {"id", ulid(number)},
        {"deckId", ulid(deck)},
        {"title", words.text(4)},
        {"document", {{"schemaVersion", 2}, {"card", {{"orientation", "portrait"}}}, {"nodes", std::move(nodes)}}},
        {"meta", {{"tags", Json::array({words.next(), words.next()})}}},
        {"assets", Json::array()},
        {"recallItems", std::move(items)},
        {"quizzes", Json::array()}};
}

void fill(test::Profile& profile) {
    Words words;
    // One transaction for the whole library, as a commit for each of 10,000 cards would take most
    // of the time.
    auto transaction = test::must(sql::Transaction::begin_immediate(profile.connection()));
    for (int deck = 1; deck <= decks; ++deck) {
        profile.run("INSERT INTO local_decks(scope,id,line_id,title,kind,created_at) VALUES (?,?,?,?,'deck',1)",
                    profile.scope, ulid(deck), ulid(deck), words.text(3));
        for (int i = 0; i < cards_in_deck; ++i) {
            // Card numbers run from 1,050 to 11,049, clear of the deck numbers 1 to 200, so no
            // card shares an identifier with a deck.
            const int number = 1000 + deck * cards_in_deck + i;
            const Json bundle = card(words, number, deck);
            profile.run(
                "INSERT INTO local_cards(scope,id,deck_id,card_key,title,created_at,bundle) VALUES (?,?,?,?,?,?,?)",
                profile.scope, ulid(number), ulid(deck), ulid(number), bundle["title"].text(), number, bundle.dump());
            // Inserting the row does not index the card here, so that is done by hand. The row
            // number is that of the latest insert on this connection, so this must come right
            // after the card's own insert.
            test::must(library::search::update(profile.connection(),
                                               sqlite3_last_insert_rowid(profile.connection().handle()), bundle));
        }
    }
    test::must(transaction.commit());
}

void measure_search(test::Profile& profile, const char* name, const std::string& query) {
    const auto expression = test::must(library::search::query(query));
    // Set while the bare query runs and read for the note afterwards, so the bare query has to be
    // measured first.
    std::size_t found = 0;
    // What the index by itself answers: the matches with their indexed titles, ranked.
    const double bare = milliseconds(21, [&] {
        auto rows = test::must(
            profile.connection().query("SELECT rowid, title FROM local_card_search WHERE local_card_search MATCH ?"
                                       " ORDER BY bm25(local_card_search)",
                                       *expression));
        // Starts at zero in each of the 21 runs, so the count is that of one run and not their
        // sum. The title is fetched from each row so that reading it counts as work.
        for (found = 0; test::must(rows.step()); ++found) (void)test::must(rows.text(1));
    });
    // The same words through the library's own search, with no filter given. Whatever it does
    // beyond matching and ranking shows in the ratio.
    const double search = milliseconds(21, [&] {
        (void)test::must(library::search_cards(profile.connection(), profile.scope, {query, {}, {}, {}, {}}));
    });
    const std::string note = std::to_string(found) + " cards found";
    report(name, search, 30, "ms, " + note);
    // With 12 ms for the search and 8 ms for the bare query, this prints 1.5.
    report(std::string(name) + " / bare", search / bare, 2, "times the bare full-text query, " + note);
}

}  // namespace

int main() {
    test::Profile profile;
    fill(profile);
    profile.reopen();
    // Begins the sequence again, so the query is made of the very words that fill drew first,
    // which are surely in the library.
    Words words;
    measure_search(profile, "search", words.text(2));
    measure_search(profile, "search rare", "роталоси");
    measure_search(profile, "search common", words.next());

    // Turning the snapshot into text is part of the time. The total is then shared out among the
    // 200 decks.
    const double snapshot =
        milliseconds(5, [&] { (void)test::must(library::snapshot(profile.connection(), profile.scope)).dump(); });
    report("snapshot", snapshot / decks, 1, "ms for each deck of 50 cards");
}
