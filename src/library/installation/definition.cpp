/*
 * Builds the study, route test and diagnostic definitions of a local route, each with a checksum
 * over its own content. definition() finds the route's structure, stored or projected from the
 * deck, and hands it to a Builder. The Builder walks the sections and then the unsectioned items,
 * gathering items, quizzes and questions in its members, and assembles the three results at the
 * end from what was gathered.
 */
#include "library/installation/definition.h"

#include "base/json_list.h"
#include "library/installation.h"
#include "store/fingerprint.h"

namespace library::installation {
namespace {

constexpr std::string_view no_section = "Без секции";

std::string checksum(const Json& value) { return store::fingerprint(value.dump()); }

// The sum is taken before the field is added, so it doesn't cover itself. To check a value, remove
// "checksum" and hash the rest.
Json with_checksum(Json value) {
    std::string sum = checksum(value);
    value.set("checksum", std::move(sum));
    return value;
}

Json quiz_definition(const Json& quiz, const std::string& card_id, const Json& bundle) {
    Json answers = Json::array();
    for (const Json& answer : elements(quiz["items"])) {
        answers.push_back(Json{{"id", answer["id"]},
                               {"text", answer["text"]},
                               {"explanation", answer["explanation"]},
                               {"is_correct", answer["isCorrect"] == Json(true)}});
    }
    return Json{{"quiz_id", quiz["id"]},         {"prompt", quiz["prompt"]},   {"card_id", card_id},
                {"card_title", bundle["title"]}, {"context", quiz["context"]}, {"items", std::move(answers)}};
}

// Collects the three definitions while it walks through the route's items.
class Builder {
public:
    Builder(sql::Connection& connection, std::int64_t scope, std::string route, std::string deck, const Json& structure)
        : connection_(connection), scope_(scope), route_(std::move(route)), deck_(std::move(deck)),
          structure_(structure) {}

    Result<Definition> build() {
        for (const Json& section : elements(structure_["sections"])) {
            // The walk has side effects besides the returned card ids: it appends to the items,
            // quizzes and questions of the whole route. The order of the sections therefore sets
            // the order of all three definitions.
            TRY_LET(Json card_ids, walk(section["items"], section));
            test_sections_.push_back(
                Json{{"id", section["id"]}, {"title", section["title"]}, {"card_ids", std::move(card_ids)}});
            route_sections_.push_back(Json{{"id", section["id"]},
                                           {"title", section["title"]},
                                           {"description", section["description"]},
                                           {"archiveKey", section["archiveKey"]},
                                           {"studyRouteId", route_},
                                           {"sortOrder", elements(route_sections_).size()}});
        }
        // Unsectioned items come last and carry no section id. Their test section is added only if
        // a card was found, whereas a named section stays even when it is empty.
        TRY_LET(Json card_ids, walk(structure_["unsectionedItems"], Json()));
        if (!elements(card_ids).empty()) {
            test_sections_.push_back(
                Json{{"id", "without-section"}, {"title", no_section}, {"card_ids", std::move(card_ids)}});
        }

        Json route{{"id", route_},
                   {"deckId", deck_},
                   {"title", structure_["title"]},
                   {"description", structure_["description"]},
                   {"archiveKey", structure_["archiveKey"]},
                   {"isDefault", structure_["isDefault"] == Json(true)},
                   {"estimatedMinutes", nullptr},
                   {"sortOrder", 0},
                   {"quizPolicy", structure_["quizPolicy"]},
                   {"sections", std::move(route_sections_)},
                   {"items", std::move(items_)}};
        const bool optional = structure_["quizPolicy"].text() == "optional";
        // Both tests copy the same sections and questions, which is why these are not moved like
        // the study lists. Only the route test can be skippable, and only under the "optional"
        // policy.
        return Definition{
            deck_, Json{{"study", with_checksum(Json{{"route", std::move(route)}, {"quizzes", std::move(quizzes_)}})},
                        {"test", test("route_test", optional)},
                        {"diagnostic", test("diagnostic", false)}}};
    }

private:
    // Adds the items whose card exists; answers their card ids.
    Result<Json> walk(const Json& items, const Json& section) {
        Json card_ids = Json::array();
        for (const Json& item : elements(items)) {
            const std::string card_id(item["cardId"].text());
            TRY_LET(const auto card,
                    connection_.row<Json, bool>("SELECT c.bundle,d.installer_digest IS NOT NULL "
                                                "FROM local_cards c JOIN local_decks d ON d.scope=c.scope "
                                                "AND d.id=c.deck_id WHERE c.scope=? AND c.id=?",
                                                scope_, card_id));
            // An item whose card is gone leaves no trace, not even a gap in the order: of three
            // items with the middle card missing, the others get sortOrder 0 and 1. The count runs
            // on across sections.
            if (!card) continue;
            const auto& [bundle, installer] = *card;

            card_ids.push_back(card_id);
            items_.push_back(
                Json{{"id", item["id"]},
                     {"studyRouteId", route_},
                     {"studyRouteSectionId", section["id"]},
                     {"cardId", card_id},
                     {"sortOrder", elements(items_).size()},
                     {"titleOverride", item["titleOverride"]},
                     {"card", Json{{"id", card_id}, {"deckId", bundle["deckId"]}, {"title", bundle["title"]}}}});
            // Keyed by item rather than card, so a card placed in a route twice has an entry for
            // each place. An item without quizzes gets an empty list.
            quizzes_.set(item["id"].text(), quizzes(bundle, card_id, section, installer));
        }
        return card_ids;
    }

