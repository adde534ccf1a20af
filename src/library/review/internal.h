#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "library/review.h"

// What the files of this folder share.
namespace library::review {

// A library's items are many and go to the interface as they are: each is the text of an object with its keys in order.
using Items = std::vector<std::string>;

// Statistics take what they can get; a queue refuses to start on missing or outdated review data.
enum class Purpose { Queue, Statistics };

// Every item that the scheduler may present, or only the one with the given id.
[[nodiscard]] Result<Items> select(sql::Connection& connection, std::int64_t scope, const Query& query,
                                   const std::optional<std::string>& item);

// Holds the texts of many answers or records, which together are too large to be moved about.
class Pages {
public:
    Pages() = default;
    Pages(Pages&&) = default;  // a copy would leave the texts' readers behind
    Pages& operator=(Pages&&) = default;

    // Room for one more text, which stays where it is.
    std::string& room(std::size_t size) {
        if (pages_.empty() || pages_.back().capacity() - pages_.back().size() < size) {
            pages_.emplace_back().reserve(std::max(size, std::size_t{1} << 20));
        }
        return pages_.back();
    }
    std::string_view keep(std::string_view text) {
        std::string& page = room(text.size());
        page += text;
        return std::string_view(page).substr(page.size() - text.size());
    }

private:
    std::deque<std::string> pages_;
};

// What the server's records name, as long as they describe the card as it is on this device, in the order of the ids.
struct Record {
    std::string_view id;
    std::int64_t position = 0;  // how new the deck's records are
    std::string_view deck_id;   // whose records are read
    std::string_view card_id, card_title, deck_title;
    std::string_view recall;  // as the card has it
    std::string_view data;    // as the server sent it
    std::optional<std::int64_t> study_sequence;

    std::string item() const;
};
struct Records {
    Pages texts;
    std::vector<Record> list;
};
// The decks that a query names and that may be reviewed, as a JSON list.
[[nodiscard]] Result<std::string> reviewed_decks(sql::Connection& connection, std::int64_t scope, const Query& query,
                                                 Purpose purpose);
// The records of these decks.
[[nodiscard]] Result<Records> deck_records(sql::Connection& connection, std::int64_t scope, const Query& query,
                                           const std::optional<std::string>& item, const std::string& decks);
// Whether the server has released the question for review, or else the card was opened in study here.
[[nodiscard]] Result<bool> is_released(sql::Connection& connection, std::int64_t scope, Record& record);
// All that a query may ask now.
[[nodiscard]] Result<Records> reviewed_records(sql::Connection& connection, std::int64_t scope, const Query& query,
                                               const std::optional<std::string>& item);
// Whether the server's records were made with a scheduler that this program doesn't know.
[[nodiscard]] Result<bool> needs_upgrade(sql::Connection& connection, std::int64_t scope);

// A list of the items, each with its review history and the answers given on this device.
[[nodiscard]] Result<Json> enrich(sql::Connection& connection, std::int64_t scope, const Items& items);
// What statistics need of items that only this device rated: for each card its id, then a list for each item: its id
// and every rating, whatever the question's text was then.
[[nodiscard]] Result<Json> ratings(sql::Connection& connection, std::int64_t scope);
// What statistics need of an account's items. Those whose answers the server has still to count are enriched: the
// interface replays them. Of the others only the figures are sent.
[[nodiscard]] Result<Json> account_statistics(sql::Connection& connection, std::int64_t scope);
// The last of the items alone, to be looked into.
[[nodiscard]] Result<Json> last_enriched(sql::Connection& connection, std::int64_t scope, const Items& items);

// What an item asks about unless it says otherwise.
inline constexpr std::string_view whole_card = R"({"kind":"card"})";

// A question of a card, its parts as they are written there.
struct Recall {
    std::string_view id, prompt, answer, context, client_key;
};
// Those that may be asked, of a card's `recallItems`.
std::vector<Recall> asked_recalls(std::string_view written);

// 0 to 3, the best one last.
inline int grade_number(std::string_view grade) {
    return grade == "again" ? 0 : grade == "hard" ? 1 : grade == "good" ? 2 : 3;
}
// Statistics hold a hundred thousand ratings, so each is one number: see `Ratings` in the interface.
inline void append_rating(std::string& list, std::int64_t seconds, int grade) {
    if (!list.empty() && list.back() != '[') list += ',';
    list += std::to_string(seconds * 4 + grade);
}

// Which cards the study runs have opened is written in the runs' documents. They are read once and remembered in the
// temporary table `opened_cards` for as long as the connection lives: a queue is asked for after every answer, and the
// runs of the years pile up.
[[nodiscard]] Result<void> remember_opened_cards(sql::Connection& connection, std::int64_t scope);

[[nodiscard]] Result<std::optional<std::string>> session(sql::Connection& connection, std::int64_t scope,
                                                         const std::string& key);
// The receipt of an answer already recorded under this operation id.
[[nodiscard]] Result<std::optional<Json>> saved(sql::Connection& connection, std::int64_t scope, const Query& query,
                                                const std::string& operation);

[[nodiscard]] Result<Json> commit(sql::Connection& connection, std::int64_t scope, const Context& context,
                                  const Commit& answer);

// Stands in for the revision of a recall item whose card the server hasn't numbered yet.
std::string signed_recall_revision(const Json& item);

}  // namespace library::review
