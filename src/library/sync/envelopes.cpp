/*
 * Finds the next queued operation that may go to the server and turns it into the envelope that is
 * sent. Candidates are taken in the order of the outbox; each is frozen into its final text,
 * offered as frozen before, or passed over for the rest of the call. Freezing brings ids and
 * revisions up to what the server has answered so far and stores the text in the operation's row.
 * From then on that text is offered unchanged, so a repeated attempt carries the same bytes and
 * the same fingerprint.
 */
#include "library/sync/envelopes.h"

#include <algorithm>
#include <optional>
#include <string>

#include "library/installation_history.h"
#include "library/sync/card_links.h"
#include "library/sync/records.h"
#include "store/fingerprint.h"

namespace library::sync {

namespace {

// An operation whose turn it may be.
struct Candidate {
    // The members stand in the order of the columns that next_candidate selects; change the two
    // together.
    std::int64_t sequence = 0;
    std::string operation;
    std::string kind;
    std::string entity;
    std::string action;
    std::string payload;
    // Set once the operation has been frozen; the payload is then no longer used to build an
    // envelope.
    std::optional<std::string> frozen;
    // The revision noted in the row itself. The function base_revision may raise it to one that
    // the server answered later.
    std::optional<std::int64_t> base_revision;

    bool is(std::string_view other_kind, std::string_view other_action) const {
        return kind == other_kind && action == other_action;
    }
};

// An operation waits until those that it depends on are applied, or what replaced them is. A replacement that was given
// up, with its test or its deck, holds nothing back. An answer to a review question only needs to know that the server
// has heard of the card: its conflicts don't concern what was learned.
// clang-format off
constexpr std::string_view next_candidate =
    "SELECT o.sequence,o.operation_id,o.entity_kind,o.entity_id,o.action,o.payload,"
    "CAST(o.frozen_envelope AS TEXT),o.server_base_revision FROM local_outbox o"
    " WHERE o.scope=? AND o.sync_receipt IS NULL AND " IS_UNSETTLED
    " AND o.operation_id NOT IN (SELECT value FROM json_each(?))"
    " AND (? OR o.entity_kind!='study_run' OR o.action!='import')"
    " AND (? OR o.entity_kind!='test_session' OR o.action!='import')"
    " AND NOT (o.action='import' AND EXISTS(SELECT 1 FROM installation_learning_holds h"
    " WHERE h.scope=o.scope AND h.kind=o.entity_kind AND h.result_id=o.entity_id))"
    // The work in a program waits while the learner may not use it.
    " AND NOT EXISTS(SELECT 1 FROM local_program_catalog c WHERE c.scope=o.scope"
    " AND json_extract(c.summary,'$.access.allowed')=0"
    " AND +c.participation_id=json_extract(o.payload,'$.programParticipationId'))"
    " AND (o.last_sync_problem IS NOT 'program_access_changed' OR EXISTS(SELECT 1 FROM local_program_catalog c"
    " WHERE c.scope=o.scope AND c.participation_id=json_extract(o.payload,'$.programParticipationId')))"
    " AND NOT EXISTS(SELECT 1 FROM local_outbox_dependencies d JOIN local_outbox p ON p.sequence=d.depends_on"
    " LEFT JOIN local_sync_replacements l ON l.retired_sequence=p.sequence"
    " LEFT JOIN local_outbox replacement ON replacement.sequence=l.replacement_sequence"
    " WHERE d.sequence=o.sequence AND (" UNSETTLED("replacement.") " OR (" UNSETTLED("p.")
    " AND (o.entity_kind!='review_event' OR o.action='import' OR p.sync_receipt IS NULL"
    " OR json_type(o.payload,'$._signedRecallRevision')='text'))))"
    " ORDER BY o.sequence LIMIT 1";
// clang-format on

Result<std::optional<Candidate>> choose(sql::Connection& connection, std::int64_t scope, const Prepare& request,
                                        const std::vector<std::string>& skipped) {
    // Bound in the order of the question marks: scope, the operations already looked at, then the
    // two import switches. An empty list becomes [] and excludes nothing. With a switch off,
    // imports of that kind are left out of the choice, and the operations behind them can still be
    // chosen if they don't depend on them.
    return connection.row<Candidate>(next_candidate, scope, Json(Json::Array(skipped.begin(), skipped.end())).dump(),
                                     request.study_import, request.test_import);
}

// The envelope goes along as a string, since the fingerprint is taken over exactly this text;
// writing the parsed content out again could change it. Parsing serves only to read the references
// and the operation's id.
Result<Json> offer(const std::string& envelope) {
    TRY_LET(const Json content, Json::parse(envelope));
    return Json{{"assetRefs", content["payload"]["assetRefs"]},
                {"envelope", envelope},
                {"fingerprint", store::fingerprint(envelope)},
                {"operationId", content["operationId"]}};
}

// A member that is changed in place; a missing one becomes null, so that every card is sent in one form.
template <typename Change>
Result<void> change_member(Json& object, std::string_view key, Change change) {
    // The change is made to a copy that is put back only when it succeeded, so a failure leaves
    // the object as it was.
    Json value = object[key];
    TRY(change(value));
    object.set(key, std::move(value));
    return {};
}
template <typename Change>
Result<void> change_items(Json& object, std::string_view key, Change change) {
    // A value that isn't a list is put back untouched. The first item that fails ends the walk,
    // and the changes to the items before it are dropped with the copy.
    return change_member(object, key, [&](Json& list) -> Result<void> {
        if (!list.items()) return {};
        for (Json& item : *list.items()) TRY(change(item));
        return {};
    });
}

// The server knows a question by the id that it gave it, not by the one it was written under.
Result<void> map_assessment(sql::Connection& connection, std::int64_t scope, const std::string& card, Json& item) {
    // A client key takes precedence over the id: if the server has no mapping for it yet, the item
    // goes out without a serverId being set, and its id isn't used instead. Only an item without a
    // client key has an id that is already the server's.
    if (const std::string* key = item["clientKey"].string()) {
        TRY_LET(const auto server_id, connection.first_text("SELECT server_id FROM local_sync_id_mappings"
                                                            " WHERE scope=? AND card_id=? AND client_key=?",
                                                            scope, card, *key));
        if (server_id) item.set("serverId", *server_id);
    } else if (item["id"].is_string()) {
        item.set("serverId", item["id"]);
    }
    return {};
}

// The server answered an upload with an image of its own: from then on that one is named.
Result<void> map_asset(sql::Connection& connection, std::int64_t scope, const std::string& card, Json& reference) {
    const std::string handle(reference["handle"].text());
    TRY_LET(const auto image, connection.row<std::string, std::string, std::string, std::int64_t>(
                                  "SELECT a.id,a.bytes_hash,a.mime_type,a.byte_count"
                                  " FROM local_sync_asset_mappings m"
                                  " JOIN local_assets a ON a.scope=m.scope AND a.id=m.canonical_id"
                                  " WHERE m.scope=? AND m.card_id=? AND m.handle=? AND m.original_id=?",
                                  scope, card, handle, reference["assetId"].text()));
    // The mapping also names the asset it was made for. If the handle has since been given to
    // another image, nothing matches and the reference keeps naming that image.
    if (!image) return {};
    const auto& [id, hash, mime_type, byte_count] = *image;
    // The whole reference is replaced, so that hash, type and size describe the server's image and
    // not the one that was uploaded. The handle stays.
    reference = {
        {"assetId", id}, {"byteCount", byte_count}, {"bytesHash", hash}, {"handle", handle}, {"mimeType", mime_type}};
    return {};
}

Result<void> name_as_the_server_does(sql::Connection& connection, std::int64_t scope, const std::string& card,
                                     Json& payload) {
    // Three places hold questions: the recall items, the quizzes themselves and the items of each
    // quiz. All are mapped under the same card.
    const auto map = [&](Json& item) { return map_assessment(connection, scope, card, item); };
    TRY(change_member(payload, "bundle", [&](Json& bundle) -> Result<void> {
        TRY(change_items(bundle, "recallItems", map));
        return change_items(bundle, "quizzes", [&](Json& quiz) -> Result<void> {
            TRY(map(quiz));
            return change_items(quiz, "items", map);
        });
    }));
    return change_items(payload, "assetRefs",
                        [&](Json& reference) { return map_asset(connection, scope, card, reference); });
}

// The revision that the server answered to earlier work of a program, `key` naming which.
Result<std::optional<std::int64_t>> answered_revision(sql::Connection& connection, std::int64_t scope,
                                                      const Candidate& row, const char* revision, const char* key,
                                                      std::string_view id) {
    // The highest revision among earlier, applied operations of the same program that name the
    // same test or run. Both paths are parameters, so one query serves tests and notes. If there
    // are none, max() gives a single NULL and so no revision.
    TRY_LET(const auto answered,
            connection.first_integer("SELECT max(json_extract(sync_receipt,?1)) FROM local_outbox"
                                     " WHERE scope=?2 AND entity_kind='program_learning' AND entity_id=?3"
                                     " AND sequence<?4 AND json_extract(sync_receipt,'$.status')='applied'"
                                     " AND json_extract(sync_receipt,?5)=?6",
                                     revision, scope, row.entity, row.sequence, key, id));
    return answered;
}

// What was done offline goes on from what the server made of the steps before.
Result<void> continue_program(sql::Connection& connection, std::int64_t scope, const Candidate& row, Json& payload) {
    if (row.action == "test_action" && payload["sessionId"].is_string()) {
        TRY_LET(const auto answered, answered_revision(connection, scope, row, "$.program.testRevision",
                                                       "$.program.testSessionId", payload["sessionId"].text()));
        // Without an answer the payload already holds the best revision known. With one, the
        // action needs a revision of its own to compare; if it has none, the conflict ends the
        // whole call and not just this operation.
        if (!answered) return {};
        const auto own = payload["testRevision"].integer();
        if (!own) return std::unexpected(LibraryError::Conflict);
        // The larger one is taken, so an answer never sets the revision back: 3 in the payload and
        // 6 answered gives 6, while 8 and 6 stays 8.
        payload.set("testRevision", std::max(*own, *answered));
    }
    // Creating a run has no earlier revision to go on from. Unlike a test action, a later step
    // without a revision counts as 0 and takes the answered one.
    if (row.action == "notes_study" && payload["studyAction"].text() != "create") {
        TRY_LET(const auto answered, answered_revision(connection, scope, row, "$.program.notesRevision",
                                                       "$.program.notesRunId", payload["runId"].text()));
        if (answered) {
            payload.set("studyRevision", std::max(payload["studyRevision"].integer().value_or(0), *answered));
        }
    }
    return {};
}

// A creation, and an import other than that of a review event, has no base and sends null.
// Otherwise the last operation on the same entity that this one depends on is asked for its
// answer, and the answer to its replacement goes first.
Result<Json> base_revision(sql::Connection& connection, const Candidate& row) {
    if (row.action == "create") return Json();
    if (row.action == "import") return row.kind == "review_event" ? Json(0) : Json();
    TRY_LET(const auto earlier,
            connection.first_integer(
                "SELECT coalesce(json_extract(replacement.sync_receipt,'$.revision'),"
                "json_extract(p.sync_receipt,'$.revision'))"
                " FROM local_outbox_dependencies d JOIN local_outbox p ON p.sequence=d.depends_on"
                " LEFT JOIN local_sync_replacements l ON l.retired_sequence=p.sequence"
                " LEFT JOIN local_outbox replacement ON replacement.sequence=l.replacement_sequence"
                " WHERE d.sequence=? AND p.entity_kind=? AND p.entity_id=? ORDER BY p.sequence DESC LIMIT 1",
                row.sequence, row.kind, row.entity));
    // An empty optional is less than any value, so max copes with either side missing: 5 and none
    // gives 5, 5 and 7 gives 7, and none on both sides ends as 0.
    return Json(std::max(row.base_revision, earlier).value_or(0));
}

// Learning from before the account names its cards as that profile did.
bool needs_identity(const Candidate& row, const Json& payload) {
    // Imports of these four kinds need it whatever their payload holds. A rating needs it only
    // when it carries a signed recall revision, which freeze then sends under its public name.
    if (row.action == "import") {
        return row.kind == "study_run" || row.kind == "study_open" || row.kind == "review_event" ||
               row.kind == "test_session";
    }
    return row.is("review_event", "rate") && payload["_signedRecallRevision"].is_string();
}

// The envelope, or none: the operation can't be sent now, or never.
Result<std::optional<std::string>> freeze(sql::Transaction& transaction, std::int64_t scope, const Candidate& row,
                                          const Prepare& request) {
    sql::Connection& connection = transaction.connection();
    TRY_LET(Json payload, Json::parse(row.payload));
    // These members are for this device only and must not reach the envelope. The signed recall
    // revision isn't among them, because needs_identity still has to see it below.
    for (const char* own : {"_editNotBefore", "_seen", "_unseen"}) payload.erase(own);
    if (row.kind == "program_learning") TRY(continue_program(connection, scope, row, payload));
    if (row.kind == "route" && row.action != "delete") omit_null_route_requirements(payload);
    if (row.kind == "card" && row.action != "delete") {
        // Cards of a program don't go through the preparation of links. For others, links that
        // aren't ready leave the row unfrozen, so a later call can try it again.
        if (payload["programParticipationId"].is_null()) {
            TRY_LET(const bool ready, card_links::prepare(transaction, scope, row.sequence, row.entity, payload,
                                                          request.workspace_card_links));
            if (!ready) return std::nullopt;
        }
        TRY(name_as_the_server_does(connection, scope, row.entity, payload));
    }

    std::string entity = row.entity;
    if (needs_identity(row, payload)) {
        // The id under which the result was recorded may not be the one in the account. If none
        // can be found, the operation is rejected here, and prepare goes on to the next candidate.
        TRY_LET(auto known, installation_history::resolve_identity(connection, scope, row.kind, row.entity, payload));
        if (!known) {
            TRY(installation_history::reject_unmapped(transaction, row.sequence));
            return std::nullopt;
        }
        entity = std::move(*known);
        // Copied before the member is erased, then put back as recallRevision. The envelope of a
        // rating thus holds the revision once, under the name that the server reads.
        if (const Json signed_revision = payload["_signedRecallRevision"];
            row.action == "rate" && signed_revision.is_string()) {
            payload.erase("_signedRecallRevision");
            payload.set("recallRevision", signed_revision);
        }
    }
    TRY_LET(Json base, base_revision(connection, row));
    // The generation of this request becomes part of the stored text; a later request with another
    // one doesn't change it.
    const std::string envelope = Json{
        {"action", row.action},
        {"baseRevision", std::move(base)},
        {"dependsOn", Json::array()},
        {"generation", request.generation},
        {"id", entity},
        {"kind", row.kind},
        {"operationId", row.operation},
        {"payload", std::move(payload)},
        {"protocolVersion", 1}}.dump();
    // The id goes into the row together with the text, so that the two name the same entity. The
    // condition on NULL keeps a stored envelope from being overwritten. It is stored as a blob,
    // which is why next_candidate casts it to text.
    TRY(transaction->run("UPDATE local_outbox SET entity_id=?,frozen_envelope=? WHERE sequence=?"
                         " AND frozen_envelope IS NULL",
                         entity, sql::Blob{envelope}, row.sequence));
    return envelope;
}

}  // namespace

// Works on copies and puts them back only if a section had an explicit null, so a payload without
// one stays as it is and the answer is false. Requirements that are missing, or have any other
// value, are left alone.
bool omit_null_route_requirements(Json& payload) {
    Json structure = payload["structure"];
    Json sections = structure["sections"];
    if (!sections.items()) return false;
    bool changed = false;
    for (Json& section : *sections.items()) {
        const Json* requirements = section.find("requirements");
        if (!requirements || !requirements->is_null()) continue;
        section.erase("requirements");
        changed = true;
    }
    if (!changed) return false;
    structure.set("sections", std::move(sections));
    payload.set("structure", std::move(structure));
    return true;
}

Result<Json> prepare(sql::Transaction& transaction, std::int64_t scope, const Prepare& request) {
    sql::Connection& connection = transaction.connection();
    // Has to come first, since next_candidate reads the holds to leave out imports that are held
    // back.
    TRY(installation_history::ensure_learning_holds(connection));
    if (request.test_import) TRY(installation_history::enqueue_tests(transaction, scope));
    // Some are on routes that the server makes from tests.
    if (request.study_import) TRY(installation_history::enqueue_runs(transaction, scope));

    // Grows by one operation each turn. This is what ends the loop: a row that can't be sent isn't
    // chosen again, and in the end choose finds none.
    std::vector<std::string> skipped = request.skipped;
    std::optional<std::string> envelope;
    while (!envelope) {
        TRY_LET(const auto row, choose(connection, scope, request, skipped));
        if (!row) break;
        // Checked before anything is frozen: a deck isn't deleted on the server until its changes
        // have been read. The caller gets readFirst instead of an envelope and has to ask again
        // with changes_read set.
        if (row->is("deck", "delete") && !request.changes_read) return Json{{"readFirst", true}};
        // An operation is looked at once: then it is offered, settled, or has to wait.
        skipped.push_back(row->operation);
        // No envelope from freeze means that this operation can't go now, and the loop takes the
        // next one.
        if (!row->frozen) {
            TRY_LET(envelope, freeze(transaction, scope, *row, request));
            continue;
        }
        TRY_LET(const Json content, Json::parse(*row->frozen));
        // A frozen text can't be adapted to the request. If it was made with workspace card links
        // and this request doesn't allow them, it is passed over and stays stored for one that
        // does. A missing member counts as not having them.
        if (request.workspace_card_links || content["payload"]["workspaceCardLinks"].boolean() != true) {
            envelope = row->frozen;
        }
    }
    // Null tells the caller that nothing can be sent at present; operations may still be waiting
    // in the outbox.
    if (!envelope) return Json();
    return offer(*envelope);
}

}  // namespace library::sync