    // The card's active questions for studying. The same questions go into the tests, unless the program itself
    // brought the card: nobody is tested on the introduction.
    Json quizzes(const Json& bundle, const std::string& card_id, const Json& section, bool installer) {
        Json entries = Json::array();
        const bool disabled = structure_["quizPolicy"].text() == "disabled";
        for (const Json& quiz : elements(bundle["quizzes"])) {
            // Only an explicit false switches a quiz off; one without the flag is active.
            if (quiz["isActive"] == Json(false)) continue;
            Json snapshot = quiz_definition(quiz, card_id, bundle);
            // The "disabled" policy affects studying only. Example: two active quizzes then give
            // an empty study list, yet still two test questions, unless the card came with the
            // installer.
            if (!disabled) entries.push_back(Json{{"snapshot", snapshot}, {"checksum", checksum(snapshot)}});
            if (installer) continue;
            const Json& title = section["title"];
            // Added after the study copy was taken, so studying and testing have different
            // checksums for the same quiz. The test's sum covers the section too and changes when
            // the section is renamed.
            snapshot.set("route_section",
                         Json{{"id", section["id"]}, {"title", title.is_string() ? title : Json(no_section)}});
            std::string sum = checksum(snapshot);
            questions_.push_back(Json{{"snapshot", std::move(snapshot)}, {"definitionChecksum", std::move(sum)}});
        }
        return entries;
    }

    Json test(const char* kind, bool can_skip) const {
        return with_checksum(Json{{"routeId", route_},
                                  {"routeTitle", structure_["title"]},
                                  {"kind", kind},
                                  {"canSkip", can_skip},
                                  {"sections", test_sections_},
                                  {"questions", questions_}});
    }

    sql::Connection& connection_;
    std::int64_t scope_;
    std::string route_;
    std::string deck_;
    const Json& structure_;
    Json route_sections_ = Json::array();
    Json test_sections_ = Json::array();
    Json items_ = Json::array();
    Json questions_ = Json::array();
    Json quizzes_ = Json::object();
};

}  // namespace

Result<std::optional<Definition>> definition(sql::Connection& connection, std::int64_t scope,
                                             const std::string& route) {
    TRY_LET(const bool installation, owns_scope(connection, scope));
    // None stands for a scope that isn't an installation's, or for an id that is neither a stored
    // route nor a deck with a projected one.
    if (!installation) return std::nullopt;

    TRY_LET(const auto stored, connection.row<std::string, Json>(
                                   "SELECT deck_id, structure FROM local_routes WHERE scope=? AND id=?", scope, route));
    if (stored) {
        const auto& [deck, structure] = *stored;
        TRY_LET(const Json completed, completed_route(connection, scope, deck, structure));
        return Builder(connection, scope, route, deck, completed).build();
    }
    // A deck without a default route of its own has one all the same, under the deck's id.
    TRY_LET(const auto projected,
            connection.first_integer("SELECT EXISTS(SELECT 1 FROM local_decks d WHERE d.scope=? AND d.id=? "
                                     "AND NOT EXISTS(SELECT 1 FROM local_routes r "
                                     "WHERE r.scope=d.scope AND r.deck_id=d.id "
                                     "AND json_extract(r.structure,'$.isDefault')=1))",
                                     scope, route));
    if (projected != 1) return std::nullopt;
    TRY_LET(const Json projection, default_route(connection, scope, route));
    // The projected route shares the deck's id, so the same value is passed for both.
    return Builder(connection, scope, route, route, projection["structure"]).build();
}

}  // namespace library::installation
