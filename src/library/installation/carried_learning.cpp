#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/identifier.h"
#include "library/context.h"
#include "library/installation/built_in_steps.h"
#include "library/installation_history.h"
#include "library/queue.h"
#include "library/review.h"
#include "library/sync/records.h"
#include "library/sync/resolution_rows.h"
#include "store/fingerprint.h"

// What the installation profile recorded names the device's own routes and questions. The server learns of it through
// imports, each of which waits for the card, deck or route that it speaks of. A year of learning has a hundred thousand
// ratings: whatever is done for each of them has to be a look-up.
namespace library::installation_history {
namespace {

// The answer that the server would give.
constexpr std::string_view mapping_failure = R"({"code":"local_learning_mapping_missing","status":"rejected"})";

// `last_sync_problem` of learning that stays on this device, until the learner has heard of it.
constexpr std::string_view untold = "stays_on_device";

std::string text(const Json& value) { return std::string(value.text()); }

// Queues an import, and ends it at once when it has no counterpart on the server.
Result<std::int64_t> insert(sql::Transaction& transaction, std::int64_t scope, queue::Operation operation,
                            bool mapped) {
    operation.action = "import";
    if (!mapped) operation.after.clear();
    TRY_LET(const std::int64_t sequence, queue::add(transaction, scope, operation));
    if (!mapped) TRY(reject_unmapped(transaction, sequence));
    return sequence;
}

queue::Operation import_operation(std::string kind, std::string id, const Json& payload) {
    std::string written = payload.dump();
    std::string hash = store::fingerprint(written);
    return {.id = new_operation_id(),
            .entity_kind = std::move(kind),
            .entity_id = std::move(id),
            .action = {},
            .request_hash = std::move(hash),
            .payload = std::move(written),
            .receipt = {},
            .server_revision = {},
            .after = {}};
}

// By card: the import of its first opening.
using Openings = std::unordered_map<std::string, std::int64_t>;

// The save of the route that the server has to know before it hears of an opening there. None: it gets the route some
// other way (from a test's result), or never.
Result<std::optional<std::int64_t>> route_save(sql::Connection& connection, std::int64_t scope, const std::string& deck,
                                               const std::string& route) {
    TRY_LET(const auto save,
            connection.first_integer("SELECT max(o.sequence) FROM local_routes r JOIN local_outbox o "
                                     "ON o.scope=r.scope AND o.entity_kind='route' AND o.entity_id=r.id "
                                     "AND o.action!='delete' AND o.sync_retired=0 WHERE r.scope=? AND r.deck_id=? "
                                     "AND r.id=? HAVING max(o.action='create')=1",
                                     scope, deck, route));
    return save;
}

struct OwnCard {
    std::string deck;
    std::int64_t creation = 0;
};

// None: it is gone, or belongs to the built-in deck.
Result<std::optional<OwnCard>> own_card(sql::Connection& connection, std::int64_t scope, const std::string& id) {
    return connection.row<OwnCard>("SELECT c.deck_id,o.sequence FROM local_cards c "
                                   "JOIN local_decks d ON d.scope=c.scope AND d.id=c.deck_id "
                                   "JOIN local_outbox o ON o.scope=c.scope AND o.entity_kind='card' "
                                   "AND o.entity_id=c.id AND o.action='create' AND o.sync_retired=0 "
                                   "WHERE c.scope=? AND c.id=? AND d.installer_digest IS NULL "
                                   "ORDER BY o.sequence LIMIT 1",
                                   scope, id);
}

Result<Openings> enqueue_openings(sql::Transaction& transaction, std::int64_t from, std::int64_t to) {
    sql::Connection& connection = transaction.connection();
    TRY_LET(auto openings,
            connection.rows<Json>(
                "SELECT DISTINCT json_object('deckId',w.deck_id,'routeId',w.route_id,"
                "'routeItemId',json_extract(item.value,'$.routeItemId'),"
                "'cardId',json_extract(item.value,'$.cardId'),'at',json_extract(item.value,'$.openedAt')) "
                "FROM local_learning_study_work w,json_each(w.run,'$.items') item "
                "WHERE w.scope=? AND w.deck_id!=? AND json_extract(item.value,'$.openedAt') IS NOT NULL "
                "ORDER BY json_extract(item.value,'$.openedAt'),w.route_id,json_extract(item.value,'$.routeItemId')",
                from, installer_deck_id));
    Openings first;
    for (Json& opening : openings) {
        const std::string card = text(opening["cardId"]);
        TRY_LET(const auto saved, route_save(connection, from, text(opening["deckId"]), text(opening["routeId"])));
        std::optional<std::int64_t> known_from = saved;
        // The item of a card that a saved default route doesn't list is made by the server too.
        if (!saved || opening["routeItemId"] == opening["cardId"]) {
            TRY_LET(const auto own, own_card(connection, from, card));
            known_from = own ? std::optional(own->creation) : std::nullopt;
            // Wherever else the card was opened, it may be reviewed since. So it counts as opened on the default route
            // of its own deck: the server makes one, and tells its ids when it gets the card.
            if (own && !saved) {
                opening.set("deckId", own->deck);
                opening.set("routeId", own->deck);
                opening.set("routeItemId", card);
            }
            opening.set("_defaultRouteFrom", known_from);
        }
        const std::string item = text(opening["routeItemId"]);
        const bool mapped = known_from && valid_id(item) && valid_id(card);
        queue::Operation operation = import_operation("study_open", item, opening);
        if (known_from) operation.after = {*known_from};
        if (saved && saved != known_from) operation.after.push_back(*saved);
        const bool awaited = mapped && !first.contains(card);
        if (awaited) {
            // The ratings of the card's questions need its newest edit, and wait for this opening only.
            TRY_LET(const auto save, connection.first_integer("SELECT max(sequence) FROM local_outbox WHERE scope=? "
                                                              "AND entity_kind='card' AND entity_id=? "
                                                              "AND action!='delete' AND sync_retired=0",
                                                              from, card));
            if (save) operation.after.push_back(*save);
        }
        TRY_LET(const std::int64_t sequence, insert(transaction, to, std::move(operation), mapped));
        if (awaited) first.emplace(card, sequence);
    }
    return first;
}

struct Question {
    std::string card;
    std::string client_key;
    std::int64_t card_save = 0;
};
// By deck and recall item; null when several cards claim the item, or it has no key that the server could know it by.
using Questions = std::unordered_map<std::string, std::optional<Question>>;

std::string question_key(std::string_view deck, std::string_view item) {
    return std::string(deck) + '/' + std::string(item);
}

Result<Questions> read_questions(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(auto items,
            connection.rows<std::string, std::string, std::string, std::optional<std::string>, std::int64_t>(
                "SELECT DISTINCT c.deck_id,json_extract(item.value,'$.id'),c.id,"
                "json_extract(item.value,'$.clientKey'),c.card_save FROM ("
                "SELECT id,deck_id,bundle,(SELECT max(o.sequence) FROM local_outbox o "
                "WHERE o.scope=k.scope AND o.entity_kind='card' AND o.entity_id=k.id AND o.action!='delete' "
                "AND o.sync_retired=0) card_save FROM local_cards k WHERE k.scope=?) c,"
                "json_each(c.bundle,'$.recallItems') item "
                "WHERE c.card_save IS NOT NULL AND json_type(item.value,'$.id')='text'",
                scope));
    Questions questions;
    for (auto& [deck, item, card, client_key, card_save] : items) {
        std::optional<Question> question;
        if (client_key) question = Question{std::move(card), std::move(*client_key), card_save};
        const auto [entry, first] = questions.try_emplace(question_key(deck, item), std::move(question));
        if (!first) entry->second.reset();
    }
    return questions;
}

struct Index {
    std::string name;
    std::string definition;
};

// Indexes whose order has nothing to do with the queue's: each moved row would change two far places of them, while
// making them anew sorts once.
Result<std::vector<Index>> drop_scattered_indexes(sql::Connection& connection) {
    TRY_LET(auto indexes, connection.rows<Index>("SELECT name,sql FROM sqlite_schema WHERE type='index' AND name IN "
                                                 "('local_outbox_entity_order','local_review_outbox')"));
    for (const Index& index : indexes) TRY(connection.script("DROP INDEX " + index.name));
    return indexes;
}

// The ratings themselves move into the account's queue, behind the openings that they wait for: a hundred thousand new
// rows, and as many deleted ones, would take twice as long.
Result<void> enqueue_reviews(sql::Transaction& transaction, std::int64_t from, std::int64_t to,
                             const Openings& openings) {
    sql::Connection& connection = transaction.connection();
    TRY_LET(const Questions questions, read_questions(connection, from));
    TRY(connection.run("DELETE FROM local_outbox_dependencies AS d WHERE EXISTS(SELECT 1 FROM local_outbox o "
                       "WHERE o.sequence IN (d.sequence,d.depends_on) AND o.scope=? "
                       "AND o.entity_kind='review_event' AND o.action='import')",
                       from));
    TRY_LET(const auto newest, connection.first_integer("SELECT seq FROM sqlite_sequence WHERE name='local_outbox'"));
    std::int64_t sequence = newest.value_or(0);
    TRY_LET(const auto dropped, drop_scattered_indexes(connection));
    // Row by row: all of them at once would take hundreds of megabytes. Whatever was moved belongs to another scope.
    TRY_LET(auto row, connection.query("SELECT sequence,entity_id,payload FROM local_outbox "
                                       "WHERE scope=? AND entity_kind='review_event' AND action='import' "
                                       "ORDER BY sequence",
                                       from));
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) break;
        TRY_LET(const std::int64_t former, row.integer(0));
        TRY_LET(const std::string item, row.text(1));
        TRY_LET(const std::string_view written, row.view(2));
        TRY_LET(Json payload, Json::parse(written));
        const Json source = payload["sourceDeckId"];
        payload.set("_fromDeckId", payload["deckId"]);
        payload.set("deckId", source);
        const Question* asked = nullptr;
        const auto question = questions.find(question_key(source.text(), item));
        if (question != questions.end() && question->second) {
            asked = &*question->second;
            payload.set("_question", Json{{"cardId", asked->card}, {"clientKey", asked->client_key}});
        }
        TRY(connection.run("UPDATE local_outbox SET sequence=?,scope=?,payload=? WHERE sequence=?", ++sequence, to,
                           payload.dump(), former));
        const auto opened = asked ? openings.find(asked->card) : openings.end();
        if (opened == openings.end()) {
            TRY(reject_unmapped(transaction, sequence));
            continue;
        }
        TRY(connection.run("INSERT INTO local_outbox_dependencies(sequence,depends_on) VALUES (?,?)", sequence,
                           opened->second));
    }
    for (const Index& index : dropped) TRY(connection.script(index.definition));
    TRY(connection.run("UPDATE sqlite_sequence SET seq=? WHERE name='local_outbox'", sequence));
    return {};
}

