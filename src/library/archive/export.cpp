/*
 * Gathers one deck from the local database and the image files into an archive in memory, then has
 * it written into an open file. Every card gets its archive key before anything else is built,
 * because links, assignment sources, routes and previews are all translated from card ids through
 * that one map. Values are merged from the local rows, the server's last version, the catalog and
 * the record an earlier import left, with a fixed preference for each. The first error ends the
 * export, and the file is written to only once the whole deck has been gathered.
 */
#include <glib.h>

#include <algorithm>
#include <map>
#include <memory>
#include <set>

#include "base/text.h"
#include "deck_archive/contents.h"
#include "deck_archive/images.h"
#include "deck_archive/links.h"
#include "deck_archive/manifest.h"
#include "library/archive.h"
#include "library/assets.h"
#include "library/card_projection.h"
#include "library/downloads/downloaded_route.h"
#include "library/visibility.h"

namespace library {

namespace {

using deck_archive::contents::Archive;
using deck_archive::contents::ArchiveCard;
using deck_archive::contents::valid_key;
using deck_archive::contents::valid_text;
using Keys = std::map<std::string, std::string, std::less<>>;  // archive keys by identifier

const LibraryError malformed = LibraryError::invalid("Неверная структура материала.");

// Keeps a stored key only when valid_key accepts it. The fallback isn't checked, so callers pass
// an identifier or a fixed word such as "default".
std::string key_or(const Json& value, std::string_view fallback) {
    return std::string(valid_key(value.text()) ? value.text() : fallback);
}

// A library holds more than a deck file can carry. Whoever wants a copy has to know what to change.
const LibraryError title_unfit =
    LibraryError::invalid("Колоду нельзя сохранить в файл: её название должно содержать от 2 до 160 символов.");
const LibraryError empty_deck = LibraryError::invalid("В колоде нет карточек.");
// The number in this sentence is plain text, while run compares with max_cards. The two have to
// change together.
const LibraryError too_many_cards = LibraryError::invalid(
    "Колоду нельзя сохранить в файл: в него помещается до 300 карточек. Разделите колоду на несколько.");
const LibraryError description_unfit =
    LibraryError::invalid("Колоду нельзя сохранить в файл: её описание длиннее 2000 символов. Сократите описание.");
const LibraryError card_unfit = LibraryError::invalid(
    "Колоду нельзя сохранить в файл: в одной из карточек есть слишком длинный текст, пустая диаграмма или таблица"
    " больше 8 столбцов или 40 строк.");
const LibraryError image_unfit = LibraryError::invalid(
    "Колоду нельзя сохранить в файл: в одной из карточек есть изображение больше 5 МБ или 16 мегапикселей"
    " либо в формате GIF.");

// This one is for a user whose images also lie on the server, where loading the deck can help. The
// installation's own user gets image_damaged instead; server_has_images_ decides.
const LibraryError image_not_loaded =
    LibraryError::invalid("Изображение ещё не загружено. Подключитесь к интернету и загрузите колоду.");
const LibraryError image_damaged = LibraryError::invalid(
    "Колоду нельзя сохранить в файл: файл одного из изображений повреждён. Замените изображение, которое не видно на"
    " карточке.");

// The first text that isn't empty, else null.
Json first_string(std::initializer_list<const Json*> values) {
    for (const Json* value : values) {
        if (!value->text().empty()) return *value;
    }
    return nullptr;
}

// Answers the first element whose member has this text. With no list or no match it answers a
// static null, so a caller can index the result further without a check. The result is a reference
// into the list, which must outlive it.
const Json& find_by(const Json& list, std::string_view key, std::string_view value) {
    static const Json none;
    if (!list.items()) return none;
    const auto found =
        std::ranges::find(*list.items(), value, [&](const Json& element) { return element[key].text(); });
    return found == list.items()->end() ? none : *found;
}

// Falls back to an empty object when neither value is one, so the caller can set members on the
// result at once.
Json object_or(const Json& value, const Json& fallback) {
    if (value.is_object()) return value;
    return fallback.is_object() ? fallback : Json::object();
}

// A query without a result gives null, not an error, and each caller decides what that means:
// exportable_deck makes it Missing, others go on to their next source. Text that isn't JSON does
// end the export.
template <typename... Values>
Result<Json> json_or_null(sql::Connection& connection, std::string_view sql, const Values&... values) {
    TRY_LET(const auto text, connection.first_text(sql, values...));
    if (!text) return Json();
    TRY_LET(Json value, Json::parse(*text));
    return value;
}

// The server's last version of a deck or card.
Result<Json> shadow(sql::Connection& connection, std::int64_t scope, std::string_view kind, const std::string& id) {
    // The filter on the action makes an entity whose last server record is anything but an upsert
    // look as if the server had no version of it.
    return json_or_null(connection,
                        "SELECT json_extract(canonical_json,'$.data') FROM local_server_shadows WHERE scope=?"
                        " AND entity_kind=? AND entity_id=? AND json_extract(canonical_json,'$.action')='upsert'",
                        scope, kind, id);
}

// One export of one deck. run may be called once only, since it moves the finished archive out.
// The connection, the image directory and the deck id are held by reference and must live until
// run returns.
class Export {
public:
    Export(sql::Connection& connection, const std::filesystem::path& assets, std::int64_t scope,
           const std::string& deck_id)
        : connection_(connection), assets_(assets), scope_(scope), deck_id_(deck_id) {}

