/*
 * Gathers the state and the answers of the account's reviewed items: as finished text where the
 * stored records suffice, as items to replay where they don't. `read_figures` first notes which
 * items were answered here, then splits the decks into lists that up to four connections read at
 * once through `ReadFigures`. `account_statistics` waits for them, picks the newest figure of each
 * item, and writes the finished ones grouped by card. The views in a `Figure` point into the
 * `Pages` kept beside it, so the parts have to live until everything is written.
 */
#include <limits>
#include <memory>
#include <unordered_map>

#include "base/json_parts.h"
#include "base/utc_seconds.h"
#include "library/read_beside.h"
#include "library/review/internal.h"
#include "library/written_list.h"

namespace library::review {
namespace {

// The answers to an item that a deck's records tell of.
struct Answers {
    std::string ratings;  // as they are sent
    std::int64_t last = 0;
    std::optional<int> last_grade;
    bool unclear = false;  // one of them can't be read, or which is the last one
};
// By deck and item.
using AnswersByItem = std::unordered_map<std::string, Answers>;

// Items with answers that the server hasn't counted in the state that is stored here.
using AnsweredItems = std::unordered_map<std::string, std::int64_t>;
Result<AnsweredItems> answered_here(sql::Connection& connection, std::int64_t scope) {
    constexpr std::int64_t not_yet = std::numeric_limits<std::int64_t>::max();
    AnsweredItems items;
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
        // A new key starts at 0. Both halves of the query may name the same item, so the larger
        // version stays; an answer without a version brings the maximum and with it forces a
        // replay.
        std::int64_t& newest = items[*item];
        newest = std::max(newest, version);
    }
}

// Every answer to the decks' items that the server knows.
Result<AnswersByItem> known_answers(sql::Connection& connection, std::int64_t scope, const std::string& decks) {
    // In this order the database reads the answers to an item together.
    TRY_LET(auto row,
            connection.query("SELECT deck_id,entry FROM local_learning_read_records WHERE scope=? "
                             "AND kind='review_event' AND deck_id IN (SELECT value FROM json_each(?)) ORDER BY deck_id",
                             scope, decks));
    AnswersByItem items;
    // The entry of the row before is kept, so the map is searched only when deck or item changes.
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
        const auto [grade, item, at] = written_members(data, {"rating", "recallItemId", "reviewedAt"});
        key.assign(deck).append("\n").append(unquoted(item));
        if (current == items.end() || current->first != key) current = items.try_emplace(key).first;
        Answers& answers = current->second;
        const auto seconds = utc_seconds(unquoted(at));
        // Of two answers in the same second it can't be told which was the last. The mark stays
        // even if a later answer follows, and the rating skipped here isn't missed, since
        // `sent_figure` leaves an unclear item to the replay.
        if (!seconds || (answers.last_grade && answers.last == *seconds)) {
            answers.unclear = true;
            continue;
        }
        const int number = grade_number(unquoted(grade));
        append_rating(answers.ratings, *seconds, number);
        // Rows needn't come in order of time. Of answers at 100, 300 and 200 all ratings are kept,
        // but the one at 300 gives the last grade.
        if (answers.last_grade && *seconds < answers.last) continue;
        answers.last = *seconds;
        answers.last_grade = number;
    }
}

// An item as it is sent, or to be replayed.
struct Figure {
    std::string_view id, card, text;
    std::int64_t position = 0;  // how new the deck's records are
    bool replayed = false, shown = false;
};
struct Figures {
    Pages texts;
    std::vector<Figure> list;
};

struct ReadFigures {
    std::int64_t scope;
    std::vector<std::string> decks;  // lists of some each, so that memory is used again
    // Shared because `read_beside` copies this object for its thread and may run it again on the
    // first connection. Being const, the map can be read by several threads without a lock.
    std::shared_ptr<const AnsweredItems> answered_here;

    Result<Figures> operator()(sql::Connection& connection) const {
        Figures figures;
        for (const std::string& some : decks) TRY(add(connection, some, figures));
        return figures;
    }

private:
    Result<void> add(sql::Connection& connection, const std::string& some, Figures& figures) const {
        Query everything;
        everything.include_all = true;
        TRY_LET(Records records, deck_records(connection, scope, everything, {}, some));
        TRY_LET(const AnswersByItem known, known_answers(connection, scope, some));
        const Answers none;
        std::string key;
        for (Record& record : records.list) {
            key.assign(record.deck_id).append("\n").append(record.id);
            const auto found = known.find(key);
            // Figures that aren't shown are listed all the same: they still take part in deciding
            // which deck has the newest records of an item.
            TRY_LET(const bool shown, is_released(connection, scope, record));
            const auto sent = sent_figure(record, found == known.end() ? none : found->second);
            figures.list.push_back({.id = figures.texts.keep(record.id),
                                    .card = figures.texts.keep(record.card_id),
                                    .text = figures.texts.keep(sent ? *sent : record.item()),
                                    .position = record.position,
                                    .replayed = !sent,
                                    .shown = shown});
        }
        return {};
    }

