/*
 * Lets a test drive a library with JSON commands in the form the interface sends. The static
 * builders only make change objects, so a test can alter one before sending it. edit() passes a
 * change through mutate() to run_command(), which decodes it, runs it on the profile's connection
 * and reads the answer back from text. All edits of one Editor share its database, its library and
 * its `who`, so they build on each other: a deck has to be created before the cards that go into
 * it.
 */
#pragma once

#include <string>

#include "base/identifier.h"
#include "library/library.h"
#include "support/profile.h"

namespace test {

// Different images for different shades, with a true PNG signature.
inline std::string png_base64(char shade) { return std::string("iVBORw0KGgoAAAA") + shade; }

// An installation profile and its library, edited by the interface's own commands.
struct Editor : Profile {
    // The Profile base is constructed before this member, so its connection and directory are
    // ready when the library opens.
    library::Library library = must(library::Library::open(connection(), directory));
    // Kept between commands: a change to its rights or limits holds for every later edit until the
    // test sets it again.
    library::Context who = context();

    library::Result<Json> run_command(Json command) {
        // Taken anew for each command, so a test that moves `now` needs no new context.
        who.current_time = now;
        TRY_LET(const Json answer, library.run(connection(), who, must(library::Command::decode(command))));
        return must(Json::parse(answer.dump()));  // as the interface reads it: some lists are only text until then
    }
    // The default is evaluated at each call, so separate edits get separate operation ids. Pass
    // the same id twice to repeat a request.
    library::Result<Json> mutate(Json change, const std::string& operation = library::new_operation_id()) {
        return run_command(Json{{"type", "mutate"}, {"operation", operation}, {"change", std::move(change)}});
    }
    // Uses a fresh context, so changes made to `who` do not reach this call.
    library::Workspace workspace() { return must(library.workspace(connection(), context())); }
    // The answer of an edit, or the message of its refusal.
    Json edit(Json change, const std::string& operation = library::new_operation_id()) {
        auto answer = mutate(std::move(change), operation);
        return answer ? std::move(*answer) : Json(answer.error().presentation().message);
    }

    // The spaces around the title are deliberate: a created folder has to come back as "Папка". A
    // null parent puts it at the top level.
    static Json folder(const std::string& folder_id, const std::string& action = "create", Json parent = nullptr) {
        return {{"kind", "folder"}, {"action", action}, {"id", folder_id}, {"title", " Папка "}, {"parentId", parent}};
    }
    static Json deck(const std::string& deck_id, const std::string& action = "create", Json folder_id = nullptr) {
        return {{"kind", "deck"},
                {"action", action},
                {"id", deck_id},
                {"deckKind", "deck"},
                {"lineId", deck_id},
                {"title", "Колода"},
                {"folderId", std::move(folder_id)}};
    }
    // The cards are sent in the order given, which the library has to keep.
    static Json selection(const std::string& deck_id, const std::string& action, Json::Array cards) {
        Json change = deck(deck_id, action);
        change.set("deckKind", "selection");
        change.set("cardIds", Json::array(std::move(cards)));
        return change;
    }
    static Json route(const std::string& route_id, const std::string& deck_id, const std::string& action,
                      const std::string& card_id) {
        // The same card stands in the route twice, as TM1 inside the section and as TM2 outside
        // it.
        Json item{{"id", id("TM1")}, {"cardId", card_id}};
        Json section{{"id", id("SE1")}, {"title", "Раздел"}, {"items", Json::array({item})}};
        return {{"kind", "route"},
                {"action", action},
                {"id", route_id},
                {"deckId", deck_id},
                {"structure", Json{{"title", "Маршрут"},
                                   {"sections", Json::array({section})},
                                   {"unsectionedItems", Json::array({Json{{"id", id("TM2")}, {"cardId", card_id}}})}}}};
    }
    static Json removal(const std::string& kind, const std::string& entity) {
        return {{"kind", kind}, {"action", "delete"}, {"id", entity}};
    }
    // A card with one text; `images` are handles in the bundle.
    static Json card(const std::string& card_id, const std::string& deck_id, std::int64_t expected_revision,
                     const std::string& title = "Карточка", std::initializer_list<const char*> images = {}) {
        Json assets = Json::array();
        Json nodes = Json::array({Json{{"id", "text"},
                                       {"type", "text"},
                                       {"content", Json{{"format", "html"}, {"html", "<p>" + title + "</p>"}}}}});
        // One handle names the asset, its node and the node's reference to the asset. The blob
        // URLs and the file field mean something only to the interface, and must not end up in the
        // queued payload.
        for (const char* handle : images) {
            assets.push_back(Json{{"id", handle}, {"mimeType", "image/png"}, {"url", "blob:1"}, {"file", 1}});
            nodes.push_back(Json{{"id", handle}, {"type", "image"}, {"assetId", handle}, {"previewUrl", "blob:1"}});
        }
        // Revision 0 stands for a card that does not exist yet. Any other value is the revision
        // this edit was based on, and a stale one is refused.
        return {{"kind", "card"},
                {"action", expected_revision == 0 ? "create" : "update"},
                {"id", card_id},
                {"expectedLocalRevision", expected_revision},
                {"bundle", Json{{"deckId", deck_id},
                                {"title", title},
                                {"meta", Json{{"tags", Json::array({"Общий  Тег"})}}},
                                {"document", Json{{"schemaVersion", 2},
                                                  {"card", Json{{"orientation", "portrait"}}},
                                                  {"nodes", std::move(nodes)}}},
                                {"assets", std::move(assets)},
                                {"recallItems", Json::array()},
                                {"quizzes", Json::array()}}}};
    }
    static Json upload(Json change, const std::string& handle, const std::string& asset_id, const std::string& base64) {
        // Starts from the uploads already in the change, so calls can be chained, one for each
        // image.
        Json uploads = change["uploads"];
        uploads.set(handle, Json{{"assetId", asset_id}, {"base64", base64}});
        change.set("uploads", std::move(uploads));
        return change;
    }

    std::int64_t revision() { return integer("SELECT revision FROM local_workspaces WHERE id=?", scope); }
    // Later edits are queued beside those that may have reached the server.
    void send_all() { run("UPDATE local_outbox SET frozen_envelope='{}'"); }
    // The stored payload of an entity's latest edit.
    Json queued(const std::string& entity) {
        // Retired entries are not filtered out. The descending order alone puts the newest one
        // first.
        return must(
            Json::parse(text("SELECT payload FROM local_outbox WHERE entity_id=? ORDER BY sequence DESC", entity)));
    }
};

}  // namespace test
