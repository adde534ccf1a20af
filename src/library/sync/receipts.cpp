#include "library/sync/receipts.h"

#include <algorithm>
#include <optional>
#include <string>

#include "base/identifier.h"
#include "library/sync/assets.h"
#include "library/sync/server_versions.h"
#include "library/workspace.h"
#include "store/fingerprint.h"

namespace library::sync {

namespace {

struct Sent {
    std::int64_t sequence = 0;
    std::string entity;
    std::string kind;
    std::string envelope;
    std::optional<std::string> receipt;
};

Result<Sent> sent_operation(sql::Connection& connection, std::int64_t scope, std::string_view operation) {
    TRY_LET(auto sent,
            connection.row<Sent>("SELECT sequence,entity_id,entity_kind,CAST(frozen_envelope AS TEXT),sync_receipt"
                                 " FROM local_outbox WHERE scope=? AND operation_id=?",
                                 scope, operation));
    if (!sent) return std::unexpected(LibraryError::Storage);
    return *std::move(sent);
}

// The server keeps each uploaded image under an id of its own, by which the card knows it from now on.
Result<void> take_images(sql::Transaction& transaction, std::int64_t scope, const std::string& card,
                         const Json& envelope, const Json& mapping) {
    if (!mapping.members()) return {};
    const Json::Array* uploaded = envelope["payload"]["assetRefs"].items();
    for (const auto& [original, image] : *mapping.members()) {
        const bool known = uploaded && std::ranges::any_of(*uploaded, [&](const Json& reference) {
                               return reference["assetId"] == Json(original) && reference["handle"].is_string() &&
                                      reference["handle"].text() == image["handle"].text() &&
                                      reference["bytesHash"] == image["originalHash"];
                           });
        if (!known) return std::unexpected(LibraryError::Conflict);
        TRY(remember_asset(transaction, scope, image));
        const std::string_view canonical = image["assetId"].text();
        if (canonical == original) continue;
        TRY(transaction->run("INSERT INTO local_sync_asset_mappings VALUES (?,?,?,?,?)"
                             " ON CONFLICT(scope,card_id,handle,original_id) DO UPDATE SET"
                             " canonical_id=excluded.canonical_id",
                             scope, card, image["handle"].text(), original, canonical));
        TRY(transaction->run("UPDATE local_card_assets SET asset_id=?5"
                             " WHERE scope=?1 AND card_id=?2 AND handle=?3 AND asset_id=?4",
                             scope, card, image["handle"].text(), original, canonical));
    }
    return {};
}

// A test can end with a route of what to repeat. Edits of it go on from the server's, which may have another id.
Result<void> take_result_route(sql::Transaction& transaction, std::int64_t scope, const std::string& test,
                               const Json& envelope, const Json& receipt) {
    const std::string* own = envelope["payload"]["resultRoute"]["id"].string();
    if (!own) return {};
    const std::string* kept = receipt["resultRoute"]["route_id"].string();
    if (kept) {
        TRY(transaction->run("UPDATE local_outbox SET entity_id=?,server_base_revision=? WHERE scope=?"
                             " AND entity_kind='route' AND entity_id=? AND frozen_envelope IS NULL"
                             " AND sync_receipt IS NULL",
                             *kept, receipt["resultRouteRevision"].integer(), scope, *own));
        if (*kept == *own) return {};
        TRY(transaction->run("UPDATE OR IGNORE local_routes SET id=? WHERE scope=? AND id=?", *kept, scope, *own));
    }
    TRY(transaction->run("DELETE FROM local_routes WHERE scope=? AND id=?", scope, *own));
    TRY(transaction->run("UPDATE local_learning_test_work SET test=json_set(test,'$.resultRouteId',?)"
                         " WHERE scope=? AND id=?",
                         kept ? std::optional(*kept) : std::nullopt, scope, test));
    // What was learned on it before the account is yet to be sent.
    for (const char* history : {"local_installation_study_history", "local_installation_test_history"}) {
        if (!kept) break;
        TRY(transaction->run(std::string("UPDATE ") + history + " SET route_id=? WHERE scope=? AND route_id=?", *kept,
                             scope, *own));
    }
    return {};
}

Result<void> apply(sql::Transaction& transaction, std::int64_t scope, const Sent& sent, const Json& receipt) {
    if (receipt["id"] != Json(sent.entity) || receipt["kind"] != Json(sent.kind) || !receipt["revision"].integer()) {
        return std::unexpected(LibraryError::Conflict);
    }
    if (const Json::Object* mapping = receipt["assessmentMapping"].members()) {
        for (const auto& [client_key, server_id] : *mapping) {
            if (!server_id.is_string()) return std::unexpected(LibraryError::Storage);
            TRY(transaction->run("INSERT INTO local_sync_id_mappings VALUES (?,?,?,?)"
                                 " ON CONFLICT(scope,card_id,client_key) DO UPDATE SET server_id=excluded.server_id",
                                 scope, sent.entity, client_key, server_id.text()));
        }
    }
    if (sent.kind == "card" || sent.kind == "test_session") {
        TRY_LET(const Json envelope, Json::parse(sent.envelope));
        TRY(sent.kind == "card" ? take_images(transaction, scope, sent.entity, envelope, receipt["assetMapping"])
                                : take_result_route(transaction, scope, sent.entity, envelope, receipt));
    }
    // What a program shows starts from the newest answer to an action taken in its present version (`newest_applied` in
    // program/projection.cpp). An action that waited for the access was taken in an earlier one, its answer wasn't.
    if (sent.kind == "program_learning") {
        TRY(transaction->run("UPDATE local_outbox AS o SET receipt=json_set(o.receipt,'$.checksum',d.checksum)"
                             " FROM local_deck_downloads d WHERE o.sequence=? AND d.scope=o.scope"
                             " AND d.deck_id=o.entity_id AND d.checksum IS NOT NULL"
                             " AND d.checksum!=json_extract(o.receipt,'$.checksum')",
                             sent.sequence));
    }
    // A snapshot that is being fetched was taken before this entity: its end would delete it here.
    TRY(transaction->run("DELETE FROM local_sync_snapshot WHERE scope=?1 AND EXISTS("
                         "SELECT 1 FROM local_outbox WHERE sequence=?2 AND action='create')",
                         scope, sent.sequence));
    return raise_workspace_revision(transaction.connection(), scope);
}

// The access to a learning program ended while the learner was offline. It may come back, so what was done there waits:
// as a new operation, because the server keeps its answer to this one, and in the same place of the queue. Answers
// whether the operation was one of a program.
Result<bool> wait_for_program(sql::Transaction& transaction, std::int64_t scope, const Sent& sent,
                              const Json& receipt) {
    const std::string_view code = receipt["code"].text();
    if (code != "program_access_changed" && code != "review_access_changed") return false;
    TRY_LET(const Json envelope, Json::parse(sent.envelope));
    const std::string* program = envelope["payload"]["programParticipationId"].string();
    if (!program) return false;

    // Who waits for the operation finds the new one under its number.
    TRY(transaction->run("PRAGMA defer_foreign_keys=1"));
    TRY(transaction->run("DELETE FROM local_outbox WHERE sequence=-?", sent.sequence));
    TRY(transaction->run("UPDATE local_outbox SET sequence=-sequence,sync_retired=1,sync_receipt=? WHERE sequence=?",
                         receipt.dump(), sent.sequence));
    TRY(transaction->run("INSERT INTO local_outbox(sequence,scope,operation_id,entity_kind,entity_id,action,"
                         "local_revision,request_hash,payload,receipt,last_sync_problem)"
                         " SELECT -sequence,scope,?,entity_kind,entity_id,action,local_revision,request_hash,payload,"
                         "receipt,'program_access_changed' FROM local_outbox WHERE sequence=-?",
                         new_operation_id(), sent.sequence));
    TRY(transaction->run("UPDATE local_outbox AS o SET server_base_revision=r.server_base_revision,"
                         "server_base_json=r.server_base_json FROM local_outbox r"
                         " WHERE o.sequence=? AND r.sequence=-o.sequence",
                         sent.sequence));
    // Until the list of programs is read again, nothing more is sent there.
    TRY(transaction->run("UPDATE local_program_catalog SET summary=json_set(summary,'$.access.allowed',json('false'))"
                         " WHERE scope=? AND participation_id=?",
                         scope, *program));
    TRY(raise_workspace_revision(transaction.connection(), scope));
    return true;
}

}  // namespace

Result<void> acknowledge(sql::Transaction& transaction, std::int64_t scope, const Json& receipt) {
    TRY_LET(const Sent sent, sent_operation(transaction.connection(), scope, receipt["operationId"].text()));
    if (receipt["fingerprint"] != Json(store::fingerprint(sent.envelope))) {
        return std::unexpected(LibraryError::Conflict);
    }
    const std::string_view status = receipt["status"].text();
    if (status == "blocked") {  // no answer yet: it is sent again
        TRY(transaction->run("UPDATE local_outbox SET last_sync_problem=? WHERE sequence=? AND sync_receipt IS NULL",
                             receipt["code"].text(), sent.sequence));
        return {};
    }
    if (status != "applied" && status != "conflict" && status != "rejected") {
        return std::unexpected(LibraryError::Conflict);
    }
    const std::string text = receipt.dump();
    if (sent.receipt) {
        if (*sent.receipt != text) return std::unexpected(LibraryError::Conflict);
        return {};
    }
    if (status == "applied") {
        TRY(apply(transaction, scope, sent, receipt));
    } else {
        TRY_LET(const bool waits, wait_for_program(transaction, scope, sent, receipt));
        if (waits) return {};
    }
    TRY(transaction->run("UPDATE local_outbox SET sync_receipt=?,last_sync_problem=NULL WHERE sequence=?", text,
                         sent.sequence));
    // From a restored backup an operation goes a second time. The server repeats its answer, but not the record.
    return status == "applied" ? write_awaited(transaction, scope, sent.kind, sent.entity) : Result<void>();
}

}  // namespace library::sync