    Result<Archive> run(const std::string& user_id, const std::string& workspace_id) {
        TRY_LET(const Json deck, exportable_deck());
        TRY_LET(const Json catalog,
                json_or_null(connection_,
                             "SELECT metadata FROM local_library_catalog_visible WHERE scope=? AND deck_id=?", scope_,
                             deck_id_));
        TRY_LET(const Json server_deck, shadow(connection_, scope_, "deck", deck_id_));
        // Read before describe_deck, add_card and publication, which all fall back on this record.
        TRY_LET(record_, archive::metadata(connection_, user_id, workspace_id, deck_id_));

        if (!valid_text(deck["title"], 2, 160)) return std::unexpected(title_unfit);
        if (text::length(deck["description"].text()) > 2000) return std::unexpected(description_unfit);
        server_has_images_ = user_id != installation_user;
        line_id_ = deck["lineId"].text();
        cover_ = deck["coverCardId"].text();
        archive_.deck = describe_deck(deck, catalog, server_deck);
        // All cards are named before the first is added, because a card may link to one that comes
        // later in the order.
        TRY(name_cards());
        // Both counts are checked before add_card starts to read image files, so a deck that can't
        // fit fails early.
        if (card_ids_.empty()) return std::unexpected(empty_deck);
        if (card_ids_.size() > deck_archive::contents::max_cards) return std::unexpected(too_many_cards);
        for (const std::string& id : card_ids_) TRY(add_card(id));
        TRY(add_routes());
        archive_.publication = publication(server_deck["archivePublication"]);
        // The source the server knows goes before the one recorded at import.
        archive_.source = server_deck["archiveSource"].is_object() ? server_deck["archiveSource"] : record_["source"];
        // A member isn't moved out by a plain return; without the move, all image bytes would be
        // copied.
        return std::move(archive_);
    }

private:
    // Selections, the built-in deck and what is not fully on this device can't be exported.
    Result<Json> exportable_deck() {
        // The title, description and cover are the local ones, so edits that haven't reached the
        // server are exported too.
        TRY_LET(Json deck,
                json_or_null(connection_,
                             "SELECT json_object('lineId',d.line_id,'title',d.title,'description',d.description,"
                             "'coverCardId',d.cover_card_id) FROM local_decks d"
                             " WHERE d.scope=? AND d.id=? AND d.kind='deck' AND d.installer_digest IS NULL"
                             " AND " DECK_VISIBLE " AND " DECK_ACCESSIBLE,
                             scope_, deck_id_));
        // All conditions stand in the query, so a deck that doesn't exist and one that may not be
        // exported give the same answer.
        if (deck.is_null()) return std::unexpected(LibraryError::Missing);
        return deck;
    }