// The plus keeps SQLite from reading the whole queue for its order instead of finding the work's own operations.
#define COMMANDS                                                                                                       \
    "(SELECT json_group_array(json_object('id',operation_id,'action',action,'payload',json(payload))) FROM ("          \
    "SELECT operation_id,action,payload FROM local_outbox o WHERE o.scope=w.scope "                                    \
    "AND o.entity_kind IN ('study_run','test_session') AND o.entity_id=w.id ORDER BY +o.sequence))"

Result<void> archive_tests(sql::Connection& connection, std::int64_t from, std::int64_t to) {
    TRY(connection.run("INSERT INTO local_installation_test_history(scope,id,deck_id,route_id,test,commands) "
                       "SELECT ?2,w.id,w.deck_id,w.route_id,w.test," COMMANDS
                       " FROM local_learning_test_work w WHERE w.scope=?1",
                       from, to));
    TRY(connection.run(
        "DELETE FROM local_outbox WHERE scope=?1 AND entity_kind='test_session' AND EXISTS("
        "SELECT 1 FROM local_installation_test_history h WHERE h.scope=?2 AND h.id=local_outbox.entity_id)",
        from, to));
    TRY(connection.run("DELETE FROM local_learning_test_work WHERE scope=?", from));
    return {};
}

Result<void> archive_runs(sql::Connection& connection, std::int64_t from, std::int64_t to) {
    TRY(connection.run("INSERT INTO local_installation_study_history(scope,id,deck_id,route_id,run,commands) "
                       "SELECT ?2,w.id,w.deck_id,w.route_id,w.run," COMMANDS
                       " FROM local_learning_study_work w WHERE w.scope=?1 AND w.deck_id!=?3",
                       from, to, installer_deck_id));
    TRY(connection.run("DELETE FROM local_outbox WHERE scope=?1 AND entity_kind='study_run' AND EXISTS("
                       "SELECT 1 FROM local_installation_study_history w "
                       "WHERE w.scope=?2 AND w.id=local_outbox.entity_id)",
                       from, to));
    TRY(connection.run("DELETE FROM local_learning_study_work WHERE scope=? AND deck_id!=?", from, installer_deck_id));
    return {};
}

