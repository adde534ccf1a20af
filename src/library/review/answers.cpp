/*
 * Records a rating as an entry in the outbox, and finds recorded answers again for program
 * checkpoints. `commit` first tests the request by itself with `fits`, then opens a transaction
 * and reads the item, its session and any earlier receipt of the same operation afresh. Only if
 * these agree with the basis does `rating_event` build the payload, which is queued together with
 * the session and a raised workspace revision. Whatever no longer agrees ends as a conflict before
 * the transaction is committed.
 */
#include <algorithm>
#include <array>

#include "base/identifier.h"
#include "library/installation.h"
#include "library/learning.h"
#include "library/queue.h"
#include "library/review/internal.h"
#include "library/workspace.h"
#include "store/fingerprint.h"

// An answer is recorded only if it still fits what the learner was shown. The basis says when, on which device and
// for which state of the item the answer was prepared; a second window, or a request sent twice, can't rate again.
namespace library::review {
namespace {

constexpr std::int64_t longest_answer = 60;  // seconds between basis and answer

struct Device {
    std::string id;
    std::int64_t earliest = 0;  // no answer can be older than the lease
    Json lease;
};

Result<Device> answering_device(const Context& context, bool installation) {
    // The installation profile needs no account: the workspace id serves as its device id, and
    // with 0 as the earliest time no lease narrows what `fits` accepts.
    if (installation) return Device{context.workspace_id, 0, {}};
    if (!context.account) return std::unexpected(LibraryError::Forbidden);
    return Device{context.account->device_id, context.account->issued_at, context.account->lease};
}

bool fits(const Commit& answer, const Context& context, const Device& device) {
    static constexpr std::array<std::string_view, 4> ratings = {"again", "hard", "good", "easy"};
    // At time 1000 a basis from 940 fits, but not one from 939 or 1001. `rating_event` later takes
    // the time from the basis without asking whether it is there, so this test has to come first.
    const std::optional<std::int64_t> utc = answer.basis["utc"].integer();
    return utc && *utc >= 0 && *utc >= device.earliest && *utc <= context.current_time &&
           context.current_time - *utc <= longest_answer && context.can_edit && valid_operation_id(answer.operation) &&
           valid_operation_id(answer.session) && std::ranges::find(ratings, answer.rating) != ratings.end() &&
           answer.basis["deviceId"] == Json(device.id) && answer.basis["reviewState"]["version"].is_integer();
}

// The newest state that the server is known to have: from its record or from its receipts of earlier answers.
std::optional<std::int64_t> base_version(const Json& item) {
    // With state version 4 and receipts for 5 and 6 the answer is 6. If neither record nor
    // receipts have a version there is none, and `commit` refuses the answer.
    std::optional<std::int64_t> newest = item["state"]["version"].integer();
    for (const Json& action : *item["actions"].items()) {
        const auto version = action["sync"]["review"]["state"]["version"].integer();
        if (version && (!newest || *version > *newest)) newest = version;
    }
    return newest;
}

// Since when the server hasn't seen the answers to this item.
std::int64_t timeline_start(const Json& item, std::int64_t utc) {
    for (const Json& action : *item["actions"].items()) {
        // For an answer at 1000, with unsent ones at 900 and 950 and one at 800 that has a `sync`,
        // the timeline starts at 900. Without unsent answers it starts at the answer itself.
        const auto at = action["actionUtc"].integer();
        if (action["sync"].is_null() && at && *at >= 0) utc = std::min(utc, *at);
    }
    return utc;
}

}  // namespace

std::string signed_recall_revision(const Json& item) {
    const Json& context = item["context"];
    const std::string kind(context["kind"].is_string() ? context["kind"].text() : "card");
    // Every kind other than group and node gets a null target, but the array keeps its four
    // places. The order and the exact text matter, because the hash is taken over them.
    const Json target = kind == "group" ? context["groupId"] : kind == "node" ? context["nodeId"] : Json();
    const std::string text = Json::array({item["prompt"], item["answer"], kind, target}).dump();

    // The server hashes the text in pure ASCII: slashes escaped, everything else as UTF-16 units.
    std::string ascii;
    const auto append_unit = [&](unsigned unit) {
        static constexpr char digits[] = "0123456789abcdef";
        ascii += "\\u";
        for (int shift = 12; shift >= 0; shift -= 4) ascii += digits[(unit >> shift) & 15];
    };
    for (std::size_t i = 0; i < text.size();) {
        const auto byte = static_cast<unsigned char>(text[i]);
        // The text is JSON already, with its quotes and backslashes escaped, so ASCII passes as it
        // is. Only the slash gets a backslash: a/b becomes a\/b.
        if (byte < 0x80) {
            if (byte == '/') ascii += '\\';
            ascii += static_cast<char>(byte);
            ++i;
            continue;
        }
        const std::size_t length = byte >= 0xF0 ? 4 : byte >= 0xE0 ? 3 : 2;
        unsigned point = byte & (0xFFU >> (length + 1));
        for (std::size_t k = 1; k < length && i + k < text.size(); ++k) {
            point = (point << 6) | (static_cast<unsigned char>(text[i + k]) & 0x3FU);
        }
        i += length;
        if (point >= 0x10000) {
            append_unit(0xD800 + ((point - 0x10000) >> 10));
            append_unit(0xDC00 + ((point - 0x10000) & 0x3FF));
        } else {
            append_unit(point);
        }
    }
    return store::fingerprint(ascii);
}

// What the server is told of the answer.
static Result<Json> rating_event(sql::Connection& connection, std::int64_t scope, const Commit& answer,
                                 const std::string& device, const Json& item) {
    const std::int64_t utc = *answer.basis["utc"].integer();
    Json payload{{"rating", answer.rating},
                 {"deckId", item["deckId"]},
                 {"sourceDeckId", item["sourceDeckId"]},
                 {"recallRevision", item["recallRevision"]},
                 {"sessionId", answer.session},
                 {"actionUtc", utc},
                 {"timelineFromUtc", timeline_start(item, utc)},
                 {"algorithmVersion", 1},
                 {"parametersVersion", 1},
                 {"deviceId", device},
                 {"deviceSequence", answer.basis["deviceSequence"]}};
    if (item["_cardSequence"].is_number()) {
        payload.set("_question", Json{{"cardId", item["cardId"]}, {"clientKey", item["_clientKey"]}});
        payload.set("_signedRecallRevision", signed_recall_revision(item));
    }
    if (answer.query.program_participation_id) {
        payload.set("programParticipationId", *answer.query.program_participation_id);
        payload.set("programQueueCycleId", item["programQueueCycleId"]);
    } else {
        // The queue wasn't a program's, but the deck may still belong to one. The answer then
        // names that participation and is marked as a deck review, without a queue cycle.
        TRY_LET(const auto program, learning::program_for_deck(connection, scope, std::string(item["deckId"].text())));
        if (program) {
            payload.set("programParticipationId", *program);
            payload.set("programDeckReview", true);
        }
    }
    return payload;
}

Result<Json> commit(sql::Connection& connection, std::int64_t scope, const Context& context, const Commit& answer) {
    TRY_LET(const bool installation, installation::owns_scope(connection, scope));
    TRY_LET(const Device device, answering_device(context, installation));
    if (!fits(answer, context, device)) return std::unexpected(LibraryError::Conflict);

    // Takes the write lock before anything is read. Otherwise another connection could change the
    // item, the session or the outbox between the comparisons below and the writing.
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    TRY_LET(auto earlier, saved(connection, scope, answer.query, answer.operation));
    if (earlier) {
        // The same operation sent again gets its first receipt back and queues nothing. If it
        // names another item or rating, it isn't a repetition and is refused.
        if ((*earlier)["recallItemId"] != Json(answer.id) || (*earlier)["rating"] != Json(answer.rating)) {
            return std::unexpected(LibraryError::Conflict);
        }
        return std::move(*earlier);
    }

    TRY_LET(const Items items, select(connection, scope, answer.query, answer.id));
    if (items.empty()) return std::unexpected(LibraryError::Conflict);
    TRY_LET(const Json item, last_enriched(connection, scope, items));
    const Json& cycle = item["programQueueCycleId"];
    // The cycle comes from the item as it is now, not from the request, so the session is looked
    // up under the key of the current cycle.
    const std::string key = answer.query.key(cycle.is_string() ? std::optional(*cycle.string()) : std::nullopt);
    TRY_LET(const auto current_session, session(connection, scope, key));

    const std::optional<std::int64_t> version = base_version(item);
    // The place in the outbox that the basis counted on. If it says 41 and another edit has taken
    // 41 meanwhile, this answer is queued as 42, and the test after the queueing refuses it before
    // the commit.
    const std::optional<std::int64_t> expected_sequence = answer.basis["deviceSequence"].integer();
    // By value: the page writes 3.0 as 3.
    if ((current_session && *current_session != answer.session) || !same_value(answer.basis["item"], item) ||
        !version || !expected_sequence) {
        return std::unexpected(LibraryError::Conflict);
    }

    TRY_LET(Json payload, rating_event(connection, scope, answer, device.id, item));
    if (!installation) payload.set("lease", device.lease);
    // Besides being the reply, this is stored with the entry. A repetition is compared by
    // `recallItemId` and `rating`, so those names have to stay as they are read above.
    const Json receipt{{"id", answer.operation},
                       {"recallItemId", answer.id},
                       {"rating", answer.rating},
                       {"reviewedAt", answer.result["reviewedAt"]},
                       {"reviewState", answer.result["reviewState"]}};

    // Entries that this one has to come after, as far as the item names them. Fields that hold no
    // integer are passed over, so the list may be empty.
    std::vector<std::int64_t> depends_on;
    for (const char* before : {"studySequence", "_cardSequence"}) {
        if (const auto sequence = item[before].integer()) depends_on.push_back(*sequence);
    }
    // Written once, so that the hash belongs to the very text that is queued. The payload has to
    // be complete here, with the lease.
    const std::string payload_text = payload.dump();
    TRY_LET(const std::int64_t sequence, queue::add(transaction, scope,
                                                    {.id = answer.operation,
                                                     .entity_kind = "review_event",
                                                     .entity_id = answer.id,
                                                     .action = installation ? "import" : "rate",
                                                     .request_hash = store::fingerprint(payload_text),
                                                     .payload = payload_text,
                                                     .receipt = receipt,
                                                     .server_revision = version,
                                                     .after = std::move(depends_on)}));
    // Another edit was queued since the basis was given: the order that the device vouches for would be wrong.
    if (sequence != *expected_sequence) return std::unexpected(LibraryError::Conflict);
    // A session found under this key was compared above and is the same one, so ignoring the
    // duplicate loses nothing. The first answer in a queue without a session stores it.
    TRY(connection.run("INSERT OR IGNORE INTO local_review_sessions VALUES (?,?,?)", scope, key, answer.session));
    TRY(raise_workspace_revision(connection, scope));
    TRY(transaction.commit());
    return receipt;
}

Result<std::optional<std::int64_t>> answer_after_checkpoint(sql::Connection& connection, std::int64_t scope,
                                                            const Json& checkpoint) {
    const auto text = [&](const char* key) {
        const std::string* value = checkpoint[key].string();
        return value ? std::optional(*value) : std::nullopt;
    };
    // The server's version and due date go before those of the local receipt. An answer counts
    // only if its version is above the checkpoint's and its due date after the answer: given at
    // 1000 and due at 2000 it settles the item, due at 1000 it doesn't. Answers whose receipt has
    // a status other than applied are passed over, and the latest of the rest is taken.
    TRY_LET(auto sequence,
            connection.first_integer(
                "SELECT sequence FROM local_outbox WHERE scope=? AND entity_kind='review_event' "
                "AND entity_id=? AND sync_retired=0 AND json_extract(payload,'$.recallRevision')=? "
                "AND (sync_receipt IS NULL OR json_extract(sync_receipt,'$.status')='applied') "
                "AND coalesce(json_extract(sync_receipt,'$.review.state.version'),"
                "json_extract(receipt,'$.reviewState.version')) > ? "
                "AND unixepoch(coalesce(json_extract(sync_receipt,'$.review.state.dueAt'),"
                "json_extract(receipt,'$.reviewState.dueAt'))) > json_extract(payload,'$.actionUtc') "
                "ORDER BY sequence DESC LIMIT 1",
                scope, text("recall_id"), text("recall_revision"), checkpoint["state_version"].integer()));
    return sequence;
}

}  // namespace library::review
