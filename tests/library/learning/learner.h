#pragma once

#include <string>

#include "base/identifier.h"
#include "library/learning.h"
#include "library/review.h"
#include "support/profile.h"

namespace test {

inline const std::string deck = "01ARZ3NDEKTSV4RRFFQ69G5FAA";
inline const std::string route = "01ARZ3NDEKTSV4RRFFQ69G5FAB";

// The one recall item of a card from add_card().
inline std::string recall_item(std::string card) {
    card[card.size() - 2] = 'R';
    return card;
}

// An installation profile with material to learn, and the interface's part of each exchange.
struct Learner : Profile {
    library::Context who = context();
    std::int64_t where = scope;

    library::Library library = must(library::Library::open(connection(), directory));

    // A request of the interface, written as JSON, and what it is answered: the error's code when it is refused.
    Json ask(const char* family, Json request) {
        who.current_time = now;
        auto command = must(library::Command::decode(Json{{"type", family}, {"request", std::move(request)}}));
        auto answer = library.run(connection(), who, std::move(command));
        if (!answer) return answer.error().presentation().code;
        return must(Json::parse(answer->dump()));  // as the interface reads it: some lists are only text until then
    }
    Json learning(Json request) { return ask("learning", std::move(request)); }
    Json review(Json request) { return ask("review", std::move(request)); }

    void add_deck(const std::string& deck_id, const char* kind = "deck") {
        run("INSERT INTO local_decks(scope,id,line_id,title,kind,created_at) VALUES (?,?,?,'Колода',?,1)", where,
            deck_id, deck_id, kind);
    }
    // With one question and one recall item.
    void add_card(const std::string& card, const std::string& deck_id = deck) {
        const Json bundle{
            {"id", card},
            {"deckId", deck_id},
            {"title", "Карточка"},
            {"quizzes", Json::array({Json{{"id", card}, {"prompt", "2+2?"}, {"items", Json::array()}}})},
            {"recallItems", Json::array({Json{{"id", recall_item(card)}, {"prompt", "Вопрос"}, {"answer", "Ответ"}}})}};
        run("INSERT INTO local_cards(scope,id,deck_id,card_key,title,created_at,bundle) VALUES (?,?,?,?,'Карточка',1,?)",
            where, card, deck_id, card, bundle.dump());
    }
    void add_route(const Json& structure) {
        run("INSERT INTO local_routes VALUES (?,?,?,1,?)", where, route, deck, structure.dump());
    }
    std::int64_t revision() { return integer("SELECT revision FROM local_workspaces WHERE id=?", where); }

    // The interface's study engine in miniature: one item for each item of the route's definition.
    Json new_run(const std::string& run_id, const Json& definition) {
        Json items = Json::array();
        for (const Json& item : *definition["route"]["items"].items()) {
            items.push_back(Json{
                {"id", item["id"]}, {"routeItemId", item["id"]}, {"cardId", item["cardId"]}, {"openedAt", nullptr}});
        }
        return Json{{"id", run_id},
                    {"route", definition["route"]},
                    {"items", std::move(items)},
                    {"lastOpenedAt", "2026-01-01T00:00:00Z"},
                    {"completedAt", nullptr}};
    }
    // Opens every card of a route, which makes its recall items due for review.
    void study(const std::string& route_id, const std::string& run_id) {
        const Json start = learning(Json{{"type", "study_state"}, {"route", route_id}});
        Json run = new_run(run_id, start["definition"]);
        for (Json& item : *const_cast<Json::Array*>(run["items"].items())) item.set("openedAt", "2026-01-01T00:00:00Z");
        const Json& active = start["state"].is_null() ? start["progress"]["activeRunId"] : start["state"]["id"];
        const Json change{{"id", run_id},
                          {"action", "create"},
                          {"payload", Json{{"deckId", start["deckId"]},
                                           {"routeId", route_id},
                                           {"checksum", start["definition"]["checksum"]},
                                           {"expectedActiveId", active}}},
                          {"state", run},
                          {"workRevision", start["workRevision"]}};
        const Json answer =
            learning(Json{{"type", "commit_study"}, {"operation", library::new_operation_id()}, {"change", change}});
        if (!answer["revision"].is_integer()) throw std::runtime_error("not studied: " + answer.dump());
    }
};

}  // namespace test
