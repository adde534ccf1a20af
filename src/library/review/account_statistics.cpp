#include <charconv>
#include <chrono>
#include <future>
#include <limits>
#include <unordered_map>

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

// The answers to an item that a deck's records tell of.
struct Answers {
    std::string figures;
    std::int64_t last = 0;
    std::string last_order, last_id;
    char last_grade = '0';
    bool unread = false;  // one of them can't be read
};
using AnswersByItem = std::unordered_map<std::string, Answers>;

std::string answers_key(std::string_view deck, std::string_view item) {
    return std::string(deck).append("\n").append(item);
}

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

// Every answer that the server knows.
Result<AnswersByItem> known_answers(sql::Connection& connection, std::int64_t scope) {
    // In this order the database reads the answers to an item together.
    TRY_LET(auto row, connection.query("SELECT deck_id,entry FROM local_learning_read_records "
                                       "WHERE scope=? AND kind='review_event' ORDER BY deck_id",
                                       scope));
    AnswersByItem items;
    auto current = items.end();
    std::string key;
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) return items;
        TRY_LET(const std::string_view deck, row.view(0));
        TRY_LET(const std::string_view entry, row.view(1));
        // Mostly written first; looking for its end would mean to read it twice.
        constexpr std::string_view start = R"({"data":)";
        const auto data = entry.starts_with(start) ? entry.substr(start.size()) : written_members(entry, {"data"})[0];
        const auto [id, order, grade, item, at, days_after, days_before, state_after, state_before] =
            written_members(data, {"id", "order", "rating", "recallItemId", "reviewedAt", "scheduledDaysAfter",
                                   "scheduledDaysBefore", "stateAfter", "stateBefore"});
        key.assign(deck).append("\n").append(unquoted(item));
        if (current == items.end() || current->first != key) current = items.try_emplace(key).first;
        Answers& answers = current->second;
        const auto seconds = utc_seconds(unquoted(at));
        if (!seconds) {
            answers.unread = true;
            continue;
        }
        answers.figures.append(",").append(std::to_string(*seconds)).append(",") += grade_number(unquoted(grade));
        answers.figures.append(",").append(days_before).append(",").append(days_after).append(",");
        answers.figures += state_number(unquoted(state_before));
        answers.figures += ',';
        answers.figures += state_number(unquoted(state_after));
        const auto place = std::tuple(*seconds, unquoted(order), unquoted(id));
        if (answers.last_grade != '0' && place < std::tie(answers.last, answers.last_order, answers.last_id)) continue;
        answers.last = *seconds;
        answers.last_order = unquoted(order);
        answers.last_id = unquoted(id);
        answers.last_grade = grade_number(unquoted(grade));
    }
}

// The answers of years take as long to read as all else. While this command has the library nothing is written, so a
// second connection reads the same.
std::future<Result<AnswersByItem>> begin_reading_answers(sql::Connection& connection, std::int64_t scope) {
    return std::async(std::launch::async, [file = connection.file(), scope]() -> Result<AnswersByItem> {
        TRY_LET(auto beside, sql::Connection::open(file, SQLITE_OPEN_READONLY));
        return known_answers(beside, scope);
    });
}

}  // namespace

Result<Json> account_statistics(sql::Connection& connection, std::int64_t scope) {
    auto reading = begin_reading_answers(connection, scope);
    Records records;
    TRY_LET(const bool newer, needs_upgrade(connection, scope));
    if (!newer) {
        Query everything;
        everything.include_all = true;
        TRY_LET(records, reviewed_records(connection, scope, everything, {}, Purpose::Statistics));
    }
    TRY_LET(const auto answered, answered_here(connection, scope));
    auto known = reading.get();
    if (!known) known = known_answers(connection, scope);  // a full disk leaves the file to one connection
    TRY(known);

    Items replayed;
    WrittenList figures;
    std::string text;
    const Answers none;
    for (const Record& record : records.list) {
        const auto [source, state] = written_members(record.data, {"sourceDeckId", "state"});
        const auto [due, last, repetitions, name, version] =
            written_members(state, {"dueAt", "lastReviewedAt", "reps", "state", "version"});
        const auto here = answered.find(std::string(record.id));
        const bool counted = here == answered.end() || here->second <= std::atoll(std::string(version).c_str());
        const auto found = known->find(answers_key(record.deck_id, record.id));
        const Answers& answers = found == known->end() ? none : found->second;
        const auto due_at = due == "null" ? std::optional<std::int64_t>(0) : utc_seconds(unquoted(due));
        if (!counted || answers.unread || !due_at) {
            replayed.push_back(record.item());
            continue;
        }
        const bool is_new = name == "\"new\"" && repetitions == "0" && last == "null";
        text = "[";
        append_json_string(text, record.id);
        text += ',';
        append_json_string(text, record.card_id);
        text.append(",").append(source).append(",");
        text.append(due == "null" ? "null" : std::to_string(*due_at)).append(is_new ? ",1," : ",0,");
        text += answers.last_grade;
        figures.add(text.append(answers.figures).append("]"));
    }
    TRY_LET(Json enriched, enrich(connection, scope, replayed));
    return Json{{"items", std::move(enriched)}, {"known", std::move(figures).json()}};
}

}  // namespace library::review
