// Signing in on a device that was used for a year without an account: 10,000 cards, each edited since, 10,000 opened in
// study runs, 100,000 ratings, tests and drafts, all moved into the account. Then what every sent operation repeats.
#include <algorithm>
#include <cstdio>
#include <string>

#include "base/identifier.h"
#include "library/installation.h"
#include "library/installation_history.h"
#include "library/workspace.h"
#include "store/store.h"
#include "support.h"

namespace {

using bench::id, bench::must, bench::seconds;

// These give 10,000 cards, 30,000 recall items and 1,000 study runs, with one test after each run.
constexpr int decks = 200;
constexpr int cards_per_deck = 50;
constexpr int recall_items_per_card = 3;
constexpr int runs_per_deck = 5;
constexpr int ratings = 100'000;

// Writes a year of use straight into the tables of one scope, without going through the library's
// own edits. It opens no transaction itself: the caller holds one around all the calls, or each
// row would be committed alone. A change to these tables has to be followed here by hand.
struct Device {
    sql::Connection& connection;
    std::int64_t scope;

    // Adds an operation to the outbox under a new identifier. Each is written with local revision
    // 1 and an empty request hash, whatever came before it for the same entity.
    void queue(const char* kind, const std::string& entity, const char* action, const Json& payload) {
        must(connection.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,"
                            "request_hash,payload,receipt) VALUES (?,?,?,?,?,1,'',?,'{}')",
                            scope, library::new_operation_id(), kind, entity, action, payload.dump()));
    }

    // The item numbers follow from the card: card 2 has items 6, 7 and 8. The long text in the
    // document gives the row a realistic weight of some 3,000 bytes.
    Json bundle(int card, int deck) {
        Json recall_items = Json::array();
        for (int i = 0; i < recall_items_per_card; ++i) {
            const std::string item = id('R', card * recall_items_per_card + i);
            recall_items.push_back(Json{{"id", item},
                                        {"clientKey", item},
                                        {"prompt", "Что утверждает теорема, разобранная на этой карточке?"},
                                        {"answer", "Ответ в одно предложение, как его пишут в карточках."}});
        }
        return {{"id", id('C', card)},
                {"deckId", id('D', deck)},
                {"title", "Карточка"},
                {"document", Json{{"nodes", std::string(3000, 'x')}}},
                {"recallItems", std::move(recall_items)}};
    }

    // Makes one deck with its fifty cards: deck 3 has cards 150 to 199. It queues 101 operations,
    // one for the deck and two for each card.
    void add_deck(int deck) {
        must(connection.run("INSERT INTO local_decks(scope,id,line_id,title,kind,created_at) "
                            "VALUES (?,?,?,'Колода','deck',1)",
                            scope, id('D', deck), id('D', deck)));
        queue("deck", id('D', deck), "create", Json{{"title", "Колода"}});
        for (int card = deck * cards_per_deck; card < (deck + 1) * cards_per_deck; ++card) {
            // Built once, so that the stored card and both queued operations carry the same
            // bundle.
            const Json made = bundle(card, deck);
            must(connection.run("INSERT INTO local_cards(scope,id,deck_id,card_key,title,created_at,bundle) "
                                "VALUES (?,?,?,?,'Карточка',1,?)",
                                scope, id('C', card), id('D', deck), id('C', card), made.dump()));
            // There is no column list, so the values must match the table's columns in number and
            // order. Adding a column to the table makes this statement fail.
            must(connection.run("INSERT INTO local_assets VALUES (?,?,?,'image/png',1000)", scope, id('A', card),
                                std::to_string(card)));
            must(connection.run("INSERT INTO local_card_assets VALUES (?,?,'image',?)", scope, id('C', card),
                                id('A', card)));
            // The create and the update that follows it name the asset inserted above, so the
            // payload agrees with the link in local_card_assets.
            const Json payload{{"bundle", made}, {"assetRefs", Json::array({Json{{"assetId", id('A', card)}}})}};
            queue("card", id('C', card), "create", payload);
            queue("card", id('C', card), "update", payload);
        }
    }

