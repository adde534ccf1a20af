/*
 * Merges a card that changed both here and on the server, by comparing three versions of each
 * part: the common base, the local edit and the server's record. Nearly every decision goes
 * through `choose`; the merge functions apply it to ever smaller parts, from bundle to document to
 * nodes. `reconcile` runs this for edits the server refused: it picks the candidates, merges each
 * with its queued work, replaces that work with at most one new edit and stores the result.
 * `propose` and `conflict_parts` use the same rules to show an author what is disputed, and write
 * nothing.
 */
#include "library/sync/card_merge.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>

#include "library/card_bundle.h"
#include "library/sync/records.h"
#include "library/sync/resolution_rows.h"
#include "library/sync/server_versions.h"
#include "library/workspace.h"

namespace library::sync::card_merge {

namespace {

constexpr std::string_view fields[] = {"title", "assignment", "description", "recallItems", "quizzes", "links"};

// One value in its three versions. Missing ones are null.
struct Versions {
    // These are references, so the three records must outlive each Versions made from them,
    // including those taken by key.
    const Json& base;
    const Json& local;
    const Json& server;

    Versions operator[](std::string_view key) const { return {base[key], local[key], server[key]}; }
    bool all(bool (Json::*is)() const) const { return (base.*is)() && (local.*is)() && (server.*is)(); }
};

// The version to keep; null: a conflict.
const Json* choose(const Versions& value, Prefer prefer = Prefer::Neither) {
    // With base A, local A and server C this gives C; with local B and server A the next test
    // gives B. The result may point to a null Json, which means that the value was removed, not
    // that there is a conflict.
    if (value.local == value.server || value.local == value.base) return &value.server;
    // If all three differ, any preference means the local side; there is none for the server.
    if (value.server == value.base || prefer != Prefer::Neither) return &value.local;
    return nullptr;
}

// The nodes one by one, if the three lists differ only within their nodes.
std::optional<std::vector<Versions>> matching_nodes(const Versions& nodes) {
    // The callers have checked that all three are arrays.
    const Json::Array& base = *nodes.base.items();
    const Json::Array& local = *nodes.local.items();
    const Json::Array& server = *nodes.server.items();
    if (base.size() != local.size() || base.size() != server.size()) return std::nullopt;
    std::vector<Versions> matched;
    std::set<std::string_view> ids;
    for (std::size_t i = 0; i < base.size(); ++i) {
        // A node without an id, or an id that occurs twice, can't be paired reliably.
        if (!base[i]["id"].is_string() || !ids.insert(base[i]["id"].text()).second) return std::nullopt;
        // Nodes are compared by position. One that was moved, replaced or given another type or
        // group therefore makes the lists unfit for merging node by node.
        for (const std::string_view key : {"id", "groupId", "type"}) {
            if (local[i][key] != base[i][key] || server[i][key] != base[i][key]) return std::nullopt;
        }
        matched.push_back({base[i], local[i], server[i]});
    }
    return matched;
}

// The union of the members, so that one added or removed on either side is looked at too. All
// three must be objects, and the views are good only as long as these are.
std::set<std::string_view> keys(const Versions& objects) {
    std::set<std::string_view> keys;
    for (const Json* object : {&objects.base, &objects.local, &objects.server}) {
        for (const auto& [key, value] : *object->members()) keys.insert(key);
    }
    return keys;
}

// Null only if one of the two that go on has the member.
void put(Json& object, std::string_view key, const Json& chosen, const Versions& owners) {
    // A member that only the base still had is erased. One that was removed here and left
    // unchanged on the server is written as null.
    if (!chosen.is_null() || owners.local.contains(key) || owners.server.contains(key)) {
        object.set(key, chosen);
    } else {
        object.erase(key);
    }
}

// A question has no id before its first save, and a tag never has one.
const Json& identity(const Json& item) { return item["id"].is_string() ? item["id"] : item; }

// An item in the three versions of its list, wherever it stands there.
Versions versions_of(const Json& item, const Versions& lists) {
    const auto in = [&](const Json& list) -> const Json& {
        // Static, because a reference to it is returned and has to outlast the call.
        static const Json absent;
        const auto found = std::ranges::find(*list.items(), identity(item), identity);
        return found == list.items()->end() ? absent : *found;
    };
    return {in(lists.base), in(lists.local), in(lists.server)};
}

// Null means that the item is to be dropped. An item that both sides changed is settled member by
// member: base {t:A, h:1}, local {t:B, h:1} and server {t:C, h:2} give {t:B, h:2}.
Json overrule_item(const Versions& item) {
    // With Prefer::Author `choose` can't return a null pointer, so it may be dereferenced here and
    // below.
    if (choose(item) || !item.all(&Json::is_object)) return *choose(item, Prefer::Author);
    Json merged = item.server;
    for (const std::string_view key : keys(item)) {
        const Json& chosen = *choose(item[key], Prefer::Author);
        // Stricter than `put`: a removed member stays as null only if both sides have it,
        // otherwise it goes.
        if (!chosen.is_null() || (item.local.contains(key) && item.server.contains(key))) {
            merged.set(key, chosen);
        } else {
            merged.erase(key);
        }
    }
    return merged;
}

// The author overrules only what both changed: the rest of a disputed list, and of a disputed item, stays.
Json overrule_list(const Versions& lists) {
    Json merged = Json::array();
    // The local list gives the order. An item that the server removed and nobody changed here
    // comes back as null and is left out.
    for (const Json& item : *lists.local.items()) {
        Json kept = overrule_item(versions_of(item, lists));
        if (!kept.is_null()) merged.push_back(std::move(kept));
    }
    for (const Json& item : *lists.server.items()) {
        const Versions versions = versions_of(item, lists);
        // Only items that are new on the server are appended; one that the base had was removed by
        // the author and stays away. Base [a,b], local [b,c] and server [a,b,d] give [b,c,d].
        if (versions.base.is_null() && versions.local.is_null()) merged.push_back(item);
    }
    return merged;
}

std::optional<Json> merge_value(const Versions& value, Prefer prefer) {
    // Disputed lists are merged item by item only for an author. In the other modes a list is one
    // value.
    if (prefer == Prefer::Author && value.all(&Json::is_array) && !choose(value)) return overrule_list(value);
    const Json* chosen = choose(value, prefer);
    return chosen ? std::optional(*chosen) : std::nullopt;
}

std::optional<Json> merge_nodes(const Versions& nodes, Prefer prefer) {
    if (!nodes.all(&Json::is_array)) return std::nullopt;
    // Asked without the preference: otherwise a disputed list would be taken whole from the local
    // side, and the server's changes to other nodes would be lost.
    if (const Json* whole = choose(nodes)) return *whole;
    if (prefer == Prefer::Author) return overrule_list(nodes);
    const auto matched = matching_nodes(nodes);
    if (!matched) return std::nullopt;
    Json merged = Json::array();
    for (const Versions& node : *matched) {
        // Here a node is the smallest unit. Two different edits of one node are a conflict, or
        // with Prefer::Local the local node wins entirely.
        const Json* chosen = choose(node, prefer);
        if (!chosen) return std::nullopt;
        merged.push_back(*chosen);
    }
    return merged;
}

std::optional<Json> merge_document(const Versions& document, Prefer prefer) {
    // No preference here either, so that a disputed document is taken apart instead of being
    // replaced.
    if (const Json* whole = choose(document)) return *whole;
    if (!document.all(&Json::is_object)) return std::nullopt;
    Json merged = document.server;
    for (const std::string_view key : keys(document)) {
        if (key == "nodes") continue;
        const Json* chosen = choose(document[key], prefer);
        if (!chosen) return std::nullopt;
        put(merged, key, *chosen, document);
    }
    auto nodes = merge_nodes(document["nodes"], prefer);
    if (!nodes) return std::nullopt;
    merged.set("nodes", std::move(*nodes));
    return merged;
}

std::optional<Json> merge_bundle(const Versions& bundles, Prefer prefer) {
    if (!bundles.all(&Json::is_object)) return std::nullopt;
    Json bundle = bundles.server;
    for (const std::string_view field : fields) {
        // Prefer::Local decides only these two among the listed fields. If both sides changed the
        // title, the later local one wins; if both changed the quizzes, it remains a conflict.
        const bool by_time = field == "title" || field == "description";
        const auto chosen = merge_value(bundles[field], by_time || prefer == Prefer::Author ? prefer : Prefer::Neither);
        if (!chosen) return std::nullopt;
        put(bundle, field, *chosen, bundles);
    }
    auto tags = merge_value(bundles["meta"]["tags"], prefer);
    // Apart from the tags, the members of `meta` stay as the server has them.
    Json meta = bundle["meta"];
    if (!tags || (!meta.is_null() && !meta.is_object())) return std::nullopt;
    meta.set("tags", std::move(*tags));
    bundle.set("meta", std::move(meta));

    auto document = merge_document(bundles["document"], prefer);
    if (!document) return std::nullopt;
    // The server's hash belongs to the server's document. Compared before the merged document is
    // moved into the bundle.
    if (*document != bundles.server["document"]) bundle.set("documentHash", nullptr);
    bundle.set("document", std::move(*document));
    return bundle;
}

void add_disputed_blocks(Json& parts, const Versions& nodes) {
    std::size_t position = 0;
    for (const Json& node : *nodes.base.items()) {
        // Counted before the undisputed ones are skipped, so a dispute in the third node of the
        // base is reported as position 3. Nodes that the base lacks aren't reported.
        ++position;
        if (choose(versions_of(node, nodes))) continue;
        parts.push_back({{"kind", "block"}, {"position", position}, {"type", node["type"]}});
    }
}

// Each image's handle with the hash of its bytes; none: the list can't be read.
std::optional<std::map<std::string_view, std::string_view>> images(const Json& record) {
    const Json::Array* references = record["assetRefs"].items();
    if (!references) return std::nullopt;
    std::map<std::string_view, std::string_view> images;
    for (const Json& reference : *references) {
        if (!reference["handle"].is_string() || !reference["bytesHash"].is_string()) return std::nullopt;
        images[reference["handle"].text()] = reference["bytesHash"].text();
    }
    return images;
}

enum class Images { Server, Local };

// A document names its images, so two changed documents are merged only if nobody changed the images.
std::optional<Images> choose_images(const Versions& records) {
    // Compared as maps from handle to hash, so the order of the references doesn't matter.
    const auto base = images(records.base);
    const auto local = images(records.local);
    const auto server = images(records.server);
    if (!base || !local || !server) return std::nullopt;
    const Versions documents = records["bundle"]["document"];
    if ((*local != *base || *server != *base) && documents.local != documents.base &&
        documents.server != documents.base) {
        return std::nullopt;
    }
    // Reached only if the images and the documents don't both stand in the way. If the two sides
    // changed the images differently, there is no choice.
    if (*local == *server || *local == *base) return Images::Server;
    return *server == *base ? std::optional(Images::Local) : std::nullopt;
}

// An edit that the server refused because the card had changed there.
struct Candidate {
    std::string card;
    // The server's record that the edit started from, with its `revision` and `data`.
    Json base;
    Json envelope;
    Json receipt;
    // The server's record as last known here, which the edit is merged into.
    Json shadow;
};

Result<std::vector<Candidate>> candidates(sql::Connection& connection, std::int64_t scope) {
    TRY_LET(auto refused,
            connection.rows<Candidate>(
                "SELECT o.entity_id,o.server_base_json,CAST(o.frozen_envelope AS TEXT),o.sync_receipt,s.canonical_json"
                " FROM local_outbox o JOIN local_server_shadows s"
                " ON s.scope=o.scope AND s.entity_kind='card' AND s.entity_id=o.entity_id"
                " WHERE o.scope=?1 AND o.entity_kind='card' AND o.action='update'"
                " AND o.server_base_json IS NOT NULL AND o.frozen_envelope IS NOT NULL"
                " AND json_extract(o.sync_receipt,'$.code')='server_revision_changed'"
                " AND json_extract(s.canonical_json,'$.action')='upsert'"
                " AND EXISTS(SELECT 1 FROM local_cards c WHERE c.scope=o.scope AND c.id=o.entity_id)"
                " AND EXISTS(SELECT 1 FROM local_decks d WHERE d.scope=o.scope"
                " AND d.id=json_extract(s.canonical_json,'$.deckId'))"
                " AND NOT EXISTS(SELECT 1 FROM local_material_access a WHERE a.scope=o.scope"
                " AND a.deck_id=json_extract(s.canonical_json,'$.deckId'))"
                // Notes of a program belong to its download.
                " AND (json_type(o.payload,'$.programParticipationId')='text' OR NOT EXISTS("
                "SELECT 1 FROM local_download_only d WHERE d.scope=o.scope"
                " AND d.kind='card' AND d.entity_id=o.entity_id))"
                " AND " IS_UNSETTLED " ORDER BY o.sequence",
                scope));
    // Of several refused edits of a card the first decides.
    std::set<std::string> seen;
    // The rows are sorted by sequence, so with 5 for card X, 8 for Y and 9 for X the rows 5 and 8
    // remain.
    std::erase_if(refused, [&](const Candidate& candidate) { return !seen.insert(candidate.card).second; });
    return refused;
}

// A queued edit of another kind, or one with a `deckTag`, keeps the card from being merged by
// itself.
bool plain_update(const QueuedWork& work) {
    return work.payload["action"].text() == "update" && work.payload["deckTag"].is_null();
}

// The only local edit was surely made after the server's, so it may win where both changed the same.
Prefer by_time(const Candidate& candidate, const std::vector<QueuedWork>& work) {
    // The work mustn't be empty, which `merged_record` checks before it calls this.
    const auto edited = work.back().payload["_editNotBefore"].integer();
    const auto recorded = candidate.receipt["serverRecordedAt"].integer();
    // The recorded time belongs to the revision in the receipt and proves nothing if the server
    // has moved on since. The edit must be strictly later: 2000 against 1500 wins, 1500 against
    // 1500 doesn't.
    const bool later = work.size() == 1 && candidate.receipt["serverRevision"] == candidate.shadow["revision"] &&
                       edited && recorded && *recorded >= 0 && *edited > *recorded;
    return later ? Prefer::Local : Prefer::Neither;
}

// The merged record, valid and ready to be stored.
std::optional<Json> merged_record(const Candidate& candidate, const std::vector<QueuedWork>& work) {
    const auto base_revision = candidate.base["revision"].integer();
    const auto server_revision = candidate.shadow["revision"].integer();
    // The merge needs a base that is older than the server's version and is the one the edit was
    // sent with: base 3, envelope 3 and server 5 pass, while server 3 doesn't.
    if (!base_revision || !server_revision || *base_revision >= *server_revision ||
        candidate.envelope["baseRevision"] != candidate.base["revision"] || work.empty() ||
        !std::ranges::all_of(work, plain_update)) {
        return std::nullopt;
    }
    auto merged =
        merge(candidate.base["data"], work.back().payload, candidate.shadow["data"], by_time(candidate, work));
    // The deck comes from the server's bundle and must agree with the one in the server's record,
    // under which the card will be stored.
    if (!merged || (*merged)["bundle"]["deckId"].text() != candidate.shadow["deckId"].text()) return std::nullopt;
    Json bundle = (*merged)["bundle"];
    if (!validate_bundle(bundle)) return std::nullopt;
    merged->set("bundle", std::move(bundle));
    return merged;
}

Result<bool> reconcile_card(sql::Transaction& transaction, std::int64_t scope, const Candidate& candidate) {
    TRY_LET(const auto work, unsettled_work(transaction.connection(), scope, "card", candidate.card));
    const auto merged = merged_record(candidate, work);
    // Nothing has been written yet, so the refused edit stays in the queue as a conflict.
    if (!merged) return false;

    // If the merge gives just the server's bundle, there is nothing left to send: the queued work
    // ends without a successor.
    const bool as_on_server = (*merged)["bundle"] == candidate.shadow["data"]["bundle"];
    Successors successors{
        .kind = "card", .id = candidate.card, .server_revision = candidate.shadow["revision"].integer()};
    if (!as_on_server) {
        Json payload = payload_for_all(work);
        payload.set("bundle", (*merged)["bundle"]);
        payload.set("assetRefs", (*merged)["assetRefs"]);
        // This time belonged to the replaced edit; `by_time` would take it for that of the merged
        // one.
        payload.erase("_editNotBefore");
        successors.payloads.push_back(std::move(payload));
    }
    TRY(supersede(transaction, scope, work, successors));
    TRY(apply_card(transaction, scope, candidate.card, std::string(candidate.shadow["deckId"].text()), *merged));
    TRY(set_materialized(transaction, scope, "card", candidate.card, as_on_server));
    return true;
}

}  // namespace

std::optional<Json> merge(const Json& base, const Json& local, const Json& server, Prefer prefer) {
    const Versions records{base, local, server};
    const auto chosen_images = choose_images(records);
    auto bundle = merge_bundle(records["bundle"], prefer);
    if (!chosen_images || !bundle) return std::nullopt;

    Json merged = server;
    // The bundle's list of images and the record's references have to come from the same side.
    if (*chosen_images == Images::Local) {
        bundle->set("assets", local["bundle"]["assets"]);
        merged.set("assetRefs", local["assetRefs"]);
    }
    merged.set("bundle", std::move(*bundle));
    return merged;
}

Json conflict_parts(const Json& base, const Json& local, const Json& server) {
    const Versions bundles{base, local, server};
    Json parts = Json::array();
    // An empty list can therefore also mean that these weren't bundles.
    if (!bundles.all(&Json::is_object)) return parts;
    for (const std::string_view field : fields) {
        if (!choose(bundles[field])) parts.push_back({{"kind", field}});
    }
    if (!choose(bundles["meta"]["tags"])) parts.push_back({{"kind", "tags"}});

    const Versions document = bundles["document"];
    if (!document.all(&Json::is_object)) return parts;
    bool structure = std::ranges::any_of(
        keys(document), [&](std::string_view key) { return key != "nodes" && !choose(document[key]); });
    const Versions nodes = document["nodes"];
    if (nodes.all(&Json::is_array) && !choose(nodes)) {
        // Nodes that can be paired are named one by one; otherwise the dispute is reported as one
        // of structure.
        const bool matched = matching_nodes(nodes).has_value();
        if (matched) add_disputed_blocks(parts, nodes);
        structure = structure || !matched;
    }
    if (structure) parts.push_back({{"kind", "structure"}});
    return parts;
}

std::optional<Proposal> propose(const Json& base, const Json& local, const Json& server) {
    const Versions bundles{base, local, server};
    auto bundle = merge_bundle(bundles, Prefer::Author);
    if (!bundle) return std::nullopt;
    Json parts = conflict_parts(base, local, server);
    // "The structure" doesn't tell the author which blocks of the other side would be written over.
    const Versions nodes = bundles["document"]["nodes"];
    // Only for lists that can't be paired: for the others `conflict_parts` has already added the
    // blocks, and they would appear twice.
    if (nodes.all(&Json::is_array) && !matching_nodes(nodes)) add_disputed_blocks(parts, nodes);
    return Proposal{std::move(*bundle), std::move(parts)};
}

Result<bool> reconcile(sql::Transaction& transaction, std::int64_t scope) {
    TRY_LET(const auto cards, candidates(transaction.connection(), scope));
    bool changed = false;
    for (const Candidate& candidate : cards) {
        TRY_LET(const bool reconciled, reconcile_card(transaction, scope, candidate));
        changed = changed || reconciled;
    }
    // Raised once for the whole run, and not at all if every candidate stayed a conflict.
    if (changed) TRY(raise_workspace_revision(transaction.connection(), scope));
    return changed;
}

}  // namespace library::sync::card_merge