    // Starts from the server's archive description, or else from the import record, so members
    // this code doesn't know travel on. The line, title and description of the local deck then
    // overwrite it, while the version label and the catalog texts only fill gaps.
    Json describe_deck(const Json& deck, const Json& catalog, const Json& server_deck) const {
        Json described = object_or(server_deck["archive"], record_["deck"]);
        described.set("lineId", deck["lineId"]);
        described.set("key", key_or(described["key"], line_id_));
        described.set("title", deck["title"]);
        described.set("description", deck["description"]);
        if (described["versionLabel"].is_null()) {
            described.set("versionLabel", first_string({&server_deck["sourceVersion"], &catalog["source_version_label"],
                                                        &catalog["version_label"]}));
        }
        // Each pair holds the member name in the archive and the matching name in the catalog
        // metadata. A text already present is never replaced.
        for (const auto& [key, catalog_key] :
             {std::pair("fullDescription", "full_description"), std::pair("learningOutcomes", "learning_outcomes"),
              std::pair("requirements", "requirements"), std::pair("aiDescription", "ai_description")}) {
            if (described[key].is_null() && !catalog[catalog_key].is_null()) described.set(key, catalog[catalog_key]);
        }
        return described;
    }

    // Fixes the order of the cards and gives each a key that is unique in the archive. Cards with
    // a sort order from the server come first, since IS NULL yields 0 for them and 1 for the rest;
    // the others follow by creation time, then by id. With orders 0 and 1 and one card made here,
    // the local card comes third.
    Result<void> name_cards() {
        TRY_LET(const auto cards,
                connection_.rows<Json>(
                    "SELECT json_array(c.id,c.card_key) FROM local_cards c LEFT JOIN local_server_shadows s"
                    " ON s.scope=c.scope AND s.entity_kind='card' AND s.entity_id=c.id"
                    " WHERE c.scope=? AND c.deck_id=? AND NOT " CARD_DELETED
                    " ORDER BY json_extract(s.canonical_json,'$.data.sortOrder') IS NULL,"
                    "json_extract(s.canonical_json,'$.data.sortOrder'),c.created_at,c.id",
                    scope_, deck_id_));
        std::set<std::string> taken;
        for (const Json& card : cards) {
            const std::string id(card.items()->front().text());
            std::string key = key_or(card.items()->back(), id);
            // If two cards carry the key "intro", the first in order keeps it and the second gets
            // its own id.
            if (taken.contains(key)) key = id;
            taken.insert(key);
            card_keys_.emplace(id, std::move(key));
            card_ids_.push_back(id);
        }
        return {};
    }

