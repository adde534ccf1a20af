#pragma once

#include <string>

#include "base/json.h"

namespace test {

// The cards of a snapshot, each as an object, as the interface reads them.
inline Json listed_cards(const Json& snapshot) {
    const Json& table = snapshot["cards"];
    Json cards = Json::array();
    for (const Json& row : *table["rows"].items()) {
        Json card = Json::object();
        for (std::size_t i = 0; i < row.items()->size(); ++i)
            card.set(std::string((*table["columns"].items())[i].text()), (*row.items())[i]);
        card.set("deckTitle", table["decks"][card["deckId"].text()].items()->front());
        cards.push_back(std::move(card));
    }
    return cards;
}

}  // namespace test
