/*
 * Rewrites the outbox so that a route update just queued can stand in for an earlier one that the
 * server refused. The newest answered edit is looked up first, then its receipt, its base revision
 * and the edits queued in between are checked, and only then are rows changed. Everything runs in
 * the caller's transaction, which the caller must commit.
 */
#include "library/sync/route_edits.h"

#include <algorithm>

namespace library::sync {

namespace {

// Holds any answered edit, whatever the answer was, until the caller has read the receipt. The
// fields stand in the order of the query's columns, so the two must change together.
struct FailedEdit {
    std::int64_t sequence = 0;
    std::string action;
    std::string payload;
    std::string receipt;
    std::optional<std::int64_t> base_revision;
    // Empty when the route has no shadow, or when the shadow's action is something other than
    // "upsert".
    std::optional<std::int64_t> server_revision;
};

// The newest earlier edit of the route that the server has answered.
Result<std::optional<FailedEdit>> answered_edit(sql::Connection& connection, std::int64_t scope,
                                                const std::string& route_id, std::int64_t new_sequence) {
    // Only the newest answer counts. With 4 rejected, 6 applied and 9 new, this finds 6, and the
    // refusal of 4 is no longer considered.
    return connection.row<FailedEdit>(
        "SELECT p.sequence,p.action,p.payload,p.sync_receipt,p.server_base_revision,"
        "(SELECT json_extract(s.canonical_json,'$.revision') FROM local_server_shadows s"
        " WHERE s.scope=p.scope AND s.entity_kind='route' AND s.entity_id=p.entity_id"
        " AND json_extract(s.canonical_json,'$.action')='upsert')"
        " FROM local_outbox p WHERE p.scope=?1 AND p.entity_kind='route' AND p.entity_id=?2"
        " AND p.sequence<?3 AND p.sync_receipt IS NOT NULL ORDER BY p.sequence DESC LIMIT 1",
        scope, route_id, new_sequence);
}

// Field paths may carry an index: "sections.0.title" passes, and so does "sections.0.card_ids.3",
// as ".card_ids" may stand anywhere in the path. "sections.0.items" doesn't.
bool editable(std::string_view field) {
    if (field == "title" || field == "description" || field == "sections") return true;
    return field.starts_with("sections.") &&
           (field.ends_with(".title") || field.ends_with(".description") || field.contains(".card_ids"));
}

}  // namespace

std::optional<std::string> editable_failed_field(std::string_view kind, std::string_view action, const Json& receipt) {
    const Json::Object* fields = receipt["fields"].members();
    // The test for an empty object is needed: all_of() accepts an empty range, and begin() would
    // then have nothing to point to.
    if (kind != "route" || (action != "create" && action != "update") || receipt["code"].text() != "validation" ||
        !fields || fields->empty()) {
        return std::nullopt;
    }
    // One field outside the editable ones is enough to answer none, since correcting the others
    // would leave that one as it was.
    if (!std::ranges::all_of(*fields, [](const auto& field) { return editable(field.first); })) return std::nullopt;
    return fields->begin()->first;
}

bool repairable_route_revision(std::string_view action, std::optional<std::int64_t> base_revision,
                               std::optional<std::int64_t> server_revision) {
    if (action == "create") return !server_revision;
    // Two empty optionals compare equal, so the base must be checked by itself. Base 7 with server
    // 7 passes; base 7 with server 8, or both empty, doesn't.
    return action == "update" && base_revision && base_revision == server_revision;
}

Result<bool> replace_failed_route_edit(sql::Transaction& transaction, std::int64_t scope, const std::string& route_id,
                                       std::int64_t new_sequence) {
    TRY_LET(const auto failed, answered_edit(transaction.connection(), scope, route_id, new_sequence));
    // Wherever this answers false, the outbox is untouched: those checks all come before the first
    // write.
    if (!failed) return false;
    TRY_LET(const Json receipt, Json::parse(failed->receipt));
    if (!editable_failed_field("route", failed->action, receipt) || receipt["status"].text() != "rejected" ||
        !repairable_route_revision(failed->action, failed->base_revision, failed->server_revision)) {
        return false;
    }
    // A correction may be with the server already. Taking its place, the new edit would meet it there as a conflict.
    TRY_LET(
        const auto on_its_way,
        transaction->first_integer("SELECT 1 FROM local_outbox WHERE scope=? AND entity_kind='route' AND entity_id=?"
                                   " AND sequence>? AND sequence<? AND sync_retired=0 AND sync_receipt IS NULL"
                                   " AND frozen_envelope IS NOT NULL",
                                   scope, route_id, failed->sequence, new_sequence));
    if (on_its_way) return false;

    TRY_LET(const Json failed_payload, Json::parse(failed->payload));
    TRY_LET(const auto text,
            transaction->first_text("SELECT payload FROM local_outbox WHERE sequence=?", new_sequence));
    if (!text) return std::unexpected(LibraryError::Storage);
    TRY_LET(Json payload, Json::parse(*text));
    // With an equal structure nothing was corrected, so the failed edit keeps its place.
    if (failed_payload["structure"] == payload["structure"]) return false;
    // The creation was refused, so there is no route to update yet. The new edit must go out as
    // the creation, with the archive key that the first one carried.
    if (failed->action == "create") {
        payload.set("action", "create");
        if (const Json* key = failed_payload["structure"].find("archiveKey")) {
            Json structure = payload["structure"];
            structure.set("archiveKey", *key);
            payload.set("structure", std::move(structure));
        }
    }
    // For a creation the server revision is empty here, and for an update it equals the failed
    // edit's base; the check above let nothing else through.
    TRY(transaction->run("UPDATE local_outbox SET action=?,payload=?,server_base_revision=? WHERE sequence=?",
                         failed->action, payload.dump(), failed->server_revision, new_sequence));

    // The failed edit and everything queued behind it up to the new one.
    const std::string replaced = "(SELECT sequence FROM local_outbox WHERE scope=?1 AND entity_kind='route'"
                                 " AND entity_id=?2 AND sequence>=?3 AND sequence<?4)";
    // With 4 failed, 6 queued and 9 new, 4 and 6 are retired, 9 stops depending on them, and both
    // are recorded as replaced by 9. An older entry that led to 4 now leads to 9. The range
    // doesn't look at sync_retired, so the first statement doesn't hide rows from the later ones.
    for (const std::string& sql : {
             "UPDATE local_outbox SET sync_retired=1 WHERE sequence IN " + replaced,
             "DELETE FROM local_outbox_dependencies WHERE sequence=?4 AND depends_on IN " + replaced,
             "UPDATE local_sync_replacements SET replacement_sequence=?4 WHERE replacement_sequence IN " + replaced,
             "INSERT OR REPLACE INTO local_sync_replacements SELECT sequence,?4 FROM " + replaced,
         }) {
        TRY(transaction->run(sql, scope, route_id, failed->sequence, new_sequence));
    }
    return true;
}

}  // namespace library::sync