    // Turns a card's local document into the portable one: images are named by archive key, links
    // by card key. card_keys_ must be complete before the first call.
    Result<void> add_card(const std::string& id) {
        TRY_LET(const Json card, card_projection(connection_, scope_, id, false));
        TRY_LET(const Json server_card, shadow(connection_, scope_, "card", id));
        const std::string& key = card_keys_.at(id);
        const Json& record = record_["cards"][key];
        const Json& bundle = card["bundle"];

        Json document = bundle["document"];
        // The loop below takes the nodes for granted, so a document without a node list ends the
        // export here.
        if (!document["nodes"].items()) return std::unexpected(malformed);
        Keys images;  // by handle
        for (Json& node : *document.members()->at("nodes").items()) {
            if (node["type"].text() != "image") continue;
            const std::string handle(node["assetId"].text());
            // An image node that has only a placeholder has no picture to export and stays as it
            // is. Without a placeholder it goes on to add_image, which needs a matching asset
            // reference.
            if (handle.empty() && node["placeholder"].is_object()) continue;
            // Nodes of one card that show the same image share one archive entry. A second call to
            // add_image for the same handle would store the bytes again under another key.
            if (!images.contains(handle)) {
                TRY_LET(std::string image, add_image(card, handle, key, record, server_card));
                images.emplace(handle, std::move(image));
            }
            node.erase("assetId");
            node.erase("previewUrl");
            node.set("assetKey", images.at(handle));
        }
        // The callback has no key for a card outside this deck and answers nullopt for it. This
        // has to run before the document is moved into the payload.
        const auto targets = deck_archive::links::rewrite_card_links(document, [this](const std::string& target) {
            const auto found = card_keys_.find(target);
            return found == card_keys_.end() ? std::nullopt : std::optional(found->second);
        });
        Json links = Json::array();
        for (const std::string& target : targets) links.push_back({{"target", target}});
        TRY_LET(Json assignment, portable_assignment(bundle["assignment"]));

        ArchiveCard exported{key, std::nullopt, {}};
        const Json quality = first_string({&server_card["archiveQualityStatus"], &record["qualityStatus"]});
        if (quality.is_string()) exported.quality_status = *quality.string();
        // The asset list stays empty here: the images go into archive_.assets, each with the key
        // of its card.
        exported.payload = {{"key", key},
                            {"title", bundle["title"]},
                            {"description", bundle["description"]},
                            {"assignment", std::move(assignment)},
                            {"tags", bundle["meta"]["tags"]},
                            {"isCoverCard", id == cover_},
                            {"document", std::move(document)},
                            {"assets", Json::array()},
                            {"recallItems", reduced(bundle["recallItems"], {"context", "prompt", "answer"})},
                            {"quizzes", quizzes(bundle["quizzes"])},
                            {"links", std::move(links)}};
        // Checked on a copy, so that whatever normalize_card does to its argument doesn't reach
        // the exported payload. One refused card ends the whole export.
        Json checked = exported.payload;
        if (!deck_archive::contents::normalize_card(checked)) return std::unexpected(card_unfit);
        archive_.cards.push_back(std::move(exported));
        return {};
    }

    // Adds one image of a card and answers its key.
    Result<std::string> add_image(const Json& card, const std::string& handle, const std::string& card_key,
                                  const Json& record, const Json& server_card) {
        const Json& reference = find_by(card["assetRefs"], "handle", handle);
        if (reference.is_null()) return std::unexpected(LibraryError::Missing);
        const std::string asset_id(reference["assetId"].text());
        // The key from the import record goes first, then the server's, then the handle, and last
        // the asset id. An imported image thus keeps the key it came with.
        const Json preferred = first_string(
            {&record["assetKeys"][handle], &find_by(server_card["assetRefs"], "handle", handle)["archiveKey"]});
        std::string key = key_or(preferred, key_or(handle, asset_id));
        // Keys are unique across the whole archive, not just within a card. If two cards each
        // bring an image with the key "map", the first keeps it and the second takes its asset id;
        // if that is in use too, the export fails.
        if (!image_keys_.insert(key).second) {
            key = asset_id;
            if (!image_keys_.insert(key).second) return std::unexpected(LibraryError::Storage);
        }

        // Remembers which entry the bytes came from, because the MIME type must be taken from the
        // same one. A fallback may be in another format than the image first asked for.
        const Json* file = &reference;
        auto bytes = assets::verified_bytes(assets_, reference["bytesHash"].text());
        if (!bytes) {
            file = &card["assetFallbacks"][handle];
            bytes = assets::verified_bytes(assets_, (*file)["bytesHash"].text());
        }
        if (!bytes) return std::unexpected(server_has_images_ ? image_not_loaded : image_damaged);
        // The size is compared first, so image_details never has to look at a file above the
        // limit.
        if (bytes->size() > deck_archive::container::max_asset_bytes || !deck_archive::image_details(*bytes)) {
            return std::unexpected(image_unfit);
        }
        // The measures come from the bundle's asset entry, not from the file itself; a missing or
        // unfit number is written as 0.
        const Json& size = find_by(card["bundle"]["assets"], "id", handle);
        archive_.assets.push_back({key, card_key, std::string((*file)["mimeType"].text()),
                                   static_cast<std::uint32_t>(size["width"].unsigned_integer().value_or(0)),
                                   static_cast<std::uint32_t>(size["height"].unsigned_integer().value_or(0)),
                                   std::move(*bytes)});
        return key;
    }