#undef COMMANDS

// The latest edits of the deck, the route and every card that a run or test is about.
template <typename... Values>
Result<std::vector<std::int64_t>> material_edits(sql::Connection& connection, std::string_view cards,
                                                 const Values&... values) {
    return connection.rows<std::int64_t>(
        "WITH entities(kind,id) AS (SELECT 'deck',?3 UNION ALL SELECT 'route',?4 UNION " + std::string(cards) +
            ") SELECT (SELECT max(o.sequence) FROM local_outbox o WHERE o.scope=?1 "
            "AND o.entity_kind=e.kind AND o.entity_id=e.id AND o.sync_retired=0 "
            "AND o.action!='delete') latest FROM entities e WHERE latest IS NOT NULL",
        values...);
}

// Queueing is tried before each operation that is sent. One look at the history is enough until something new can be
// known of it, so this is remembered for as long as the connection lives.
Result<void> ensure_looked_at(sql::Connection& connection) {
    TRY(connection.run("CREATE TEMP TABLE IF NOT EXISTS carried_learning_seen(scope INTEGER,kind TEXT,"
                       "PRIMARY KEY(scope,kind)) WITHOUT ROWID"));
    return {};
}

Result<bool> first_look(sql::Connection& connection, std::int64_t scope, std::string_view kind) {
    TRY(ensure_looked_at(connection));
    TRY_LET(const auto added, connection.run("INSERT OR IGNORE INTO carried_learning_seen VALUES (?,?)", scope, kind));
    return added > 0;
}

