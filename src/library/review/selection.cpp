/*
 * Builds the items of a review queue, each as JSON text. `select` checks the query and takes the
 * first source that applies: the cards of the installation profile, a session carried over from
 * it, a program's own queue, or the server's records. An item id narrows each source to that one
 * question. The installation path first brings temporary tables of opened cards up to date, then
 * walks the matching cards and splices their recall items together from the stored text. Prompt,
 * answer and context are put into one spelling on the way, because the recall revision is a digest
 * of them.
 */
#include <algorithm>
#include <array>
#include <set>

#include "base/json_parts.h"
#include "library/installation.h"
#include "library/installation/definition.h"
#include "library/learning/internal.h"
#include "library/program/projection.h"
#include "library/review/internal.h"
#include "library/sync/records.h"
#include "library/visibility.h"
#include "store/fingerprint.h"

// Where the items of a queue come from. The installation profile has no server: there every recall item of a card that
// was opened in a study run is reviewed. An account reviews what the server's records name, as long as they describe
// the card as it is on this device.
namespace library::review {
namespace {

// Goes into each installation item as raw text next to an empty history, so it has to remain valid
// JSON.
constexpr const char* new_state =
    R"({"difficulty":0,"dueAt":null,"elapsedDays":0,"lapses":0,"lastReviewedAt":null,"reps":0,"scheduledDays":0,)"
    R"("stability":0,"state":"new","version":0})";

std::string text(const Json& value) { return std::string(value.text()); }

// The saves of the card and its first opening in study, which a carried-over item's answer has to wait for. No row:
// the item has changed since, or may no longer be reviewed.
constexpr const char* carried_card =
    "SELECT card_save.sequence,opened.sequence FROM local_cards c "
    "JOIN local_decks d ON d.scope=c.scope AND d.id=c.deck_id "
    "JOIN local_outbox card_save ON card_save.sequence=(SELECT max(o.sequence) FROM local_outbox o "
    "WHERE o.scope=c.scope AND o.entity_kind='card' AND o.entity_id=c.id AND o.sync_retired=0) "
    "JOIN local_outbox opened ON opened.sequence=(SELECT min(o.sequence) FROM local_outbox o "
    "WHERE o.scope=c.scope AND o.entity_kind='study_open' AND o.action='import' AND o.sync_retired=0 "
    "AND coalesce(json_extract(o.sync_receipt,'$.status'),'') IN ('','applied') "
    "AND json_extract(o.payload,'$.cardId')=c.id AND json_extract(o.payload,'$.deckId')=d.id) "
    "WHERE c.scope=?1 AND c.id=?2 AND d.id=?3 AND d.installer_digest IS NULL "
    "AND card_save.action IN ('create','update') "
    "AND coalesce(json_extract(card_save.sync_receipt,'$.status'),'') IN ('','applied') "
    "AND EXISTS(SELECT 1 FROM json_each(c.recall_items) q "
    "WHERE (coalesce(json_extract(q.value,'$.clientKey'),json_extract(q.value,'$.id'))=?4 "
    "OR coalesce(json_extract(q.value,'$.clientKey'),json_extract(q.value,'$.id'))=("
    "SELECT server_id FROM local_sync_id_mappings m WHERE m.scope=c.scope AND m.card_id=c.id AND m.client_key=?4)) "
    "AND json_extract(q.value,'$.isActive') IS NOT 0 "
    "AND json_extract(q.value,'$.prompt')=?5 AND json_extract(q.value,'$.answer')=?6 "
    "AND coalesce(json_extract(q.value,'$.context.kind'),'card')=json_extract(?7,'$.kind') "
    "AND json_extract(q.value,'$.context.nodeId') IS json_extract(?7,'$.nodeId') "
    "AND json_extract(q.value,'$.context.groupId') IS json_extract(?7,'$.groupId')) "
    "AND NOT EXISTS(SELECT 1 FROM local_material_access a WHERE a.scope=c.scope AND a.deck_id=d.id) "
    "AND NOT EXISTS(SELECT 1 FROM local_offline_exclusions e WHERE e.scope=c.scope AND e.deck_id=d.id) "
    "AND NOT EXISTS(SELECT 1 FROM local_sync_card_tombstones t WHERE t.scope=c.scope AND t.card_id=c.id) "
    "AND (?8=d.id OR EXISTS(SELECT 1 FROM local_card_refs r "
    "WHERE r.scope=c.scope AND r.deck_id=?8 AND r.card_id=c.id))";

// A session begun in the installation profile goes on with its own items after the device connected to an account.
Result<std::optional<Items>> resume_installation(sql::Connection& connection, std::int64_t scope, const Query& query,
                                                 const std::optional<std::string>& item) {
    // The installation profile refuses program queries, so there can be no such session to carry
    // over.
    if (query.program_participation_id) return std::nullopt;
    TRY_LET(const auto stored, connection.first_text("SELECT candidates FROM local_installation_review_sessions "
                                                     "WHERE scope=? AND session_key=?",
                                                     scope, query.key()));
    // Null tells `select` to go on to the account's sources, while a list, even an empty one, is
    // the final answer.
    if (!stored) return std::nullopt;
    TRY_LET(const Json candidates, Json::parse(*stored));
    if (!candidates.is_array()) return std::unexpected(LibraryError::Storage);

    Items items;
    for (const Json& candidate : *candidates.items()) {
        // Without a client key a candidate cannot be matched to a recall item of the card, so it
        // is passed over.
        if ((item && candidate["id"] != Json(*item)) || !candidate["_clientKey"].is_string()) continue;
        // The arguments follow ?1 to ?8 of `carried_card`. Prompt and answer must be equal to the
        // card's present ones, but of the context only kind, node and group are compared, a
        // missing kind on the card counting as 'card'. The last argument is the deck that was
        // reviewed, which may hold the card by reference only.
        TRY_LET(const auto found,
                connection.row<std::int64_t, std::int64_t>(
                    carried_card, scope, text(candidate["cardId"]), text(candidate["sourceDeckId"]),
                    text(candidate["_clientKey"]), text(candidate["prompt"]), text(candidate["answer"]),
                    candidate["context"].dump(), text(candidate["deckId"])));
        if (!found) continue;
        const auto& [card_save, opened] = *found;
        // The candidate goes on as it was stored, including the revision it was asked with. Just
        // the two sequences are set from the present outbox.
        Json kept = candidate;
        kept.set("_cardSequence", card_save);
        kept.set("studySequence", opened);
        items.push_back(kept.dump());
    }
    if (!items.empty()) return items;
    // Once none of its questions is left as it was, those that the account has count.
    if (!item) return std::nullopt;
    // The wanted item is gone, so this looks whether the session has any other left. If one of
    // three candidates is unchanged and a changed one is asked for, the result is an empty list,
    // which the answer reports as a conflict instead of falling back to the account's records. The
    // inner call has no item and therefore cannot recurse again.
    TRY_LET(const auto others, resume_installation(connection, scope, query, std::nullopt));
    return others ? std::optional(Items()) : std::nullopt;
}

Result<Items> select_records(sql::Connection& connection, std::int64_t scope, const Query& query,
                             const std::optional<std::string>& item) {
    TRY_LET(const auto records, reviewed_records(connection, scope, query, item));
    Items items;
    items.reserve(records.list.size());
    for (const Record& record : records.list) items.push_back(record.item());
    return items;
}

// The one spelling of a value, which its digest is made of.
Result<std::string> compact(std::string_view written) {
    const bool plain = written.starts_with('"') && written.find('\\') == std::string_view::npos;
    if (plain || written == whole_card) return std::string(written);
    TRY_LET(const Json value, Json::parse(written));
    return value.dump();
}

// What a recall asks, each part in its one spelling.
struct Question {
    std::string prompt, answer, context;

