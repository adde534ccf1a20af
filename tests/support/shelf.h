#pragma once

#include <string>

#include "library/search.h"
#include "support/profile.h"

namespace test {

// "D1" → a 26-character identifier that ends with it.
inline std::string ulid(const std::string& end) { return std::string(26 - end.size(), '0') + end; }

// A profile with decks and cards, written straight into the tables.
struct Shelf : Profile {
    std::int64_t where = scope;

    void add_deck(const std::string& id, const char* kind = "deck") {
        run("INSERT INTO local_decks(scope,id,line_id,title,kind,created_at) VALUES (?,?,?,?,?,1)", where, ulid(id),
            ulid(id), "Колода " + id, kind);
    }
    // Answers the card's bundle, complete but for what the test gives in `parts`.
    Json add_card(const std::string& id, const std::string& deck, const std::string& title, Json parts = {}) {
        Json bundle = json("{'document': {'schemaVersion': 2, 'card': {'orientation': 'portrait'}, 'nodes': []},"
                           " 'meta': {'tags': []}, 'assets': [], 'recallItems': [], 'quizzes': []}");
        bundle.set("id", ulid(id));
        bundle.set("deckId", ulid(deck));
        bundle.set("title", title);
        if (parts.members()) {
            for (const auto& [key, value] : *parts.members()) bundle.set(key, value);
        }
        run("INSERT INTO local_cards(scope,id,deck_id,card_key,title,created_at,bundle) VALUES (?,?,?,?,?,?,?)", where,
            ulid(id), ulid(deck), "key-" + id, title, now++, bundle.dump());
        must(library::search::update(connection(), sqlite3_last_insert_rowid(connection().handle()), bundle));
        return bundle;
    }
    void refer(const std::string& selection, const std::string& card, int position) {
        run("INSERT INTO local_card_refs VALUES (?,?,?,?)", where, ulid(selection), ulid(card), position);
    }
};

// "A B" for objects whose ids are ulid("A") and ulid("B"), in their order.
inline std::string ids(const Json& list) {
    std::string names;
    for (const Json& item : *list.items()) {
        const std::string id(item["id"].text());
        names += (names.empty() ? "" : " ") + id.substr(std::min(id.find_first_not_of('0'), id.size()));
    }
    return names;
}

}  // namespace test
