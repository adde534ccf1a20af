/*
 * Applies edits to study routes and takes a given card out of them. An edit passes through a fixed
 * order: read the stored row, get the next revision, check the deck and the default flag, check
 * the whole structure, and only then write. StructureCheck also fills the caller's list of related
 * entities while it walks the steps, so after an error that list may be partly filled. Both entry
 * points run in the caller's transaction and leave the commit to it.
 */
#include "library/routes.h"

#include <set>

#include "base/identifier.h"

namespace library {

namespace {

const LibraryError invalid_step = LibraryError::invalid("Некорректный шаг маршрута.");

struct StoredRoute {
    std::int64_t revision = 0;
    std::string deck_id;
    bool is_default = false;
};

Result<std::optional<StoredRoute>> stored_route(sql::Connection& connection, std::int64_t scope,
                                                const std::string& id) {
    // A structure without isDefault extracts as null; coalesce turns that into 0, so such a route
    // counts as not default.
    return connection.row<StoredRoute>("SELECT revision,deck_id,coalesce(json_extract(structure,'$.isDefault'),0)=1"
                                       " FROM local_routes WHERE scope=? AND id=?",
                                       scope, id);
}

// Checks one structure. Section and step ids share one set: none may occur twice anywhere in the route.
class StructureCheck {
public:
    StructureCheck(sql::Connection& connection, std::int64_t scope, const std::string& deck_id,
                   RelatedEntities& related)
        : connection_(connection), scope_(scope), deck_id_(deck_id), related_(related) {}

    // Needs a fresh object for each structure, since ids_ is not cleared between runs. A missing
    // "sections" list is an error, while a missing "unsectionedItems" is skipped.
    Result<void> run(const Json& structure) {
        TRY(title(structure["title"]));
        const Json::Array* sections = structure["sections"].items();
        if (!sections) return std::unexpected(LibraryError::invalid("Неверная структура маршрута."));
        for (const Json& section : *sections) TRY(check_section(section));

        if (const Json::Array* items = structure["unsectionedItems"].items()) {
            for (const Json& item : *items) {
                TRY_LET(const bool known, in_deck(item["cardId"]));
                if (!new_id(item["id"]) || !known) return std::unexpected(invalid_step);
                related_.push_back({"card", std::string(item["cardId"].text())});
            }
        }
        return {};
    }

private:
    // Unlike for an unsectioned step, a card outside the deck is reported here as Missing and not
    // as an invalid step.
    Result<void> check_section(const Json& section) {
        if (!new_id(section["id"])) return std::unexpected(LibraryError::invalid("Некорректный раздел маршрута."));
        TRY(title(section["title"]));
        const Json::Array* items = section["items"].items();
        if (!items) return std::unexpected(LibraryError::invalid("Неверная структура раздела."));
        for (const Json& item : *items) {
            if (!new_id(item["id"])) return std::unexpected(invalid_step);
            TRY_LET(const bool known, in_deck(item["cardId"]));
            if (!known) return std::unexpected(LibraryError::Missing);
            related_.push_back({"card", std::string(item["cardId"].text())});
        }
        return {};
    }

    // The id is recorded as a side effect, so a second call for the same one returns false. After
    // a section "a", a step "a" is refused too. An invalid id stops at the first test and isn't
    // recorded.
    bool new_id(const Json& id) { return valid_id(id.text()) && ids_.emplace(id.text()).second; }

    Result<bool> in_deck(const Json& card_id) {
        TRY_LET(const auto found, connection_.first_integer(
                                      "SELECT EXISTS(SELECT 1 FROM local_cards WHERE scope=? AND id=? AND deck_id=?)",
                                      scope_, card_id.text(), deck_id_));
        return found == 1;
    }

    sql::Connection& connection_;
    std::int64_t scope_;
    const std::string& deck_id_;
    RelatedEntities& related_;
    std::set<std::string, std::less<>> ids_;
};

}  // namespace

Result<EditOutcome> route_mutation(sql::Transaction& transaction, std::int64_t scope, const Edit& edit,
                                   RelatedEntities& related) {
    TRY_LET(const auto stored, stored_route(transaction.connection(), scope, edit.id));
    // The delete branch below dereferences stored, so a delete of a route that doesn't exist has
    // to end here.
    TRY_LET(const std::int64_t revision,
            next_revision(stored ? std::optional(stored->revision) : std::nullopt, edit.action));
    if (edit.action == "delete") {
        if (stored->is_default) return std::unexpected(LibraryError::Forbidden);
        TRY(transaction->run("DELETE FROM local_routes WHERE scope=? AND id=?", scope, edit.id));
        return EditOutcome{revision, nullptr};
    }

    const std::string deck_id(edit.content["deckId"].text());
    TRY_LET(const auto deck,
            transaction->first_integer(
                "SELECT EXISTS(SELECT 1 FROM local_decks WHERE scope=? AND id=? AND kind='deck')", scope, deck_id));
    // A route stays in the deck it was created in: naming another deck gives Missing, as if the
    // deck didn't exist.
    if (deck != 1 || (stored && stored->deck_id != deck_id)) return std::unexpected(LibraryError::Missing);
    related.push_back({"deck", deck_id});

    const Json& structure = edit.content["structure"];
    // An edit can't turn the flag on or off. A stored true against a sent false compares as true
    // != false and is refused; a new route has no stored flag to compare.
    if (stored && stored->is_default != (structure["isDefault"] == Json(true))) {
        return std::unexpected(LibraryError::Forbidden);
    }
    TRY(StructureCheck(transaction.connection(), scope, deck_id, related).run(structure));

    // On conflict deck_id is left alone; the check above has shown it to be equal.
    TRY(transaction->run("INSERT INTO local_routes VALUES (?,?,?,?,?) ON CONFLICT(scope,id) DO UPDATE SET"
                         " revision=excluded.revision,structure=excluded.structure",
                         scope, edit.id, deck_id, revision, structure.dump()));
    return EditOutcome{revision,
                       Json{{"id", edit.id}, {"deckId", deck_id}, {"revision", revision}, {"structure", structure}}};
}

Result<void> prune_route_items(sql::Transaction& transaction, std::int64_t scope, const std::string& deck_id,
                               const std::string& card_id) {
    const LibraryError malformed = LibraryError::invalid("Неверная структура материала.");
    TRY_LET(auto routes, transaction->rows<std::string, Json>(
                             "SELECT id, structure FROM local_routes WHERE scope=? AND deck_id=?", scope, deck_id));

    for (auto& [id, structure] : routes) {
        Json::Object* members = structure.members();
        const auto sections = members ? members->find("sections") : Json::Object::iterator{};
        // One malformed route ends the whole call, with the routes before it already updated in
        // the transaction.
        if (!members || sections == members->end() || !sections->second.items()) return std::unexpected(malformed);
        std::size_t removed = 0;
        for (Json& section : *sections->second.items()) {
            Json::Object* section_members = section.members();
            if (!section_members || !(*section_members)["items"].items()) return std::unexpected(malformed);
            removed += std::erase_if(*(*section_members)["items"].items(), [&](const Json& item) {
                return item["cardId"].string() && *item["cardId"].string() == card_id;
            });
        }
        // Routes without the card keep their revision. Where it occurs twice, removed is 2 but the
        // revision rises by one, say from 5 to 6.
        if (removed == 0) continue;
        TRY(transaction->run("UPDATE local_routes SET structure=?, revision=revision+1 WHERE scope=? AND id=?",
                             structure.dump(), scope, id));
    }
    return {};
}

}  // namespace library
