/*
 * Plays the server's half of a synchronisation against one device, without a network. The static
 * builders make records in the server's form, which pull hands over as an ordinary page and
 * snapshot as a complete state. In the other direction, receipt turns an offer made by the device
 * into the answer the device expects. Everything goes through sync, which returns refusals as
 * values, so a test can compare their text. The queries read the scope that the constructor sets.
 */
#pragma once

#include <string>
#include <utility>

#include "../editor.h"
#include "base/base64.h"
#include "store/fingerprint.h"

namespace test {

// An account's library on one device, and what a server would tell it.
struct Exchange : Editor {
    Exchange() {
        // The account comes first, because the workspace is looked up by its ids.
        who = account();
        scope = must(library::ensure_workspace(connection(), who.user_id, who.workspace_id));
    }

    // One request of a synchronisation, or the message of its refusal.
    Json sync(Json request) {
        // A refusal becomes a JSON string, so is_string() tells it from an accepted request, which
        // gives null or data.
        auto answer = run_command({{"type", "sync"}, {"request", std::move(request)}});
        return answer ? std::move(*answer) : Json(answer.error().presentation().message);
    }
    // Repeated pulls may use the same cursor: whether a record is news depends on its revision,
    // not on this value.
    Json pull(Json::Array changes, const std::string& cursor = "g1:1") {
        return sync({{"type", "apply"}, {"cursor", cursor}, {"changes", std::move(changes)}});
    }
    // A whole snapshot in one page.
    Json snapshot(Json::Array changes) {
        // Offset 0 together with more=false makes the first page also the last, so the snapshot is
        // staged and applied by this one request.
        return sync({{"type", "stage_snapshot"},
                     {"token", "s"},
                     {"cursor", "g1:9"},
                     {"offset", 0},
                     {"after", 0},
                     {"more", false},
                     {"changes", std::move(changes)},
                     {"versions", versions()},
                     {"scoped", false}});
    }
    // The number for each kind is the projectionVersion that record and gone write. Change them
    // together.
    static Json versions() { return {{"card", 1}, {"deck", 1}, {"folder", 1}, {"route", 1}}; }

    static Json record(const std::string& kind, const std::string& entity, const std::string& deck,
                       std::int64_t revision, Json data) {
        return {{"kind", kind},         {"id", entity},           {"deckId", deck},         {"action", "upsert"},
                {"revision", revision}, {"projectionVersion", 1}, {"data", std::move(data)}};
    }
    // There is no data member, only the action. Tests about access pass "blocked" or "restore"
    // here instead of the default.
    static Json gone(const std::string& kind, const std::string& entity, const std::string& deck, std::int64_t revision,
                     const std::string& action = "deleted") {
        return {{"kind", kind},     {"id", entity},         {"deckId", deck},
                {"action", action}, {"revision", revision}, {"projectionVersion", 1}};
    }
    // A folder belongs to no deck, so its own id also fills deckId.
    static Json server_folder(const std::string& entity, std::int64_t revision, Json parent = nullptr) {
        return record("folder", entity, entity, revision, {{"title", "Папка"}, {"parentId", std::move(parent)}});
    }
    static Json server_deck(const std::string& entity, std::int64_t revision, Json in_folder = nullptr,
                            const std::string& title = "Колода") {
        return record("deck", entity, entity, revision,
                      {{"lineId", entity},
                       {"title", title},
                       {"description", nullptr},
                       {"kind", "deck"},
                       {"folderId", std::move(in_folder)},
                       {"createdAt", 1'767'224'700},
                       {"coverCardId", nullptr},
                       {"editable", true}});
    }
    static Json server_selection(const std::string& entity, std::int64_t revision, Json::Array cards) {
        Json result = server_deck(entity, revision);
        // This is a copy, so the changed data has to be set back into the record below.
        Json data = result["data"];
        data.set("kind", "selection");
        data.set("cardIds", Json::array(std::move(cards)));
        result.set("data", std::move(data));
        return result;
    }
    static Json server_card(const std::string& entity, const std::string& deck, std::int64_t revision,
                            const std::string& title = "Карточка") {
        // The content is taken from a local edit, so both sides describe a card alike. Only the id
        // and the version are then replaced by the server's.
        Json bundle = card(entity, deck, 0, title)["bundle"];
        bundle.set("id", entity);
        bundle.set("contentVersion", revision);
        return record("card", entity, deck, revision,
                      {{"cardKey", entity},
                       {"createdAt", 1'767'224'700},
                       {"editorRevision", revision},
                       {"bundle", std::move(bundle)},
                       {"assetRefs", Json::array()}});
    }
    static Json server_route(const std::string& entity, const std::string& deck, std::int64_t revision,
                             const std::string& card_id) {
        return record("route", entity, deck, revision, route(entity, deck, "create", card_id)["structure"]);
    }

    // How the server answers an operation that it was sent.
    static Json receipt(const Json& offer, const std::string& status, std::int64_t revision = 1) {
        // The envelope is text inside the offer and must be parsed to find which entity it was
        // about. The operation id and the fingerprint are copied from the offer itself, and ack
        // compares them with what was sent.
        const Json envelope = must(Json::parse(offer["envelope"].text()));
        return {{"operationId", offer["operationId"]},
                {"fingerprint", offer["fingerprint"]},
                {"status", status},
                {"id", envelope["id"]},
                {"kind", envelope["kind"]},
                {"revision", revision}};
    }

    // The titles of a table's rows, in their order.
    std::string titles(const std::string& table) {
        // The inner query sorts, since group_concat alone promises no order. A table name can't be
        // bound as a parameter, so it is joined into the text.
        return text("SELECT group_concat(title,',') FROM (SELECT title FROM " + table + " WHERE scope=? ORDER BY id)",
                    scope);
    }
    std::int64_t count(const std::string& table) {
        return integer("SELECT count(*) FROM " + table + " WHERE scope=?", scope);
    }
    std::string damage() {  // what the database's own checks find
        // One row comes back for each broken reference. Without any, the aggregate is null, which
        // the tests expect to read as an empty string.
        return text("SELECT group_concat(\"table\") FROM pragma_foreign_key_check");
    }
};

}  // namespace test
