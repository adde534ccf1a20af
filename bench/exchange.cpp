// The device's part of a synchronisation, on a disk that costs nothing: the first snapshot of a large library, sending
// edits that were made offline, and a page of news.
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

// Fifty cards for each deck. With the decks counted as well there are 10,200 records, which make
// 102 snapshot pages of 100.
constexpr int cards = 10'000;
constexpr int decks = 200;
constexpr int edits = 1'000;
constexpr int page_size = 100;  // records

// The content of a card follows from its number alone, so the edits below can build the same card
// again and change just the title. Cards go round the decks in turn: card 203 belongs to deck 3,
// and a page of 100 cards touches 100 decks.
Json bundle(int number) {
    Json nodes = Json::array();
    for (int i = 0; i < 6; ++i) {
        const std::string text = "<p>Правило номер " + std::to_string(number * 7 + i) + " объясняют на примере.</p>";
        nodes.push_back({{"id", std::to_string(i)},
                         {"type", "text"},
                         {"style", Json{{"color", "ink"}, {"align", "left"}, {"size", "body"}}},
                         {"content", Json{{"format", "html"}, {"html", text + text + text}}}});
    }
    return {{"id", id('C', number)},
            {"deckId", id('D', number % decks)},
            {"title", "Карточка " + std::to_string(number)},
            {"meta", Json{{"tags", Json::array({"правила"})}}},
            {"document",
             Json{{"schemaVersion", 2}, {"card", Json{{"orientation", "portrait"}}}, {"nodes", std::move(nodes)}}},
            {"assets", Json::array()},
            {"recallItems", Json::array()},
            {"quizzes", Json::array()}};
}

// Wraps the data of a deck or a card in the fields that each change carries. For a deck, the
// entity and the deck are the same identifier.
Json record(const char* kind, const std::string& entity, const std::string& deck, Json data) {
    return {{"kind", kind},  {"id", entity},           {"deckId", deck},         {"action", "upsert"},
            {"revision", 1}, {"projectionVersion", 1}, {"data", std::move(data)}};
}

// All decks come before the first card, so a card's deck has arrived in an earlier page. With 100
// records to a page, the first two pages hold decks and the other hundred hold cards.
std::vector<Json> server_records() {
    std::vector<Json> records;
    for (int number = 0; number < decks; ++number) {
        const std::string deck = id('D', number);
        records.push_back(
            record("deck", deck, deck, {{"lineId", deck}, {"title", "Колода"}, {"kind", "deck"}, {"createdAt", 1}}));
    }
    for (int number = 0; number < cards; ++number) {
        const std::string card = id('C', number);
        records.push_back(record("card", card, id('D', number % decks),
                                 {{"cardKey", card},
                                  {"createdAt", 1},
                                  {"editorRevision", 1},
                                  {"bundle", bundle(number)},
                                  {"assetRefs", Json::array()}}));
    }
    return records;
}

}  // namespace