#define QUEUED                                                                                                         \
    "EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=h.scope AND o.entity_kind IN ('study_run','test_session')"      \
    " AND o.action='import' AND o.entity_id=h.id)"

// Over a row `h` of a history table: the route is there, and the server's name for it is known. A selection's default
// route has none before the first exchange.
#define ON_KNOWN_ROUTE                                                                                                 \
    "EXISTS(SELECT 1 FROM local_decks d WHERE d.scope=h.scope AND d.id=h.deck_id AND ("                                \
    "(h.route_id=h.deck_id AND d.kind!='selection') OR EXISTS(SELECT 1 FROM local_routes r WHERE r.scope=h.scope"      \
    " AND CASE WHEN h.route_id!=h.deck_id THEN r.id=h.route_id"                                                        \
    " ELSE r.deck_id=h.deck_id AND json_extract(r.structure,'$.isDefault')=1 END)))"

// By route: the imports of the tests whose results it was made from.
using Makers = std::unordered_multimap<std::string, std::int64_t>;

Result<Makers> read_makers(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(const auto queued, connection.rows<std::string, std::int64_t>(
                                   "SELECT json_extract(h.test,'$.resultRouteId') route,o.sequence "
                                   "FROM local_installation_test_history h JOIN local_outbox o "
                                   "ON o.scope=h.scope AND o.entity_kind='test_session' AND o.action='import' "
                                   "AND o.entity_id=h.id WHERE h.scope=? AND route IS NOT NULL",
                                   scope));
    Makers makers;
    for (const auto& [route, sequence] : queued) makers.emplace(route, sequence);
    return makers;
}

