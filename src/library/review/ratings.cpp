/*
 * Joins the questions of the cards opened in study with the ratings that this device gave them,
 * and writes the result as one compact JSON text. The ratings are read through a second connection
 * while this one reads the questions; then the two are merged by question id. The merge relies on
 * the rated items being sorted by id, as the statement in `read_ratings` returns them.
 */
#include <algorithm>

#include "base/json_parts.h"
#include "library/read_beside.h"
#include "library/review/internal.h"

namespace library::review {
namespace {

struct Rating {
    std::int64_t at = 0;
    int grade = 0;
};

struct RatedItem {
    std::string id;
    std::size_t first, end;  // of its ratings
};

// The ratings of an item lie side by side in `all`, from `first` up to but not including `end`, in
// the order in which they were given.
struct Ratings {
    std::vector<Rating> all;
    std::vector<RatedItem> items;  // by id
};

Result<Ratings> read_ratings(sql::Connection& connection, std::int64_t scope) {
    Ratings ratings;
    TRY_LET(auto row, connection.query(
                          "SELECT entity_id,rated_at,rating FROM local_outbox INDEXED BY local_review_outbox "
                          "WHERE scope=? AND entity_kind='review_event' AND sync_retired=0 ORDER BY entity_id,sequence",
                          scope));
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) return ratings;
        TRY_LET(const std::string_view item, row.view(0));
        TRY_LET(const std::string_view grade, row.view(2));
        Rating& rating = ratings.all.emplace_back();
        TRY_LET(rating.at, row.integer(1));
        rating.grade = grade_number(grade);
        // Rows of one item follow each other, so a new id begins a new item. Its `first` is the
        // rating just added, and `end` moves on with each further row.
        if (ratings.items.empty() || ratings.items.back().id != item) {
            ratings.items.emplace_back(std::string(item), ratings.all.size() - 1, 0);
        }
        ratings.items.back().end = ratings.all.size();
    }
}

struct AskedCard {
    std::string id;
    std::vector<std::string> questions;  // their ids, as written
};

// The questions of the cards that were opened in study.
Result<std::vector<AskedCard>> read_questions(sql::Connection& connection, std::int64_t scope) {
    // Must come before the query, which reads the temporary table. Such a table belongs to one
    // connection, so this part can't be moved to the one beside it.
    TRY(remember_opened_cards(connection, scope));
    TRY_LET(auto row,
            connection.query("SELECT c.id,c.recall_items FROM local_cards c "
                             "JOIN local_decks d ON d.scope=c.scope AND d.id=c.deck_id "
                             "WHERE c.scope=?1 AND c.recall_items_count>0 AND d.installer_digest IS NULL "
                             "AND EXISTS(SELECT 1 FROM opened_cards o JOIN local_learning_study_work w "
                             "ON w.scope=o.scope AND w.id=o.run WHERE o.scope=c.scope AND o.card=c.id) ORDER BY c.id",
                             scope));
    std::vector<AskedCard> cards;
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) return cards;
        AskedCard& card = cards.emplace_back();
        TRY_LET(card.id, row.text(0));
        TRY_LET(const std::string_view written, row.view(1));
        // The ids are copied here because the recalls are views into the row. They keep their JSON
        // quotes, and `ratings` writes them out unchanged.
        for (const Recall& recall : asked_recalls(written)) card.questions.emplace_back(recall.id);
    }
}

}  // namespace

Result<Json> ratings(sql::Connection& connection, std::int64_t scope) {
    // The ratings of years take as long to read as the questions.
    auto reading = read_beside(connection, [scope](sql::Connection& beside) { return read_ratings(beside, scope); });
    TRY_LET(const auto cards, read_questions(connection, scope));
    TRY_LET(const Ratings ratings, reading());

    // A card "c" whose question "a" was rated good at second 100 gives [["c",[["a",[402]]]]], as
    // 100*4+2 is 402. A question without ratings keeps an empty list; a card without questions is
    // left out.
    std::string text = "[";
    auto rated = ratings.items.begin();
    for (const AskedCard& card : cards) {
        if (card.questions.empty()) continue;
        text += text.size() > 1 ? ",[" : "[";
        append_json_string(text, card.id);
        text += ",[";
        for (const std::string& question : card.questions) {
            text += text.back() == '[' ? "[" : ",[";
            text.append(question).append(",[");
            const std::string_view id = unquoted(question);
            // Questions made one after the other mostly follow each other here, too.
            if (rated == ratings.items.end() || rated->id != id) {
                // A binary search over the ids, for when the next rated item isn't the one wanted.
                // It ends at the first id that isn't smaller, so the id must still be compared
                // below.
                rated = std::ranges::lower_bound(ratings.items, id, {}, &RatedItem::id);
            }
            if (rated != ratings.items.end() && rated->id == id) {
                for (std::size_t i = rated->first; i < rated->end; ++i) {
                    append_rating(text, ratings.all[i].at, ratings.all[i].grade);
                }
                // On to the next item, which the following question is likely to need.
                ++rated;
            }
            text += "]]";
        }
        text += "]]";
    }
    return Json::verbatim(text + "]");
}

}  // namespace library::review
