// The review queue in a library of 10,000 cards with 30,000 recall items, as the ratings of the years pile up: a deck's
// queue, which is what the review screen opens.
#include <cstdio>
#include <string>

#include "library/library.h"
#include "library/review.h"
#include "store/store.h"
#include "support.h"

namespace {

using bench::id, bench::must, bench::seconds;

// The three sizes multiply: 200 decks of 50 give cards 0 to 9,999, and three questions on each
// give items 0 to 29,999. add_ratings takes its remainder by the same product, so it names no item
// that add_material has not written.
constexpr int decks = 200;
constexpr int cards_per_deck = 50;
constexpr int recall_items_per_card = 3;

// Card and item numbers run on from deck to deck, so ids stay unique in the whole scope: deck 7
// gets cards 350 to 399 and items 1050 to 1199. Everything goes in under one transaction,
// committed at the end.
void add_material(sql::Connection& connection, std::int64_t scope) {
    auto transaction = must(sql::Transaction::begin_immediate(connection));
    int item = 0;
    for (int deck = 0; deck < decks; ++deck) {
        must(connection.run("INSERT INTO local_decks(scope,id,line_id,title,kind,created_at) "
                            "VALUES (?,?,?,'Колода','deck',1)",
                            scope, id('D', deck), id('D', deck)));
        Json opened = Json::array();
        for (int card = deck * cards_per_deck; card < (deck + 1) * cards_per_deck; ++card) {
            Json recall_items = Json::array();
            for (int i = 0; i < recall_items_per_card; ++i) {
                recall_items.push_back(Json{{"id", id('R', item++)},
                                            {"prompt", "Что утверждает теорема, разобранная на этой карточке?"},
                                            {"answer", "Ответ в одно предложение, как его пишут в карточках."}});
            }
            const Json bundle{{"id", id('C', card)},
                              {"deckId", id('D', deck)},
                              {"title", "Карточка"},
                              // A card's drawing and text weigh much more than its questions.
                              {"document", Json{{"nodes", std::string(3000, 'x')}}},
                              {"recallItems", std::move(recall_items)}};
            must(connection.run("INSERT INTO local_cards(scope,id,deck_id,card_key,title,created_at,bundle) "
                                "VALUES (?,?,?,?,'Карточка',1,?)",
                                scope, id('C', card), id('D', deck), id('C', card), bundle.dump()));
            opened.push_back(Json{{"cardId", id('C', card)}, {"openedAt", "2026-01-01T00:00:00Z"}});
        }
        // This insert names no columns, so its seven values must keep the order of the table's own
        // definition.
        must(connection.run("INSERT INTO local_learning_study_work VALUES (?,?,?,?,1,NULL,?)", scope, id('S', deck),
                            id('D', deck), id('D', deck), Json{{"items", std::move(opened)}}.dump()));
    }
    must(transaction.commit());
}

// Writes ratings `from` up to but not including `to`. The caller passes the last `to` as the next
// `from`; otherwise the operation ids would repeat. With equal bounds it commits an empty
// transaction.
void add_ratings(sql::Connection& connection, std::int64_t scope, int from, int to) {
    auto transaction = must(sql::Transaction::begin_immediate(connection));
    const Json state{{"version", 1},
                     {"state", "review"},
                     {"dueAt", "2026-01-01T00:00:00Z"},
                     {"stability", 3.2},
                     {"difficulty", 5.1},
                     {"elapsedDays", 1},
                     {"scheduledDays", 3},
                     {"reps", 1},
                     {"lapses", 0},
                     {"lastReviewedAt", "2026-01-01T00:00:00Z"}};
    for (int i = from; i < to; ++i) {
        // 7919 is a prime that does not divide 30,000, so any 30,000 ratings in a row reach each
        // item once, in scattered order: rating 1 goes to item 7919, rating 4 to 31,676 - 30,000 =
        // 1676. The product for rating 99,999 is 791,892,081, which still fits an int.
        const std::string item = id('R', (i * 7919) % (decks * cards_per_deck * recall_items_per_card));
        const std::string operation = "operation-" + std::to_string(i);
        const Json payload{{"rating", "good"},
                           {"deckId", id('D', 0)},
                           {"sourceDeckId", id('D', 0)},
                           {"recallRevision", std::string(64, 'a')},
                           {"sessionId", std::string(36, 's')},
                           {"actionUtc", i},
                           {"timelineFromUtc", i},
                           {"algorithmVersion", 1},
                           {"parametersVersion", 1},
                           {"deviceId", std::string(32, 'd')},
                           {"deviceSequence", i + 1}};
        const Json receipt{{"id", operation},
                           {"recallItemId", item},
                           {"rating", "good"},
                           {"reviewedAt", "2026-01-01T00:00:00Z"},
                           {"reviewState", state}};
        must(connection.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,"
                            "request_hash,payload,receipt) VALUES (?,?,'review_event',?,'import',1,'',?,?)",
                            scope, operation, item, payload.dump(), receipt.dump()));
    }
    must(transaction.commit());
}

// Answers the shortest of five runs, since other work on the machine can only lengthen a run.
// `items` receives the length of the last answer, counted outside the timed part.
double milliseconds(sql::Connection& connection, std::int64_t scope, const library::Context& context,
                    const library::review::Query& query, std::size_t& items) {
    // Higher than any run should take, so the first round replaces it.
    double best = 1e9;
    for (int round = 0; round < 5; ++round) {
        Json answer;
        const double time = seconds([&] {
            answer = must(library::review::run(connection, scope, context, {library::review::Queue{query, false}}));
        });
        best = std::min(best, time * 1000);
        items = answer["items"].items()->size();
    }
    return best;
}

}  // namespace

int main() {
    // Declared before the store, so it is destroyed after it.
    const test::TemporaryDirectory directory;
    auto store = must(store::Store::open(directory));
    sql::Connection& connection = store.connection();
    library::Context context;
    context.user_id = library::installation_user;
    context.workspace_id = must(store.installation_id());
    // The same scope goes into the rows written and into the query, so the queue runs over this
    // material.
    const std::int64_t scope = must(library::ensure_workspace(connection, context.user_id, context.workspace_id));
    add_material(connection, scope);

    library::review::Query deck;
    // Deck 7 has 150 of the 30,000 items, while the ratings are spread over all decks.
    deck.deck_id = id('D', 7);
    int ratings = 0;
    // The targets are totals, not steps: the calls add 0, 25,000, 25,000 and 50,000 ratings. The
    // first round thus measures the queue with no ratings at all.
    for (const int target : {0, 25'000, 50'000, 100'000}) {
        add_ratings(connection, scope, ratings, target);
        ratings = target;
        std::size_t items = 0;
        const double time = milliseconds(connection, scope, context, deck, items);
        // Name, value, the figure 100 and the remark are parted by tabs. The value is not compared
        // here, so a slow run does not change the exit status.
        std::printf("review-queue\t%.2f\t100\tms for %zu items after %d ratings\n", time, items, ratings);
    }
}
