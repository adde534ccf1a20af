#include <algorithm>
#include <array>
#include <ranges>

#include "base/json_parts.h"
#include "library/read_beside.h"
#include "library/review/internal.h"

namespace library::review {
namespace {

struct Rating {
    std::int64_t at = 0;
    int grade = 0;
    std::array<char, 32> revision{};  // half of what tells the question as it was asked
};

struct RatedItem {
    std::string id;
    std::size_t first, end;  // of its ratings
};

struct Ratings {
    std::vector<Rating> all;
    std::vector<RatedItem> items;  // by id
};

Result<Ratings> read_ratings(sql::Connection& connection, std::int64_t scope) {
    Ratings ratings;
    TRY_LET(auto row,
            connection.query(
                "SELECT entity_id,rated_at,rating,rated_revision FROM local_outbox INDEXED BY local_review_outbox "
                "WHERE scope=? AND entity_kind='review_event' AND sync_retired=0 ORDER BY entity_id,sequence",
                scope));
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) return ratings;
        TRY_LET(const std::string_view item, row.view(0));
        TRY_LET(const std::string_view grade, row.view(2));
        TRY_LET(const std::string_view revision, row.view(3));
        Rating& rating = ratings.all.emplace_back();
        TRY_LET(rating.at, row.integer(1));
        rating.grade = grade_number(grade);
        revision.copy(rating.revision.data(), rating.revision.size());
        if (ratings.items.empty() || ratings.items.back().id != item) {
            ratings.items.emplace_back(std::string(item), ratings.all.size() - 1, 0);
        }
        ratings.items.back().end = ratings.all.size();
    }
}

struct Asked {
    std::string id;  // as written
    std::string revision;
};
struct AskedCard {
    std::string id;
    std::string written;  // the questions as the card has them
    std::vector<Asked> questions;
};
using AskedCards = std::vector<AskedCard>;

Result<AskedCards> tell_questions(AskedCards cards) {
    for (AskedCard& card : cards) {
        for (const Recall& recall : asked_recalls(card.written)) {
            TRY_LET(const Question question, question_of(recall));
            card.questions.push_back({std::string(recall.id), question.revision()});
        }
    }
    return cards;
}

// The questions of the cards that were opened in study, some cards at a time.
Result<std::vector<AskedCards>> read_questions(sql::Connection& connection, std::int64_t scope) {
    TRY(remember_opened_cards(connection, scope));
    TRY_LET(auto row,
            connection.query("SELECT c.id,c.recall_items FROM local_cards c "
                             "JOIN local_decks d ON d.scope=c.scope AND d.id=c.deck_id "
                             "WHERE c.scope=?1 AND c.recall_items_count>0 AND d.installer_digest IS NULL "
                             "AND EXISTS(SELECT 1 FROM opened_cards o JOIN local_learning_study_work w "
                             "ON w.scope=o.scope AND w.id=o.run WHERE o.scope=c.scope AND o.card=c.id) ORDER BY c.id",
                             scope));
    // Telling the revision of each question takes longer than reading it.
    constexpr std::size_t cards_at_once = 1000;
    std::vector<std::future<Result<AskedCards>>> telling;
    AskedCards cards;
    for (bool found = true; found;) {
        TRY_LET(found, row.step());
        if (!found || cards.size() == cards_at_once) {
            telling.push_back(std::async(std::launch::async, tell_questions, std::exchange(cards, {})));
        }
        if (!found) break;
        AskedCard& card = cards.emplace_back();
        TRY_LET(card.id, row.text(0));
        TRY_LET(card.written, row.text(1));
    }
    std::vector<AskedCards> told;
    for (auto& each : telling) {
        TRY_LET(told.emplace_back(), each.get());
    }
    return told;
}

// Appends those of the question's ratings that were given to its present text.
void write_ratings(std::string& text, const Ratings& ratings, const RatedItem& item, std::string_view revision) {
    for (std::size_t i = item.first; i < item.end; ++i) {
        const Rating& rating = ratings.all[i];
        if (!revision.starts_with(std::string_view(rating.revision.data(), rating.revision.size()))) continue;
        append_rating(text, rating.at, rating.grade);
    }
}

}  // namespace

Result<Json> ratings(sql::Connection& connection, std::int64_t scope) {
    // The ratings of years take as long to read as the questions.
    auto reading = read_beside(connection, [scope](sql::Connection& beside) { return read_ratings(beside, scope); });
    TRY_LET(const auto cards, read_questions(connection, scope));
    TRY_LET(const Ratings ratings, reading());

    std::string text = "[";
    auto rated = ratings.items.begin();
    for (const AskedCard& card : cards | std::views::join) {
        if (card.questions.empty()) continue;
        text += text.size() > 1 ? ",[" : "[";
        append_json_string(text, card.id);
        text += ",[";
        for (const Asked& question : card.questions) {
            text += text.back() == '[' ? "[" : ",[";
            text.append(question.id).append(",[");
            const std::string_view id = unquoted(question.id);
            // Questions made one after the other mostly follow each other here, too.
            if (rated == ratings.items.end() || rated->id != id) {
                rated = std::ranges::lower_bound(ratings.items, id, {}, &RatedItem::id);
            }
            if (rated != ratings.items.end() && rated->id == id) {
                write_ratings(text, ratings, *rated++, question.revision);
            }
            text += "]]";
        }
        text += "]]";
    }
    return Json::verbatim(text + "]");
}

}  // namespace library::review
