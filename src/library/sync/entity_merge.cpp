/*
 * Merges two versions of a folder, deck or route against the one they both came from, and turns
 * the result into local data and queued work. The local version isn't stored as such: it is
 * rebuilt by replaying the unsettled operations on the base. Merger then walks the three versions
 * together and notes each field that both sides changed differently. Asking what is disputed and
 * settling run the same merge, so they agree as long as the conflict and its queued work stay the
 * same. Settling replaces the old operations first, then writes the merged record.
 */
#include "library/sync/entity_merge.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "base/json_list.h"
#include "library/sync/records.h"
#include "library/sync/route_edits.h"
#include "library/sync/server_versions.h"

namespace library::sync::entity_merge {

namespace {

using Keys = std::set<std::string, std::less<>>;

// The union of the member names, in sorted order, so that disputes come out in the same order each
// time. A value that isn't an object adds nothing.
Keys keys(std::initializer_list<const Json*> objects) {
    Keys keys;
    for (const Json* object : objects) {
        if (!object->members()) continue;
        for (const auto& [key, value] : *object->members()) keys.insert(key);
    }
    return keys;
}

// Each side writes some members out that the other leaves out.
bool same(const Json& left, const Json& right) {
    // Asking for the keys of both sides makes a missing member equal to a null one: {"title": "A",
    // "coverCardId": null} is the same as {"title": "A"}. Arrays are compared place by place, so a
    // new order is a change.
    if (left.is_object() && right.is_object()) {
        return std::ranges::all_of(keys({&left, &right}),
                                   [&](const std::string& key) { return same(left[key], right[key]); });
    }
    if (left.is_array() && right.is_array()) return std::ranges::equal(*left.items(), *right.items(), same);
    return left == right;
}

// Sections and steps have ids; a selection lists the ids of its cards.
std::string_view name(const Json& item) { return item.is_string() ? item.text() : item["id"].text(); }

const Json* find(const Json& list, std::string_view id) {
    const auto found = std::ranges::find(elements(list), id, name);
    return found == elements(list).end() ? nullptr : &*found;
}

// Whether the list still has what it was made from in the old order.
bool keeps_order(const Json& list, const Json& base) {
    // The search goes on from the last match and never back. With the base [a, b, c], [a, x, c]
    // keeps the order, as x is unknown there and is passed over; [c, a] doesn't, as no a follows
    // c. Removing or adding items is therefore no reordering.
    auto from = elements(base).begin();
    for (const Json& item : elements(list)) {
        if (!find(base, name(item))) continue;
        from = std::ranges::find(from, elements(base).end(), name(item), name);
        if (from == elements(base).end()) return false;
    }
    return true;
}

// Disputes from all depths gather in one list, so a Merger serves for a single merge.
struct Merger {
    Prefer prefer;
    Json::Array disputed = {};

    Json value(const std::string& field, const Json& base, const Json& local, const Json& server) {
        // Equality is tested before the types, so a dispute needs both sides to differ from the
        // base and from each other. Without a base, two different plain values are disputed at
        // once, while objects and lists are still merged member by member.
        if (same(local, server) || same(local, base)) return server;
        if (same(server, base)) return local;
        if (local.is_object() && server.is_object()) return object(field + ".", base, local, server);
        if (local.is_array() && server.is_array()) return list(field, base, local, server);
        // Noted whatever is preferred; with Neither the server's value stands in the result. Items
        // of a list add no id to the path, so the title of any section is reported as
        // "sections.title".
        disputed.push_back({{"field", field}, {"local", local}, {"server", server}});
        return prefer == Prefer::Local ? local : server;
    }

    Json object(const std::string& path, const Json& base, const Json& local, const Json& server) {
        // Starting from the server's object and setting only what differs keeps its way of writing
        // out nulls. A member that was removed here becomes an explicit null in the result; it
        // isn't erased.
        Json merged = server;
        for (const std::string& key : keys({&local, &server})) {
            Json chosen = value(path + key, base[key], local[key], server[key]);
            if (!same(chosen, server[key])) merged.set(key, std::move(chosen));
        }
        return merged;
    }

