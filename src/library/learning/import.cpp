#include <iterator>
#include <set>

#include "base/identifier.h"
#include "library/learning/internal.h"

// The server owns the learning records. A deck's copy of them arrives page by page and is swapped in whole with the
// last page, so that no reader ever sees half of it.
namespace library::learning {
namespace {

constexpr std::size_t largest_page = 10;

LibraryError invalid_page() { return LibraryError::invalid("Некорректная страница учебных данных."); }

bool valid_page(const Stage& request) {
    const Page& page = request.page;
    const auto count = static_cast<std::int64_t>(page.changes.size());
    std::int64_t end = 0;
    return page.version == 1 && page.deck_id == request.id && valid_id(request.id) && request.after >= 0 &&
           page.position >= 0 && !page.snapshot_token.empty() && !page.cursor.empty() && !page.timezone.empty() &&
           page.changes.size() <= largest_page && (count > 0 || !page.has_more) &&
           !__builtin_add_overflow(request.after, count, &end) && end == page.offset;
}

// Continues the deck's import, or starts one with its first page.
Result<void> continue_import(sql::Connection& connection, std::int64_t scope, const Stage& request) {
    const Page& page = request.page;
    TRY_LET(const auto running,
            connection.row<std::string, std::string, std::int64_t>(
                "SELECT token,cursor,next_offset FROM local_learning_bootstrap WHERE scope=? AND deck_id=?", scope,
                request.id));
    if (running) {
        const auto& [token, cursor, next] = *running;
        if (token != page.snapshot_token || cursor != page.cursor || next != request.after) {
            return std::unexpected(LibraryError::Conflict);
        }
        return {};
    }
    if (request.after != 0) return std::unexpected(LibraryError::Conflict);
    TRY(connection.run("INSERT INTO local_learning_bootstrap VALUES (?,?,?,?,0)", scope, request.id,
                       page.snapshot_token, page.cursor));
    return {};
}

Result<void> finish_import(sql::Connection& connection, std::int64_t scope, const std::string& deck, const Page& page) {
    TRY(connection.run("INSERT INTO local_learning_coverage VALUES (?,?,?,?,?,?) ON CONFLICT(scope,deck_id) "
                       "DO UPDATE SET cursor=excluded.cursor, position=excluded.position, "
                       "timezone=excluded.timezone, extended_test_history=excluded.extended_test_history",
                       scope, deck, page.cursor, page.position, page.timezone, page.extended_test_history));
    // It is the account's, and other decks may not be read again for long.
    TRY(connection.run("UPDATE local_learning_coverage SET timezone=?1 WHERE scope=?2 AND timezone!=?1", page.timezone,
                       scope));
    if (page.review_versions) {
        TRY(connection.run("INSERT INTO local_review_coverage(scope,deck_id,algorithm,parameters,eligibility) "
                           "VALUES (?,?,?,?,?) ON CONFLICT(scope,deck_id) DO UPDATE SET "
                           "algorithm=excluded.algorithm,parameters=excluded.parameters, "
                           "eligibility=excluded.eligibility",
                           scope, deck, page.review_versions->algorithm, page.review_versions->parameters,
                           page.review_versions->eligibility));
    } else {
        TRY(connection.run("DELETE FROM local_review_coverage WHERE scope=? AND deck_id=?", scope, deck));
    }
    TRY(connection.run("DELETE FROM local_learning_server_records WHERE scope=? AND deck_id=?", scope, deck));
    TRY(connection.run("INSERT INTO local_learning_server_records SELECT scope,deck_id,kind,id,entry "
                       "FROM local_learning_stage WHERE scope=? AND deck_id=?",
                       scope, deck));

    TRY(settle_unknown_ratings(connection, scope, deck));

    // Local work goes once the imported records hold all of it; whatever the server hasn't applied yet stays.
    for (const auto& [table, kind] :
         {std::pair("local_learning_test_work", "test_session"), std::pair("local_learning_study_work", "study_run")}) {
        TRY(connection.run(std::string("DELETE FROM ") + table +
                               " AS w WHERE scope=?1 AND deck_id=?2 AND NOT EXISTS (SELECT 1 FROM local_outbox o "
                               "WHERE o.scope=w.scope AND o.entity_kind=?4 AND o.entity_id=w.id AND o.sync_retired=0 "
                               "AND (coalesce(json_extract(o.sync_receipt,'$.status'),'')!='applied' "
                               "OR coalesce(json_extract(o.sync_receipt,'$.revision'),0)>?3))",
                           scope, deck, page.position, kind));
    }
    return reset_bootstrap(connection, scope, deck);
}

}  // namespace

Result<Json> bootstrap_state(sql::Connection& connection, std::int64_t scope, const std::string& deck) {
    TRY_LET(const auto state, connection.first_text("SELECT json_object('token',token,'offset',next_offset) "
                                                    "FROM local_learning_bootstrap WHERE scope=? AND deck_id=?",
                                                    scope, deck));
    if (!state) return Json();
    TRY_LET(Json answer, Json::parse(*state));
    return answer;
}

Result<void> reset_bootstrap(sql::Connection& connection, std::int64_t scope, const std::string& deck) {
    TRY(connection.run("DELETE FROM local_learning_bootstrap WHERE scope=? AND deck_id=?", scope, deck));
    return {};
}

Result<void> stage(sql::Connection& connection, std::int64_t scope, const Stage& request) {
    const Page& page = request.page;
    if (!valid_page(request)) return std::unexpected(invalid_page());

    static const std::string deck_is_ready = "SELECT EXISTS(SELECT 1 FROM (" + ready_decks + ") WHERE deck_id=?2)";
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    TRY_LET(const auto ready, connection.first_integer(deck_is_ready, scope, request.id));
    if (ready != 1) {
        TRY_LET(const bool awaited, look_for_ratings(connection, scope, request));
        if (!awaited) return std::unexpected(LibraryError::Conflict);
        TRY(transaction.commit());
        return {};
    }
    TRY(continue_import(connection, scope, request));

    for (const Json& record : page.changes) {
        if (!valid_record(record, page.review_versions.has_value())) return std::unexpected(invalid_page());
        TRY(connection.run("INSERT INTO local_learning_stage VALUES (?,?,?,?,?)", scope, request.id,
                           record["kind"].text(), record["id"].text(), record.dump()));
    }
    if (page.has_more) {
        TRY(connection.run("UPDATE local_learning_bootstrap SET next_offset=? WHERE scope=? AND deck_id=?", page.offset,
                           scope, request.id));
    } else {
        TRY(finish_import(connection, scope, request.id, page));
    }
    TRY(transaction.commit());
    return {};
}

// The server counts every change of a workspace, and tells only how far learning has come in all of it. Where each
// number since then belongs to a change that is known here, the decks that none of them reaches have nothing new. One
// unknown number, and every deck is asked about, as before.
Result<void> skip_untouched_decks(sql::Transaction& transaction, std::int64_t scope, std::int64_t position,
                                  const std::vector<Json>& changes) {
    constexpr std::int64_t most_changes = 2000;
    constexpr std::size_t full_page = 10;  // more may follow, also of the same number
    TRY_LET(const auto known,
            transaction->first_integer("SELECT max(position) FROM (SELECT position FROM local_learning_watermark"
                                       " WHERE scope=?1 UNION ALL SELECT position FROM local_review_watermark"
                                       " WHERE scope=?1)",
                                       scope));
    if (!known || position <= *known || position - *known > most_changes || changes.size() >= full_page) return {};

    std::set<std::int64_t> explained;
    Json touched = Json::array();
    const auto explain = [&](std::int64_t revision, std::string_view deck) {
        if (revision <= *known || revision > position || deck.empty()) return;
        explained.insert(revision);
        touched.push_back(deck);
    };
    for (const Json& change : changes) explain(change["revision"].integer().value_or(0), change["deckId"].text());
    // Answered operations are the newest of the queue, but for those that were written meanwhile. A program counts as a
    // deck that holds all of its own.
    TRY_LET(const auto own, transaction->rows<std::int64_t, std::string, std::string>(
                                "SELECT json_extract(sync_receipt,'$.revision'),"
                                "coalesce(CASE WHEN entity_kind IN ('deck','program_learning') THEN entity_id END,"
                                "json_extract(payload,'$.deckId'),json_extract(payload,'$.bundle.deckId'),''),"
                                "coalesce(json_extract(payload,'$.sourceDeckId'),'') FROM local_outbox"
                                " WHERE scope=?1 AND sequence>(SELECT max(sequence) FROM local_outbox)-?2"
                                " AND json_extract(sync_receipt,'$.status')='applied'"
                                " AND json_extract(sync_receipt,'$.revision')>?3",
                                scope, 2 * most_changes, *known));
    for (const auto& [revision, deck, source] : own) {
        explain(revision, deck);
        explain(revision, source);
    }
    if (std::ssize(explained) != position - *known) return {};

    // What happens to a card concerns its own deck and every selection that holds it. The account's plan decides of
    // which tests the server tells the answers.
    TRY(transaction->run(
        "WITH touched(id) AS (SELECT value FROM json_each(?4)),"
        "sources(id) AS (SELECT id FROM touched UNION SELECT m.entity_id FROM touched t"
        " CROSS JOIN local_download_members m ON m.scope=?1 AND m.deck_id=t.id AND m.kind='deck'),"
        "reached(id) AS (SELECT id FROM sources UNION SELECT m.deck_id FROM sources s"
        " CROSS JOIN local_download_members m ON m.scope=?1 AND m.kind='deck' AND m.entity_id=s.id"
        " UNION SELECT r.deck_id FROM local_learning_history_access h JOIN local_learning_server_records r"
        " ON r.scope=h.scope AND r.kind='test_session' AND r.id=h.latest_id"
        " WHERE h.scope=?1 AND json_type(r.entry,'$.data.snapshot')='null')"
        " UPDATE local_learning_coverage AS c SET position=?3 WHERE scope=?1 AND position>=?2"
        " AND position<?3 AND deck_id NOT IN (SELECT id FROM reached) AND NOT EXISTS(SELECT 1"
        " FROM local_learning_history_access h WHERE h.scope=?1 AND h.extended_history!=c.extended_test_history)",
        scope, *known, position, touched.dump()));
    return {};
}

}  // namespace library::learning