    // Each run of a deck gives way to the next; a test follows it.
    void learn(int deck) {
        // Runs are numbered through all decks: deck 3 has runs 15 to 19.
        for (int number = 0; number < runs_per_deck; ++number) {
            const std::string run = id('S', deck * runs_per_deck + number);
            Json items = Json::array();
            Json attempts = Json::array();
            for (int card = deck * cards_per_deck; card < (deck + 1) * cards_per_deck; ++card) {
                // Deals the fifty cards out among the five runs, ten to each: run 0 takes every
                // fifth card from the first, run 1 from the second. After the last run each card
                // has been opened once, 10,000 in all.
                if (card % runs_per_deck != number) continue;
                items.push_back(Json{{"cardId", id('C', card)},
                                     {"routeItemId", id('C', card)},
                                     {"openedAt", "2026-01-01T00:00:00Z"},
                                     {"notes", std::string(500, 'x')}});
                attempts.push_back(Json{{"definition", Json{{"card", Json{{"id", id('C', card)}}}}}});
                queue("study_run", run, "next", Json{{"deckId", id('D', deck)}});
            }
            // Names the run that this one replaces: run 16 expects 15 to be active. The first run
            // of a deck has none before it and gets null.
            const Json before = number > 0 ? Json(id('S', deck * runs_per_deck + number - 1)) : Json();
            queue("study_run", run, "create", Json{{"expectedActiveId", before}});
            must(connection.run("INSERT INTO local_learning_study_work VALUES (?,?,?,?,1,NULL,?)", scope, run,
                                id('D', deck), id('D', deck), Json{{"items", std::move(items)}}.dump()));
            // The test shares its number with the run, under another letter, and its attempts
            // cover the same ten cards.
            const std::string test = id('T', deck * runs_per_deck + number);
            queue("test_session", test, "create", Json::object());
            must(connection.run("INSERT INTO local_learning_test_work VALUES (?,?,?,?,'route_test',1,NULL,?)", scope,
                                test, id('D', deck), id('D', deck), Json{{"attempts", std::move(attempts)}}.dump()));
        }
    }

    // Spreads the ratings over the 30,000 recall items. Rating 1 goes to item 7,919, which belongs
    // to card 2,639 in deck 52. 7919 shares no factor with 30,000, so 100,000 ratings give each
    // item three or four. The product is an int and would overflow for a number above 271,181.
    void rate(int number) {
        const int item = number * 7919 % (decks * cards_per_deck * recall_items_per_card);
        const std::string deck = id('D', item / recall_items_per_card / cards_per_deck);
        queue("review_event", id('R', item), "import",
              Json{{"rating", "good"},
                   {"deckId", deck},
                   {"sourceDeckId", deck},
                   {"recallRevision", std::string(64, 'a')},
                   {"sessionId", std::string(36, 's')},
                   {"actionUtc", number},
                   {"deviceId", std::string(32, 'd')},
                   {"deviceSequence", number}});
    }
};

}  // namespace

int main() {
    const test::TemporaryDirectory directory;
    auto store = must(store::Store::open(directory));
    sql::Connection& connection = store.connection();
    const std::string installation = must(store.installation_id());
    {
        // All the rows are committed and the transaction is gone at the closing brace, before the
        // measured one begins on the same connection.
        auto transaction = must(sql::Transaction::begin_immediate(connection));
        Device device{connection, must(library::ensure_workspace(connection, "@installation", installation))};
        // Together this queues 132,200 operations: 20,200 for decks and cards, 12,000 for runs and
        // tests, 100,000 ratings.
        for (int deck = 0; deck < decks; ++deck) device.add_deck(deck);
        for (int deck = 0; deck < decks; ++deck) device.learn(deck);
        for (int number = 0; number < ratings; ++number) device.rate(number);
        must(transaction.commit());
    }
    // The commit is inside the clock, because the hand-over is not done until it is on disk.
    const double moved = seconds([&] {
        auto transaction = must(sql::Transaction::begin_immediate(connection));
        must(library::installation::bind_materials(transaction, installation, "user", "workspace"));
        must(transaction.commit());
    });
    // Counts outbox rows that now belong to the account; rows still under the installation are
    // left out by the join. The condition becomes part of the SQL text, so it has to be a literal,
    // as in both calls here.
    const auto count = [&](const char* condition) {
        return must(connection.first_integer(std::string("SELECT count(*) FROM local_outbox o JOIN local_workspaces w "
                                                         "ON w.id=o.scope WHERE w.user_id='user' AND ") +
                                             condition))
            .value_or(0);
    };
    std::printf("hand-over\t%.2f\t8\ts, %lld of %d ratings to be sent\n", moved,
                static_cast<long long>(count("entity_kind='review_event' AND sync_receipt IS NULL")), ratings);

    // The hand-over has just given this user a workspace, which is why the result is dereferenced
    // below without a check.
    const auto scope = must(connection.first_integer("SELECT id FROM local_workspaces WHERE user_id='user'"));
    // Used for the first call and for the repeated ones, so both figures include beginning and
    // committing a transaction.
    const auto enqueue = [&] {
        auto transaction = must(sql::Transaction::begin_immediate(connection));
        must(library::installation_history::enqueue_runs(transaction, *scope));
        must(library::installation_history::enqueue_tests(transaction, *scope));
        must(transaction.commit());
    };
    // The first call stands apart, since it meets runs and tests that have just been moved. The
    // calls after it show what remains to be paid when that has already been done.
    const double queued = seconds(enqueue);
    std::printf("hand-over, runs queued\t%.2f\t3\ts, %lld runs and tests\n", queued,
                static_cast<long long>(count("entity_kind IN ('study_run','test_session')")));
    // Takes the fastest of five repeats and prints it in milliseconds, where the two figures above
    // are in seconds.
    double repeated = 1e9;
    for (int round = 0; round < 5; ++round) repeated = std::min(repeated, seconds(enqueue));
    std::printf("hand-over, each send\t%.2f\t5\tms\n", repeated * 1000);
}