    // None: one side removed it, and the other left it as it was.
    std::optional<Json> item(const std::string& field, const Json* base, const Json* local, const Json* server) {
        if (local && server) return value(field, base ? *base : Json(), *local, *server);
        // At least one side has to have the item. An item that is new, or was changed while the
        // other side removed it, stays, and this isn't reported as a dispute.
        const Json* left = local ? local : server;
        return base && same(*left, *base) ? std::nullopt : std::optional(*left);
    }

    // In the order of the side that changed it; what only the other has follows its neighbour there.
    Json list(const std::string& field, const Json& base, const Json& local, const Json& server) {
        // If the server reordered the list, its order wins, even when the order was changed here
        // too; a differing order is never a dispute.
        const bool local_leads = keeps_order(server, base);
        const Json& leading = local_leads ? local : server;
        const Json& other = local_leads ? server : local;
        Json::Array merged;
        const auto add = [&](Json::Array::iterator at, std::string_view id) {
            auto chosen = item(field, find(base, id), find(local, id), find(server, id));
            if (chosen) merged.insert(at, std::move(*chosen));
        };
        for (const Json& each : elements(leading)) add(merged.end(), name(each));
        // An index, since inserting invalidates iterators. Base [a, b, c], local [c, a, b], server
        // [a, x, b, c]: the local order leads and gives [c, a, b]. The server's a is found at 1,
        // so next is 2 and x goes there: [c, a, x, b]. An item without a predecessor goes to the
        // front, and one that was dropped leaves next where it was.
        std::ptrdiff_t next = 0;
        for (const Json& each : elements(other)) {
            if (!find(leading, name(each))) add(merged.begin() + next, name(each));
            const auto at = std::ranges::find(merged, name(each), name);
            if (at != merged.end()) next = at - merged.begin() + 1;
        }
        return merged;
    }
};

std::map<std::string, int> card_counts(Json route) {
    std::map<std::string, int> counts;
    visit_steps(route, [&](const Json::Array& steps) {
        for (const Json& step : steps) ++counts[std::string(step["cardId"].text())];
    });
    return counts;
}

// Both sides may have moved a step, or put in the same card: it stands no more often than in either version.
void drop_repeated_steps(Json& route, const Json& local, const Json& server) {
    // Merging goes by step ids and can't see that two steps show the same card. If each side added
    // card k once, under ids of its own, the merged route has it twice while 1 is allowed, so the
    // later step goes. A repeated id is dropped before the count is touched, so it uses up nothing
    // of the allowance.
    auto allowed = card_counts(local);
    for (const auto& [card, count] : card_counts(server)) allowed[card] = std::max(allowed[card], count);
    Keys ids;
    visit_steps(route, [&](Json::Array& steps) {
        std::erase_if(steps, [&](const Json& step) {
            return !ids.emplace(step["id"].text()).second || --allowed[std::string(step["cardId"].text())] < 0;
        });
    });
}

// The server's record as it would be with all that was done here.
Json local_version(const Json& conflict, const std::vector<QueuedWork>& work) {
    // Later operations overwrite earlier ones, so the work has to come in the order in which it
    // was done. Without a base, fields that no operation touched equal the server's and raise no
    // dispute.
    Json data = conflict["base"].is_null() ? conflict["server"]["data"] : conflict["base"]["data"];
    for (const QueuedWork& operation : work) {
        const Json& payload = operation.payload;
        if (conflict["kind"].text() == "route") {
            data = payload["structure"];
            continue;
        }
        const bool members_only = payload["action"].text() == "membership";
        if (!members_only && conflict["kind"].text() == "folder") {
            for (const char* key : {"title", "parentId"}) data.set(key, payload[key]);
        } else if (!members_only) {
            for (const char* key : {"title", "description", "folderId"}) data.set(key, payload[key]);
        }
        // Set only if the payload has them: an operation that doesn't mention the cards must not
        // look as if it had emptied the deck.
        for (const char* key : {"coverCardId", "cardIds"}) {
            if (payload.contains(key)) data.set(key, payload[key]);
        }
    }
    return data;
}

Merged merge_conflict(const Json& conflict, const std::vector<QueuedWork>& work, Prefer prefer) {
    const Json local = local_version(conflict, work);
    const Json& server = conflict["server"]["data"];
    Merged merged = merge(conflict["base"]["data"], local, server, prefer);
    if (conflict["kind"].text() == "route") drop_repeated_steps(merged.data, local, server);
    return merged;
}

// The operations that bring the server from its version to the merged one. The cards of a selection go by themselves.
std::vector<Json> operations(const Json& conflict, const std::vector<QueuedWork>& work, const Json& merged) {
    const Json& server = conflict["server"]["data"];
    const std::string_view kind = conflict["kind"].text();
    Json update{{"kind", kind}, {"id", conflict["id"]}, {"action", "update"}};
    if (kind == "route") {
        if (same(merged, server)) return {};
        update = payload_for_all(work);
        update.set("action", "update");
        update.set("structure", merged);
        return {update};
    }
    std::vector<Json> operations;
    // Membership is an operation of its own, so a change of cards alone sends no update, and a
    // change of title alone sends no cards.
    if (!same(merged["cardIds"], server["cardIds"])) {
        operations.push_back(
            {{"kind", kind}, {"id", conflict["id"]}, {"action", "membership"}, {"cardIds", merged["cardIds"]}});
    }
    bool changed = false;
    // One differing field is enough to send all those that the merged version has, the unchanged
    // ones too.
    for (const char* key : {"title", "description", "folderId", "parentId", "coverCardId"}) {
        if (!merged.contains(key)) continue;
        update.set(key, merged[key]);
        changed = changed || !same(merged[key], server[key]);
    }
    if (kind == "deck") update.set("deckKind", server["kind"]);
    if (changed) operations.push_back(std::move(update));
    return operations;
}

}  // namespace

Merged merge(const Json& base, const Json& local, const Json& server, Prefer prefer) {
    Merger merger{prefer};
    Json data = merger.object("", base, local, server);
    return {std::move(data), std::move(merger.disputed)};
}

bool applies(const Json& conflict) {
    const std::string_view kind = conflict["kind"].text();
    // A local deletion leaves no second version whose fields could be merged.
    return (kind == "folder" || kind == "deck" || kind == "route") && conflict["canKeepLocal"] == Json(true) &&
           conflict["local"]["action"].text() != "delete";
}

Result<Json::Array> disputed(sql::Connection& connection, std::int64_t scope, const Json& conflict) {
    TRY_LET(const auto work, unsettled_work(connection, scope, conflict["kind"].text(), conflict["id"].text()));
    return merge_conflict(conflict, work, Prefer::Neither).disputed;
}

Result<bool> settle(sql::Transaction& transaction, std::int64_t scope, const Json& conflict, Prefer prefer) {
    const std::string_view kind = conflict["kind"].text();
    const std::string_view id = conflict["id"].text();
    const Json& server = conflict["server"];
    TRY_LET(const auto work, unsettled_work(transaction.connection(), scope, kind, id));
    const Merged merged = merge_conflict(conflict, work, prefer);
    // This has to come before the first write, as the caller is told that nothing was changed.
    if (prefer == Prefer::Neither && !merged.disputed.empty()) return false;

    TRY_LET(const auto queued, supersede(transaction, scope, work,
                                         {.kind = kind,
                                          .id = id,
                                          .payloads = operations(conflict, work, merged.data),
                                          .server_revision = server["revision"].integer()}));
    // The record keeps the server's revision and takes only the merged data. It counts as
    // materialized only when it was written and nothing is left to send; what write_version
    // returned is put back last.
    Json record = server;
    record.set("data", merged.data);
    Returned returned;
    TRY_LET(const bool written, write_version(transaction, scope, record, returned));
    TRY(set_materialized(transaction, scope, kind, id, written && !queued));
    TRY(restore_contents(transaction, scope, std::move(returned)));
    return true;
}

}  // namespace library::sync::entity_merge