    // Copies just the named members, which leaves local identifiers out of the archive. The result
    // is an array even when the input isn't one, so quizzes can walk it without a check.
    static Json reduced(const Json& list, std::initializer_list<const char*> members) {
        Json kept = Json::array();
        if (!list.items()) return kept;
        for (const Json& element : *list.items()) {
            Json copy = Json::object();
            for (const char* member : members) copy.set(member, element[member]);
            kept.push_back(std::move(copy));
        }
        return kept;
    }

    // Two passes are needed: the first keeps the answer options whole, and the second cuts each of
    // them down to its portable members.
    static Json quizzes(const Json& list) {
        Json kept = reduced(list, {"prompt", "context", "position", "items"});
        for (Json& quiz : *kept.items()) {
            quiz.set("items", reduced(quiz["items"], {"text", "explanation", "isCorrect"}));
        }
        return kept;
    }

    // A source that names a card by its id names it by line and key instead.
    Result<Json> portable_assignment(Json assignment) const {
        if (!assignment["sources"].items()) return assignment;
        for (Json& source : *assignment.members()->at("sources").items()) {
            const Json& reference = source["reference"];
            // Only a direct reference holds a card id of this device. The other kinds pass through
            // unchanged.
            if (reference["kind"].text() != "direct") continue;
            const auto card = card_keys_.find(reference["card_id"].text());
            // A card outside this deck has no key in the archive. The export stops here rather
            // than carry an id that means nothing elsewhere.
            if (card == card_keys_.end()) {
                return std::unexpected(LibraryError::invalid("Источник задания недоступен для экспорта."));
            }
            // For a card with the key "intro", kind "direct" with its card_id becomes kind
            // "line_card" with this deck's line_id and the card_key "intro".
            source.set("reference", {{"kind", "line_card"}, {"line_id", line_id_}, {"card_key", card->second}});
        }
        return assignment;
    }

    // Adds the downloaded route first and then the local ones, ordered by id.
    Result<void> add_routes() {
        TRY_LET(const Json downloaded, downloads::downloaded_route(connection_, scope_, deck_id_));
        TRY_LET(
            const auto routes,
            connection_.rows<Json>(
                "SELECT json_object('id',id,'structure',json(structure)) FROM local_routes WHERE scope=? AND deck_id=?"
                " ORDER BY id",
                scope_, deck_id_));
        // Only a literal true counts, so a route without the flag isn't the default.
        const auto is_default = [](const Json& route) { return route["structure"]["isDefault"] == Json(true); };
        // The downloaded route is exported as the default one. It is left out when a local route
        // already has that role, or the archive would name two.
        if (downloaded.is_object() && std::ranges::none_of(routes, is_default)) {
            archive_.routes.push_back(route(downloaded, true));
        }
        for (const Json& own : routes) archive_.routes.push_back(route(own, is_default(own)));
        return {};
    }

    // A default route without a valid archive key gets the key "default", any other its own id.
    // Sections fall back on their ids in the same way.
    Json route(const Json& route, bool is_default) const {
        const Json& structure = route["structure"];
        Json sections = Json::array();
        if (structure["sections"].items()) {
            for (const Json& section : *structure["sections"].items()) {
                sections.push_back({{"key", key_or(section["archiveKey"], section["id"].text())},
                                    {"title", section["title"]},
                                    {"description", section["description"]},
                                    {"requirements", section["requirements"]},
                                    {"cards", route_cards(section["items"])}});
            }
        }
        return {{"key", key_or(structure["archiveKey"], is_default ? "default" : route["id"].text())},
                {"title", structure["title"]},
                {"description", structure["description"]},
                {"isDefault", is_default},
                {"quizPolicy", structure["quizPolicy"]},
                {"cards", route_cards(structure["unsectionedItems"])},
                {"sections", std::move(sections)}};
    }

    // Routes may still name cards that were deleted since; those are left out.
    Json route_cards(const Json& items) const {
        Json cards = Json::array();
        if (!items.items()) return cards;
        for (const Json& item : *items.items()) {
            const auto card = card_keys_.find(item["cardId"].text());
            if (card != card_keys_.end()) cards.push_back(card->second);
        }
        return cards;
    }