void wait_for_makers(queue::Operation& operation, const Makers& makers, const Json& route) {
    const auto [begin, end] = makers.equal_range(text(route));
    std::transform(begin, end, std::back_inserter(operation.after), [](const auto& maker) { return maker.second; });
}

// The server gets the route with the test, so whatever was edited of it has to go afterwards.
Result<void> send_edits_after(sql::Transaction& transaction, std::int64_t scope, const std::string& route,
                              std::int64_t test) {
    TRY_LET(const auto work, sync::unsettled_work(transaction.connection(), scope, "route", route));
    if (work.empty()) return {};
    TRY(sync::supersede(transaction, scope, work,
                        {.kind = "route", .id = route, .payloads = {sync::payload_for_all(work)}, .after = {test}}));
    return {};
}

}  // namespace

Result<void> enqueue(sql::Transaction& transaction, std::int64_t from, std::int64_t to) {
    sql::Connection& connection = transaction.connection();
    TRY_LET(const Openings openings, enqueue_openings(transaction, from, to));
    TRY(enqueue_reviews(transaction, from, to, openings));
    TRY(review::transfer_installation_sessions(connection, from, to));
    TRY(archive_tests(connection, from, to));
    TRY(archive_runs(connection, from, to));
    TRY(leave_built_in_steps(connection, from, to));
    TRY(connection.run("DELETE FROM local_review_sessions WHERE scope=?", from));
    TRY(ensure_looked_at(connection));
    TRY(connection.run("DELETE FROM carried_learning_seen WHERE scope=?", to));
    return {};
}

Result<std::int64_t> settle_refused(sql::Transaction& transaction, std::int64_t scope) {
    // What a restored server no longer knows isn't refused: it goes again once a whole snapshot was looked through.
    TRY(transaction->run("UPDATE local_outbox SET sync_retired=1,"
                         "last_sync_problem=CASE json_extract(sync_receipt,'$.code') WHEN 'already_exists' THEN NULL "
                         "ELSE ?2 END WHERE scope=?1 AND action='import' "
                         "AND json_extract(sync_receipt,'$.status') IN ('conflict','rejected') "
                         "AND json_extract(sync_receipt,'$.code') IS NOT 'operation_window_expired' AND " UNSETTLED(""),
                         scope, untold));
    // An opening is no result of its own.
    TRY_LET(const auto count,
            transaction->first_integer("SELECT count(*) FROM local_outbox WHERE scope=? AND sync_retired=1 "
                                       "AND last_sync_problem=? AND entity_kind!='study_open'",
                                       scope, untold));
    TRY(transaction->run("UPDATE local_outbox SET last_sync_problem=NULL WHERE scope=? AND sync_retired=1 "
                         "AND last_sync_problem=?",
                         scope, untold));
    return count.value_or(0);
}

Result<void> reject_unmapped(sql::Transaction& transaction, std::int64_t sequence) {
    TRY(transaction->run("UPDATE local_outbox SET sync_receipt=?,sync_retired=1,last_sync_problem=? WHERE sequence=?",
                         mapping_failure, untold, sequence));
    return {};
}

Result<bool> enqueue_again(sql::Transaction& transaction, std::int64_t scope) {
    TRY(ensure_looked_at(transaction.connection()));
    TRY_LET(const auto seen,
            transaction->rows<Json>("SELECT json_quote(kind) FROM carried_learning_seen WHERE scope=?", scope));
    TRY(transaction->run("DELETE FROM carried_learning_seen WHERE scope=?", scope));
    const auto newest = "SELECT max(sequence) FROM local_outbox";
    TRY_LET(const auto before, transaction->first_integer(newest));
    for (const Json& kind : seen) {
        TRY(kind.text() == "study_run" ? enqueue_runs(transaction, scope) : enqueue_tests(transaction, scope));
    }
    TRY_LET(const auto after, transaction->first_integer(newest));
    return after != before;
}

