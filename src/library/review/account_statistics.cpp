#include <charconv>
#include <chrono>
#include <limits>
#include <unordered_map>
#include <unordered_set>

#include "base/json_parts.h"
#include "library/review/internal.h"
#include "library/written_list.h"

namespace library::review {
namespace {

// Of "2026-03-01T10:00:00.000Z", as the server writes its times.
std::optional<std::int64_t> utc_seconds(std::string_view text) {
    constexpr std::string_view form = "0000-00-00T00:00:00";
    if (text.size() <= form.size() || !text.ends_with('Z')) return std::nullopt;
    for (std::size_t i = 0; i < form.size(); ++i) {
        const bool digit = text[i] >= '0' && text[i] <= '9';
        if (form[i] == '0' ? !digit : text[i] != form[i]) return std::nullopt;
    }
    const auto number = [&](std::size_t at, std::size_t length) {
        int value = 0;
        std::from_chars(text.data() + at, text.data() + at + length, value);
        return value;
    };
    const std::chrono::sys_days day = std::chrono::year(number(0, 4)) / number(5, 2) / number(8, 2);
    return std::chrono::sys_seconds(day).time_since_epoch().count() + number(11, 2) * 3600 + number(14, 2) * 60 +
           number(17, 2);
}

char state_number(std::string_view state) {
    return state == "new" ? '0' : state == "learning" ? '1' : state == "review" ? '2' : '3';
}

struct Known {
    std::string_view deck;  // whose records are read
    std::string answers;
    std::int64_t last = 0;
    std::string last_order;
    char last_grade = '0';
};
using KnownItems = std::unordered_map<std::string_view, Known>;

// Items with answers that the server hasn't counted in the state that is stored here.
Result<std::unordered_map<std::string, std::int64_t>> answered_here(sql::Connection& connection, std::int64_t scope) {
    constexpr std::int64_t not_yet = std::numeric_limits<std::int64_t>::max();
    std::unordered_map<std::string, std::int64_t> items;
    TRY_LET(auto row,
            connection.query("SELECT entity_id,max(coalesce(answered_version,?2)) FROM local_outbox "
                             "INDEXED BY local_review_outbox WHERE scope=?1 AND entity_kind='review_event' "
                             "AND sync_retired=0 GROUP BY entity_id UNION ALL "
                             "SELECT json_extract(payload,'$.recallId'),?2 FROM local_outbox WHERE scope=?1 "
                             "AND entity_kind='program_learning' AND action='rate_checkpoint' AND sync_retired=0",
                             scope, not_yet));
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) return items;
        TRY_LET(const auto item, row.optional_text(0));
        TRY_LET(const std::int64_t version, row.integer(1));
        if (!item) continue;
        std::int64_t& newest = items[*item];
        newest = std::max(newest, version);
    }
}

// Adds every answer that the server knows. Items with one that can't be read go to `unread`.
Result<void> add_answers(sql::Connection& connection, std::int64_t scope, KnownItems& items,
                         std::unordered_set<std::string_view>& unread) {
    TRY_LET(auto row, connection.query("SELECT deck_id,entry FROM local_learning_read_records "
                                       "WHERE scope=? AND kind='review_event'",
                                       scope));
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) return {};
        TRY_LET(const std::string_view deck, row.view(0));
        TRY_LET(const std::string_view entry, row.view(1));
        const auto [data] = written_members(entry, {"data"});
        const auto [id, item, at, grade, days_before, days_after, state_before, state_after, order] =
            written_members(data, {"id", "recallItemId", "reviewedAt", "rating", "scheduledDaysBefore",
                                   "scheduledDaysAfter", "stateBefore", "stateAfter", "order"});
        const auto known = items.find(unquoted(item));
        if (known == items.end() || known->second.deck != deck) continue;
        const auto seconds = utc_seconds(unquoted(at));
        if (!seconds) {
            unread.insert(known->first);
            continue;
        }
        Known& answers = known->second;
        answers.answers.append(",").append(std::to_string(*seconds)).append(",") += grade_number(unquoted(grade));
        answers.answers.append(",").append(days_before).append(",").append(days_after).append(",");
        answers.answers += state_number(unquoted(state_before));
        answers.answers += ',';
        answers.answers += state_number(unquoted(state_after));
        std::string place = std::string(unquoted(order)) + '\n' + std::string(unquoted(id));
        if (answers.last_grade != '0' && std::tie(*seconds, place) < std::tie(answers.last, answers.last_order))
            continue;
        answers.last = *seconds;
        answers.last_order = std::move(place);
        answers.last_grade = grade_number(unquoted(grade));
    }
}

}  // namespace

Result<Json> account_statistics(sql::Connection& connection, std::int64_t scope, const Items& items) {
    TRY_LET(const auto answered, answered_here(connection, scope));
    KnownItems known;
    known.reserve(items.size());
    std::unordered_set<std::string_view> unread;
    for (const std::string& item : items) {
        const auto [deck, id, state] = written_members(item, {"deckId", "id", "state"});
        const auto here = answered.find(std::string(unquoted(id)));
        const auto [version] = written_members(state, {"version"});
        const bool counted = here == answered.end() || here->second <= std::atoll(std::string(version).c_str());
        if (counted) known[unquoted(id)].deck = unquoted(deck);
    }
    TRY(add_answers(connection, scope, known, unread));

    Items replayed;
    WrittenList figures;
    for (const std::string& item : items) {
        const auto [card, id, deck, state] = written_members(item, {"cardId", "id", "sourceDeckId", "state"});
        const auto [due, name, repetitions, last] =
            written_members(state, {"dueAt", "state", "reps", "lastReviewedAt"});
        const auto found = known.find(unquoted(id));
        const auto due_at = due == "null" ? std::optional<std::int64_t>(0) : utc_seconds(unquoted(due));
        if (found == known.end() || unread.contains(found->first) || !due_at) {
            replayed.push_back(item);
            continue;
        }
        const bool is_new = name == "\"new\"" && repetitions == "0" && last == "null";
        std::string text = "[";
        text.append(id).append(",").append(card).append(",").append(deck).append(",");
        text.append(due == "null" ? "null" : std::to_string(*due_at)).append(is_new ? ",1," : ",0,");
        text += found->second.last_grade;
        figures.add(text.append(found->second.answers).append("]"));
    }
    TRY_LET(Json enriched, enrich(connection, scope, replayed));
    return Json{{"items", std::move(enriched)}, {"known", std::move(figures).json()}};
}

}  // namespace library::review