    // Merges the recorded publication with the server's, member by member, the server's value
    // winning. The preview cards are then worked out anew, since the server names them by id and
    // the archive by key.
    Json publication(const Json& server_publication) const {
        Json publication = object_or(record_["publication"], Json::object());
        if (const Json::Object* members = server_publication.members()) {
            for (const auto& [key, value] : *members) publication.set(key, value);
        }
        Json preview = Json::array();
        // The mere presence of the id list decides. If it is there but empty, the preview is
        // empty, even when the import record lists keys.
        if (publication.contains("previewCardIds")) {
            if (const Json::Array* ids = publication["previewCardIds"].items()) {
                for (const Json& id : *ids) {
                    const auto card = card_keys_.find(id.text());
                    if (card != card_keys_.end()) preview.push_back(card->second);
                }
            }
        } else if (const Json::Array* keys = record_["publication"]["previewCardKeys"].items()) {
            for (const Json& key : *keys) {
                // A recorded key counts only while a card of this deck still has it. The map is
                // ordered by id, so finding a key means looking through its values.
                if (std::ranges::any_of(card_keys_, [&](const auto& card) { return card.second == key.text(); })) {
                    preview.push_back(key);
                }
            }
        }
        // Neither list may stay as it was: ids mean nothing outside this library, and old keys may
        // name cards that are gone. The new list is set only when it has entries.
        publication.erase("previewCardIds");
        publication.erase("previewCardKeys");
        if (!preview.items()->empty()) publication.set("previewCardKeys", std::move(preview));
        // With nothing left to tell, the publication is null and not an empty object.
        return publication.members()->empty() ? Json() : publication;
    }

    sql::Connection& connection_;
    const std::filesystem::path& assets_;
    std::int64_t scope_;
    const std::string& deck_id_;

    Archive archive_;
    Json record_;  // what an imported deck kept of its archive
    // Only chooses the sentence for an image whose bytes can't be read.
    bool server_has_images_ = false;
    std::string line_id_;
    // A card id, compared with each card to set its cover flag.
    std::string cover_;
    std::vector<std::string> card_ids_;  // in the archive's order
    // Holds the cards of this deck that aren't deleted; an id missing here can't be named in the
    // archive.
    Keys card_keys_;
    // Shared by all cards of the export, see add_image.
    std::set<std::string> image_keys_;
};

// Formats seconds since the epoch, so 0 gives 1970-01-01T00:00:00Z. A negative time, or one GLib
// can't represent, is an error.
Result<std::string> utc_text(std::int64_t now) {
    const std::unique_ptr<GDateTime, decltype(&g_date_time_unref)> time(
        now < 0 ? nullptr : g_date_time_new_from_unix_utc(now), g_date_time_unref);
    if (!time) return std::unexpected(LibraryError::Storage);
    const std::unique_ptr<char, decltype(&g_free)> text(g_date_time_format(time.get(), "%Y-%m-%dT%H:%M:%SZ"), g_free);
    if (!text) return std::unexpected(LibraryError::Storage);
    return std::string(text.get());
}

}  // namespace

Result<deck_archive::container::File> archive::write(const Workspace& workspace, const std::string& deck_id,
                                                     deck_archive::container::File file) {
    // Scope 0 is answered as a missing deck before any query is made.
    if (workspace.scope == 0) return std::unexpected(LibraryError::Missing);
    const Context& context = workspace.context;
    // The whole archive is in memory before the file is touched, so a deck that can't be exported
    // leaves the file empty.
    TRY_LET(const Archive archive, Export(workspace.connection, workspace.images, workspace.scope, deck_id)
                                       .run(context.user_id, context.workspace_id));
    TRY_LET(const std::string exported_at, utc_text(context.current_time));
    auto written = archive.write(std::move(file), exported_at);
    if (!written) return std::unexpected(archive::library_error(written.error()));
    return std::move(*written);
}

}  // namespace library