Result<void> enqueue_runs(sql::Transaction& transaction, std::int64_t scope) {
    sql::Connection& connection = transaction.connection();
    TRY_LET(const bool first, first_look(connection, scope, "study_run"));
    if (!first) return {};
    // An unfinished run that gave way to another is never sent.
    TRY_LET(const auto runs,
            connection.rows<Json>("SELECT json_object('id',h.id,'deckId',h.deck_id,'routeId',h.route_id) "
                                  "FROM local_installation_study_history h WHERE h.scope=?1 "
                                  "AND NOT " QUEUED " AND " ON_KNOWN_ROUTE
                                  " AND (json_extract(h.run,'$.completedAt') IS NOT NULL OR NOT EXISTS("
                                  "SELECT 1 FROM local_installation_study_history later,json_each(later.commands) "
                                  "command WHERE later.scope=h.scope AND later.route_id=h.route_id "
                                  "AND json_extract(command.value,'$.payload.expectedActiveId')=h.id)) "
                                  "ORDER BY json_extract(h.run,'$.completedAt') IS NULL,"
                                  "json_extract(h.run,'$.startedAt'),h.id",
                                  scope));
    TRY_LET(const Makers makers, read_makers(connection, scope));
    for (const Json& run : runs) {
        queue::Operation operation = import_operation("study_run", text(run["id"]),
                                                      Json{{"deckId", run["deckId"]}, {"routeId", run["routeId"]}});
        TRY_LET(operation.after,
                material_edits(connection,
                               "SELECT 'card',json_extract(item.value,'$.cardId') "
                               "FROM local_installation_study_history h,json_each(h.run,'$.items') item "
                               "WHERE h.scope=?1 AND h.id=?2",
                               scope, run["id"].text(), run["deckId"].text(), run["routeId"].text()));
        wait_for_makers(operation, makers, run["routeId"]);
        TRY(insert(transaction, scope, std::move(operation), true));
    }
    return {};
}

Result<void> enqueue_tests(sql::Transaction& transaction, std::int64_t scope) {
    sql::Connection& connection = transaction.connection();
    TRY_LET(const bool first, first_look(connection, scope, "test_session"));
    if (!first) return {};
    TRY_LET(const auto tests,
            connection.rows<Json>(
                "SELECT json_object('id',h.id,'deckId',h.deck_id,'routeId',h.route_id,"
                "'resultRouteId',json_extract(h.test,'$.resultRouteId')) FROM local_installation_test_history h "
                "WHERE h.scope=?1 AND NOT " QUEUED " AND " ON_KNOWN_ROUTE
                " ORDER BY json_extract(h.test,'$.startedAt'),h.id",
                scope));

    // A test of a route that another test put together waits for that one.
    TRY_LET(Makers makers, read_makers(connection, scope));
    for (const Json& test : tests) {
        queue::Operation operation = import_operation("test_session", text(test["id"]),
                                                      Json{{"deckId", test["deckId"]}, {"routeId", test["routeId"]}});
        TRY_LET(operation.after,
                material_edits(connection,
                               "SELECT 'card',json_extract(attempt.value,'$.definition.card.id') "
                               "FROM local_installation_test_history h,json_each(h.test,'$.attempts') attempt "
                               "WHERE h.scope=?1 AND h.id=?2",
                               scope, test["id"].text(), test["deckId"].text(), test["routeId"].text()));
        wait_for_makers(operation, makers, test["routeId"]);
        TRY_LET(const std::int64_t sequence, insert(transaction, scope, std::move(operation), true));
        if (!test["resultRouteId"].is_string()) continue;
        makers.emplace(text(test["resultRouteId"]), sequence);
        TRY(send_edits_after(transaction, scope, text(test["resultRouteId"]), sequence));
    }
    return {};
}

#undef QUEUED
#undef ON_KNOWN_ROUTE

}  // namespace library::installation_history