int main() {
    const auto folder = bench::memory_directory();
    auto store = must(store::Store::open(folder));
    sql::Connection& connection = store.connection();
    const auto library = must(library::Library::open(connection, folder));
    library::Context who;
    who.user_id = "user";
    who.workspace_id = "workspace";
    who.current_time = 1'750'000'000;
    who.can_edit = true;
    // As the window sends it: text, read and decoded.
    const auto sync = [&](const std::string& request) {
        const Json command{{"type", "sync"}, {"request", must(Json::parse(request))}};
        return must(library.run(connection, who, must(library::Command::decode(command))));
    };

    const std::vector<Json> records = server_records();
    // The pages are turned into text before the clock starts, since writing them is the server's
    // work and not the device's.
    std::vector<std::string> pages;
    for (std::size_t offset = 0; offset < records.size(); offset += page_size) {
        // Keeps the last page within the records when their number is not a multiple of the page
        // size.
        const std::size_t end = std::min(records.size(), offset + page_size);
        // Each page starts at the offset where the one before it ended, under the same token. The
        // first has offset 0, after 100 and more true; the last has offset 10,100, after 10,200
        // and more false. They have to be sent in this order.
        pages.push_back(Json{{"type", "stage_snapshot"},
                             {"token", "s"},
                             {"cursor", "c"},
                             {"offset", offset},
                             {"after", end},
                             {"more", end < records.size()},
                             {"scoped", false},
                             {"versions", {{"card", 1}, {"deck", 1}, {"folder", 1}, {"route", 1}}},
                             {"changes", Json::Array(records.begin() + offset, records.begin() + end)}}
                            .dump());
    }
    const double taken = seconds([&] {
        for (const std::string& page : pages) sync(page);
    });
    // The whole time is divided by the cards alone, so each of them also bears a fiftieth of a
    // deck.
    std::printf("snapshot, ms a card\t%f\t0.5\t%.1f s for %d cards\n", taken * 1000 / cards, taken, cards);

    const library::Workspace workspace = must(library.workspace(connection, who));
    // Makes the offline edits, outside the clock. Each of the first 1,000 cards is changed once,
    // so revision 1, as the snapshot left it, is right for all of them.
    for (int number = 0; number < edits; ++number) {
        Json edited = bundle(number);
        edited.set("title", "Правка");
        must(library::edit(workspace, library::new_operation_id(),
                           Json{{"kind", "card"},
                                {"action", "update"},
                                {"id", id('C', number)},
                                {"expectedLocalRevision", 1},
                                {"bundle", std::move(edited)}}));
    }
    int answered = 0;
    const double sent = seconds([&] {
        // Plays both sides until prepare answers null. The acknowledgement has to settle the
        // offered operation, or prepare would have it to offer again and the loop would not end.
        while (true) {
            const Json offer = sync(R"({"type":"prepare","generation":"g","skipped":[]})");
            if (offer.is_null()) break;
            // The envelope travels as text inside the offer, so it needs a parse of its own to get
            // the card's identifier.
            const Json envelope = must(Json::parse(offer["envelope"].text()));
            // The receipt repeats the operation and the fingerprint from the offer, so that it
            // answers this very operation. Revision 2 follows the 1 that the card had in the
            // snapshot.
            const Json receipt{{"operationId", offer["operationId"]},
                               {"fingerprint", offer["fingerprint"]},
                               {"status", "applied"},
                               {"id", envelope["id"]},
                               {"kind", "card"},
                               {"revision", 2}};
            sync(Json{{"type", "ack"}, {"receipt", receipt}}.dump());
            ++answered;
        }
    });
    // The average below divides by the number of edits, so it means something only if each edit
    // was offered and acknowledged exactly once.
    if (answered != edits) return 1;
    std::printf("edit sent, ms\t%f\t0.5\tone of %d\n", sent * 1000 / edits, edits);

    // As the server sends them: ten changes, here with a new deck and its cards.
    std::vector<std::string> news;
    for (int page = 0; page < 100; ++page) {
        // A letter of its own keeps these decks apart from the ones in the snapshot.
        const std::string deck = id('N', page);
        Json::Array changes{
            record("deck", deck, deck, {{"lineId", deck}, {"title", "Колода"}, {"kind", "deck"}, {"createdAt", 1}})};
        // Nine cards join the deck, to make ten changes. Numbers start after the snapshot's cards
        // and move on by nine a page: page 0 has 10,000 to 10,008, page 1 starts at 10,009, so no
        // card comes twice.
        for (int number = cards + page * 9; changes.size() < 10; ++number) {
            const std::string card = id('C', number);
            changes.push_back(
                record("card", card, deck, {{"cardKey", card}, {"createdAt", 1}, {"bundle", bundle(number)}}));
        }
        news.push_back(Json{{"type", "apply"}, {"cursor", "c"}, {"changes", std::move(changes)}}.dump());
    }
    const double pulled = seconds([&] {
        for (const std::string& page : news) sync(page);
    });
    // The time is an average over 100 pages. They add 900 cards as they go, so the printed size is
    // that of the library before the first page.
    std::printf("page of news, ms\t%f\t15\tin a library of %d cards\n", pulled * 1000 / news.size(), cards);
}