    // None: only a replay tells.
    std::optional<std::string> sent_figure(const Record& record, const Answers& answers) const {
        const auto [state] = written_members(record.data, {"state"});
        const auto [due, last, repetitions, name, version] =
            written_members(state, {"dueAt", "lastReviewedAt", "reps", "state", "version"});
        const auto here = answered_here->find(std::string(record.id));
        // The stored state has to have reached the newest answer given here: with answer 7, a
        // state of version 7 is sent and one of version 6 is replayed.
        const bool counted = here == answered_here->end() || here->second <= std::atoll(std::string(version).c_str());
        // Having no due date is valid, so the 0 only keeps `due_at` filled and the text still says
        // null. A date that can't be read sends the item to the replay.
        const auto due_at = due == "null" ? std::optional<std::int64_t>(0) : utc_seconds(unquoted(due));
        if (!counted || answers.unclear || !due_at) return std::nullopt;
        const bool is_new = name == "\"new\"" && repetitions == "0" && last == "null";
        // In order: id, due second, whether it is new, last grade, ratings. A new item r1 without
        // answers becomes ["r1",null,1,null,[]].
        std::string text = "[";
        append_json_string(text, record.id);
        text.append(",").append(due == "null" ? "null" : std::to_string(*due_at)).append(is_new ? ",1," : ",0,");
        text.append(answers.last_grade ? std::to_string(*answers.last_grade) : "null");
        text.append(",[").append(answers.ratings).append("]]");
        return text;
    }
};

// Records of years take long to read, so several connections share the decks.
Result<std::vector<Figures>> read_figures(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(AnsweredItems answered, answered_here(connection, scope));
    const auto shared = std::make_shared<const AnsweredItems>(std::move(answered));
    Query everything;
    everything.include_all = true;
    TRY_LET(const std::string decks, reviewed_decks(connection, scope, everything, Purpose::Statistics));

    constexpr std::size_t connections = 4, decks_at_once = 20;
    std::vector<ReadFigures> parts(connections, {scope, {}, shared});
    WrittenList some;
    std::size_t count = 0;
    for (JsonParts deck(decks); deck.next();) {
        some.add(deck.value());
        if (++count % decks_at_once) continue;
        // The 20th deck closes a list for part 1, the 40th for part 2, the 80th for part 0, and
        // the rest goes to part 0 as well. So 45 decks keep three connections busy, and fewer than
        // 20 only one.
        parts[count / decks_at_once % connections].decks.push_back(std::exchange(some, {}).text());
    }
    if (!some.empty()) parts.front().decks.push_back(std::move(some).text());

    std::vector<decltype(read_beside(connection, parts.front()))> readings;
    for (ReadFigures& part : parts) {
        // Every reading begins here, before the loop below waits for the first; waiting here would
        // put them one after the other. If one fails for good, the futures of the others still
        // wait for their threads when they are destroyed.
        if (!part.decks.empty()) readings.push_back(read_beside(connection, std::move(part)));
    }
    std::vector<Figures> figures;
    for (auto& reading : readings) {
        TRY_LET(figures.emplace_back(), reading());
    }
    return figures;
}

}  // namespace

Result<Json> account_statistics(sql::Connection& connection, std::int64_t scope) {
    std::vector<Figures> parts;
    TRY_LET(const bool newer, needs_upgrade(connection, scope));
    if (!newer) {
        TRY_LET(parts, read_figures(connection, scope));
    }
    // Of an item that several decks have, the newest records count.
    std::unordered_map<std::string_view, const Figure*> newest;
    for (const Figures& part : parts) {
        for (const Figure& figure : part.list) {
            const Figure*& known = newest[figure.id];
            // At equal positions the first stays. The parts keep their order whichever thread ends
            // first, so the choice doesn't depend on timing. The map points into `parts`, which
            // mustn't change from here on.
            if (!known || known->position < figure.position) known = &figure;
        }
    }

    Items replayed;
    std::string known = "[";
    std::string_view card;
    for (const Figures& part : parts) {
        for (const Figure& figure : part.list) {
            // If the newest figure of an item isn't shown, the item is left out, even when an
            // older deck would show it.
            if (newest[figure.id] != &figure || !figure.shown) continue;
            if (figure.replayed) {
                replayed.emplace_back(figure.text);
                continue;
            }
            // Questions made together mostly follow each other.
            if (figure.card != card) {
                // Closes the card before, if there is one, and opens the next: figures a and b of
                // c1 and d of c2 become [["c1",[a,b]],["c2",[d]]]. A card can come up again in a
                // later group. With no card at all only the outer bracket has to be closed.
                known += card.empty() ? "[" : "]],[";
                append_json_string(known, figure.card);
                known += ",[";
                card = figure.card;
            } else {
                known += ',';
            }
            known += figure.text;
        }
    }
    known += card.empty() ? "]" : "]]]";
    TRY_LET(Json enriched, enrich(connection, scope, replayed));
    return Json{{"items", std::move(enriched)}, {"known", Json::verbatim(std::move(known))}};
}

}  // namespace library::review