    // The digest covers the text of a JSON array: prompt "A", answer "B" and context C give
    // ["A","B",C]. Changing the order, the separators or the spelling of a part would change the
    // revision of every question.
    std::string revision() const { return store::fingerprint("[" + prompt + "," + answer + "," + context + "]"); }
};

// A part that cannot be parsed fails the whole selection, not just its own question.
Result<Question> question_of(const Recall& recall) {
    Question question;
    TRY_LET(question.prompt, compact(recall.prompt));
    TRY_LET(question.answer, compact(recall.answer));
    TRY_LET(question.context, compact(recall.context));
    return question;
}

// Adds the recall items of the card in the row: all of them, or the one with the given id. Like the answers, they are
// put together from the text of the card's document.
Result<void> add_recall_items(Items& items, const sql::Statement& card, const std::optional<std::string>& deck,
                              const std::optional<std::string>& item) {
    // This is a view into the current row, so whatever is needed from it has to be in `items`
    // before the caller steps to the next one.
    TRY_LET(const std::string_view written, card.view(4));
    // A cheap test that spares splitting up cards which do not hold the id at all. A hit may lie
    // in some other member, so the ids are still compared exactly below.
    if (item && written.find(*item) == std::string_view::npos) return {};
    std::vector<Recall> recalls = asked_recalls(written);
    if (item) {
        // The ids in `recalls` are still JSON text with their quotes, so the wanted id is written
        // the same way before comparing.
        const std::string wanted = Json(*item).dump();
        std::erase_if(recalls, [&](const Recall& recall) { return recall.id != wanted; });
    }
    if (recalls.empty()) return {};
    // Together with the query's order by card id this fixes the order of the queue, whatever order
    // the items have within the card.
    std::ranges::sort(recalls, {}, &Recall::id);

    std::array<std::string, 4> written_columns;
    // Columns 0 to 3 are quoted and escaped once for the card and then reused for each of its
    // items.
    for (int i = 0; i < 4; ++i) {
        TRY_LET(const std::string_view value, card.view(i));
        append_json_string(written_columns[static_cast<std::size_t>(i)], value);
    }
    // The names follow the column order of `OPENED_CARDS`. Reordering the columns there would mix
    // up ids and titles without any error.
    const auto& [card_id, card_title, own_deck, deck_title] = written_columns;
    // A card owned by deck A and referred to from deck B gives `deckId` B and `sourceDeckId` A
    // when B is reviewed. Without a deck in the query both are the owning deck.
    const std::string reviewed_deck = deck ? Json(*deck).dump() : own_deck;
    for (const Recall& recall : recalls) {
        TRY_LET(const Question question, question_of(recall));
        items.push_back(JsonRecord()
                            .add_raw("_clientKey", recall.client_key)
                            .add_raw("answer", question.answer)
                            .add_raw("cardId", card_id)
                            .add_raw("cardTitle", card_title)
                            .add_raw("context", question.context)
                            .add_raw("deckId", reviewed_deck)
                            .add_raw("deckTitle", deck_title)
                            .add_raw("history", "[]")
                            .add_raw("id", recall.id)
                            .add_raw("prompt", question.prompt)
                            .add("recallRevision", question.revision())
                            .add_raw("sourceDeckId", own_deck)
                            .add_raw("state", new_state)
                            .text());
    }
    return {};
}

}  // namespace

// Keeps, for this connection, which cards each study run has opened, so that the JSON of a run is
// read again only when its revision changes. Temporary tables end with the connection, so the
// first call on a new one reads all runs of the scope.
Result<void> remember_opened_cards(sql::Connection& connection, std::int64_t scope) {
    TRY(connection.run("CREATE TEMP TABLE IF NOT EXISTS studied_runs(scope INTEGER,run TEXT,revision INTEGER,"
                       "PRIMARY KEY(scope,run)) WITHOUT ROWID"));
    // The key has the card ahead of the run because the queue looks up by card. The index below
    // serves the deletion by run.
    TRY(connection.run("CREATE TEMP TABLE IF NOT EXISTS opened_cards(scope INTEGER,run TEXT,card TEXT,"
                       "PRIMARY KEY(scope,card,run)) WITHOUT ROWID"));
    TRY(connection.run("CREATE INDEX IF NOT EXISTS temp.opened_in_run ON opened_cards(scope,run)"));
// `IS NOT` also holds when one side is null, so a run that was never noted counts as changed. With
// `!=` the comparison would be null and new runs would be missed.
#define CHANGED_RUNS                                                                                                   \
    "SELECT w.id FROM local_learning_study_work w LEFT JOIN studied_runs s ON s.scope=w.scope AND s.run=w.id "         \
    "WHERE w.scope=?1 AND s.revision IS NOT w.revision"
    TRY_LET(const auto changed, connection.first_text(CHANGED_RUNS, scope));
    if (!changed) return {};
    // The old cards go first, as a new revision may no longer have them opened. A run noted at
    // revision 2 and now at 3 is cleared, read again and then noted at 3.
    TRY(connection.run("DELETE FROM opened_cards WHERE scope=?1 AND run IN (" CHANGED_RUNS ")", scope));
    // A card opened twice in one run would break the primary key, hence `OR IGNORE`.
    TRY(connection.run("INSERT OR IGNORE INTO opened_cards SELECT w.scope,w.id,json_extract(item.value,'$.cardId') "
                       "FROM local_learning_study_work w,json_each(w.run,'$.items') item "
                       "WHERE w.scope=?1 AND w.id IN (" CHANGED_RUNS ") "
                       "AND json_extract(item.value,'$.openedAt') IS NOT NULL "
                       "AND json_extract(item.value,'$.cardId') IS NOT NULL",
                       scope));
    // Noting the revisions must come last: the two statements above each work out the changed runs
    // anew and would find none after this.
    TRY(connection.run("INSERT OR REPLACE INTO studied_runs SELECT scope,id,revision FROM local_learning_study_work "
                       "WHERE scope=?1",
                       scope));
#undef CHANGED_RUNS
    return {};
}

// Splits the text of a card's recall items without building a document, leaving each member as raw
// JSON, strings with their quotes.
std::vector<Recall> asked_recalls(std::string_view written) {
    std::vector<Recall> recalls;
    for (JsonParts recall(written); recall.next();) {
        const auto [active, id, prompt, answer, context, client_key] =
            written_members(recall.value(), {"isActive", "id", "prompt", "answer", "context", "clientKey"});
        // Only an explicit false leaves an item out, as `IS NOT 0` does in `carried_card`.
        if (active == "false") continue;
        // A null context means that the whole card is asked, and gets the same text as if that
        // were written out, so both lead to the same revision.
        recalls.push_back({id, prompt, answer, context == "null" ? whole_card : context, client_key});
    }
    return recalls;
}

Result<Items> select_installation(sql::Connection& connection, std::int64_t scope, const Query& query,
                                  const std::optional<std::string>& item) {
    if (query.program_participation_id) return std::unexpected(LibraryError::Forbidden);
    std::optional<std::string> deck = query.deck_id;
    std::optional<std::set<std::string, std::less<>>> route_cards;
    if (query.route_id) {
        TRY_LET(const auto route, installation::definition(connection, scope, *query.route_id));
        if (!route) return std::unexpected(LibraryError::Missing);
        // The route's own deck counts only if the query names none.
        if (!deck) deck = route->deck_id;
        // A route without a list of items leaves `route_cards` unset and restricts nothing, while
        // an empty list gives an empty set that lets no card through.
        if (const Json::Array* items = route->learning["study"]["route"]["items"].items()) {
            route_cards.emplace();
            for (const Json& part : *items) route_cards->emplace(part["cardId"].text());
        }
    }

    // Must run before the query below is prepared, since it creates and fills the `opened_cards`
    // table that the query reads.
    TRY(remember_opened_cards(connection, scope));
// The join with the study work matters: `opened_cards` keeps the rows of runs that have since been
// deleted, and without the join their cards would still count as opened. A null ?2 matches every
// card.
#define OPENED_CARDS                                                                                                   \
    "SELECT c.id,c.title,c.deck_id,d.title,coalesce(c.recall_items,'[]') FROM local_cards c "                          \
    "JOIN local_decks d ON d.scope=c.scope AND d.id=c.deck_id "                                                        \
    "WHERE c.scope=?1 AND d.installer_digest IS NULL AND (?2 IS NULL OR c.id=?2) "                                     \
    "AND EXISTS(SELECT 1 FROM opened_cards o JOIN local_learning_study_work w ON w.scope=o.scope AND w.id=o.run "      \
    "WHERE o.scope=c.scope AND o.card=c.id) "
    std::vector<sql::Value> values{scope, query.card_id ? sql::Value(*query.card_id) : sql::Null{}};
    // Only the statement with a deck has a ?3, so the value is bound just for that one.
    if (deck) values.emplace_back(*deck);
    // A deck's queue has the cards it owns and those it refers to. `UNION ALL` may name a card
    // twice, but within `IN` that still yields one row.
    TRY_LET(auto row,
            connection.query(deck ? OPENED_CARDS
                                 "AND c.id IN (SELECT id FROM local_cards WHERE scope=?1 AND deck_id=?3 "
                                 "UNION ALL SELECT card_id FROM local_card_refs WHERE scope=?1 AND deck_id=?3) "
                                 "ORDER BY c.id"
                                  : OPENED_CARDS "ORDER BY c.id",
                             values));
#undef OPENED_CARDS
    Items items;
    while (true) {
        TRY_LET(const bool found, row.step());
        if (!found) return items;
        TRY_LET(const std::string_view card, row.view(0));
        if (route_cards && !route_cards->contains(card)) continue;
        TRY(add_recall_items(items, row, deck, item));
    }
}

// A program has a queue of its own, which comes with it and grows with what the learner does there.
static Result<Items> select_program(sql::Connection& connection, std::int64_t scope, const std::string& participation,
                                    const std::optional<std::string>& item) {
    TRY_LET(const Json program, program::view(connection, scope, participation));
    const Json& queue = program["reviewQueue"];
    // A null queue is reported as something to download, not as an empty queue with nothing to
    // review.
    if (queue.is_null()) return std::unexpected(LibraryError::ReviewDownload);
    // Only version 1 of both is understood here. Another or an absent version stops before any
    // state is read.
    if (queue["versions"]["algorithm"] != Json(1) || queue["versions"]["parameters"] != Json(1)) {
        return std::unexpected(LibraryError::ReviewUpgrade);
    }
    const Json& cycle = program["route"]["cycle"]["id"];
    // Each review state in the queue becomes an item if its card is downloaded with the program,
    // still lies in the same deck at the same editor revision, is neither withdrawn nor deleted
    // and has no unsettled change. The recall item is matched by server id, or by its id without
    // one. History gathers the queue's own review events for that item, and the wrapping `json`
    // calls keep nested values from turning into strings. Items come in the order of the queue's
    // entries.
    return connection.rows<std::string>(
        "SELECT json_object('answer',json_extract(item.value,'$.answer'),'cardId',c.id,'cardTitle',c.title,"
        "'context',json(coalesce(json_extract(item.value,'$.context'),'{\"kind\":\"card\"}')),"
        "'deckId',c.deck_id,'deckTitle',d.title,'history',json((SELECT json_group_array("
        "json(json_extract(e.value,'$.data'))) FROM json_each(?3,'$.entries') e"
        " WHERE json_extract(e.value,'$.kind')='review_event'"
        " AND json_extract(e.value,'$.data.recallItemId')=json_extract(s.value,'$.id'))),"
        "'id',json_extract(s.value,'$.id'),'programQueueCycleId',?5,"
        "'prompt',json_extract(item.value,'$.prompt'),"
        "'recallRevision',json_extract(s.value,'$.data.recallRevision'),'sourceDeckId',c.deck_id,"
        "'state',json_extract(s.value,'$.data.state')) FROM json_each(?3,'$.entries') s"
        " JOIN local_cards c ON c.scope=?1 AND c.id=json_extract(s.value,'$.data.cardId')"
        " JOIN local_decks d ON d.scope=c.scope AND d.id=c.deck_id"
        " JOIN local_download_members m ON m.scope=c.scope AND m.deck_id=?2 AND m.kind='card'"
        " AND m.entity_id=c.id"
        " JOIN json_each(c.recall_items) item"
        " ON coalesce(json_extract(item.value,'$.serverId'),json_extract(item.value,'$.id'))="
        "json_extract(s.value,'$.id')"
        " WHERE json_extract(s.value,'$.kind')='review_state'"
        " AND (?4 IS NULL OR json_extract(s.value,'$.id')=?4)"
        " AND c.deck_id=json_extract(s.value,'$.data.sourceDeckId')"
        " AND c.canonical_editor_revision=json_extract(s.value,'$.data.editorRevision')"
        " AND NOT " CARD_WITHDRAWN " AND NOT " CARD_DELETED
        " AND NOT EXISTS(SELECT 1 FROM local_outbox o WHERE o.scope=c.scope AND o.entity_kind='card'"
        " AND o.entity_id=c.id AND " IS_UNSETTLED ") ORDER BY s.key",
        scope, participation, queue.dump(), item, cycle.is_string() ? std::optional(*cycle.string()) : std::nullopt);
}

// One watermark row with any number other than 1 is enough. `EXISTS` gives 0 or 1, so a scope
// without rows needs no upgrade.
Result<bool> needs_upgrade(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(const auto newer, connection.first_integer("SELECT EXISTS(SELECT 1 FROM local_review_watermark "
                                                       "WHERE scope=? AND (algorithm!=1 OR parameters!=1))",
                                                       scope));
    return newer == 1;
}

Result<Items> select(sql::Connection& connection, std::int64_t scope, const Query& query,
                     const std::optional<std::string>& item) {
    // An invalid query is turned away before any source is read or any temporary table touched.
    TRY(query.validate());
    TRY_LET(const bool installation, installation::owns_scope(connection, scope));
    if (installation) return select_installation(connection, scope, query, item);

    // Comes ahead of the version check, so a session carried over can still be finished when the
    // account's records need an upgrade. An empty list also ends here.
    TRY_LET(auto carried, resume_installation(connection, scope, query, item));
    if (carried) return std::move(*carried);
    // Covers both remaining sources, as the program's queue and the records belong to the account.
    TRY_LET(const bool newer, needs_upgrade(connection, scope));
    if (newer) return std::unexpected(LibraryError::ReviewUpgrade);
    if (query.program_participation_id) {
        return select_program(connection, scope, *query.program_participation_id, item);
    }
    return select_records(connection, scope, query, item);
}

}  // namespace library::review
