/*
 * Builds a deck with its cards, images and routes out of an archive, through the same edits that
 * other changes use, inside one transaction. An ordinary import first looks for the same line and
 * version and answers that deck if there is one; the built-in deck instead replaces its
 * predecessor. All card and route ids are fixed before anything is created, since the deck names
 * its default route and cards link to each other. Cards are created without links, which a second
 * round of edits puts in. An error at any step returns before the commit.
 */
#include <algorithm>
#include <map>
#include <vector>

#include "base/base64.h"
#include "base/identifier.h"
#include "base/json_list.h"
#include "deck_archive/contents.h"
#include "deck_archive/links.h"
#include "library/archive.h"
#include "library/edit.h"

namespace library {

namespace {

using deck_archive::contents::Archive;
using deck_archive::contents::ArchiveAsset;
using deck_archive::contents::ArchiveCard;
using Ids = std::map<std::string, std::string, std::less<>>;

// Where a new card stands in a selection, to put it back after the deck it belongs to was replaced.
struct Membership {
    // The selection that holds the card, not the deck the card belongs to.
    std::string deck_id;
    std::string card_id;
    std::int64_t position = 0;
};

// Finds the cards of this deck that other decks refer to. It joins through local_cards, so it must
// run before the old deck and its cards are deleted. The first plain ? is parameter 1, and ?2
// stands for the deck id in both places.
Result<std::vector<Membership>> foreign_memberships(sql::Connection& connection, std::int64_t scope,
                                                    const std::string& deck_id) {
    return connection.rows<Membership>(
        "SELECT r.deck_id, r.card_id, r.position FROM local_card_refs r JOIN local_cards c"
        " ON c.scope=r.scope AND c.id=r.card_id WHERE r.scope=? AND c.deck_id=?2 AND r.deck_id!=?2",
        scope, deck_id);
}

// The deck of the same line and version that this library already has or could download; null when there is none.
Result<Json> duplicate(sql::Connection& connection, const Context& context, std::int64_t scope, const Json& deck) {
    // The version label of a local deck is looked up in the import record, then in the server's
    // last version, then in the catalog. The second half of the query adds catalog decks without a
    // local row, so a deck in both places is listed once. Line ids that differ only in the case of
    // ASCII letters count as equal.
    TRY_LET(
        auto decks,
        connection.rows<Json>(
            "SELECT json_object('deck_id',d.id,'title',d.title,'version_label',coalesce("
            "(SELECT json_extract(w.document,'$.deck.versionLabel') FROM profile_work w"
            " WHERE w.user_id=?2 AND w.workspace_id=?3 AND w.id='material-archive:'||d.id),"
            "(SELECT json_extract(s.canonical_json,'$.data.archive.versionLabel') FROM local_server_shadows s"
            " WHERE s.scope=d.scope AND s.entity_kind='deck' AND s.entity_id=d.id),"
            "(SELECT coalesce(json_extract(c.metadata,'$.source_version_label'),json_extract(c.metadata,'$.version_label'))"
            " FROM local_library_catalog_visible c WHERE c.scope=d.scope AND c.deck_id=d.id)))"
            " FROM local_decks d WHERE d.scope=?1 AND d.kind='deck' AND d.line_id=?4 COLLATE NOCASE"
            " UNION ALL SELECT json_object('deck_id',c.deck_id,'title',json_extract(c.metadata,'$.title'),"
            "'version_label',coalesce(json_extract(c.metadata,'$.source_version_label'),"
            "json_extract(c.metadata,'$.version_label')))"
            " FROM local_library_catalog_visible c WHERE c.scope=?1"
            " AND json_extract(c.metadata,'$.line_id')=?4 COLLATE NOCASE"
            " AND NOT EXISTS(SELECT 1 FROM local_decks d WHERE d.scope=c.scope AND d.id=c.deck_id)",
            scope, context.user_id, context.workspace_id, deck["lineId"].text()));
    // Compared as JSON and not in the query, where = is never true for NULL. Two decks of one line
    // that both lack a label can thus match.
    const auto same =
        std::ranges::find_if(decks, [&](const Json& found) { return found["version_label"] == deck["versionLabel"]; });
    if (same == decks.end()) return Json();
    return std::move(*same);
}

// Creates the contents of one deck inside the caller's transaction, which it neither begins nor
// commits. run may be called once only, as it moves its collected records away. The transaction,
// workspace and archive are held by reference and must outlive it.
class Import {
public:
    Import(sql::Transaction& transaction, const Workspace& workspace, const Archive& archive, bool installer)
        : transaction_(transaction), workspace_(workspace), archive_(archive), installer_(installer),
          deck_id_(installer ? installer_deck_id : new_id()) {
        // Points into the caller's archive instead of copying the images, so the archive must not
        // change while this object lives.
        for (const ArchiveAsset& asset : archive.assets) assets_.emplace(asset.key, &asset);
    }

    const std::string& deck_id() const { return deck_id_; }

    // The order matters: ids first, then the deck, then the cards that name it, then their links,
    // and last the routes, which name cards.
    Result<void> run() {
        name_routes_and_cards();
        TRY(create_deck());
        for (const ArchiveCard& card : archive_.cards) TRY(create_card(card));
        // Only now does every link have its target.
        for (Json& update : link_updates_) TRY(edit(std::move(update)));
        // route_ids_ runs parallel to the archive's routes, so the index pairs each route with the
        // id that create_deck may already have named as the default.
        for (std::size_t i = 0; i < archive_.routes.size(); ++i) {
            TRY(create_route(route_ids_[i], archive_.routes[i]));
        }
        // The cover is set only here, because the card it names didn't exist when the deck was
        // created.
        TRY(transaction_->run("UPDATE local_decks SET cover_card_id=? WHERE scope=? AND id=?", card_ids_[cover_],
                              workspace_.scope, deck_id_));
        // Keeps what the archive said, so that a later export can give back the same keys, source
        // and publication.
        const Json record{{"cards", std::move(card_records_)},
                          {"deck", archive_.deck},
                          {"fingerprint", archive_.fingerprint},
                          {"publication", archive_.publication},
                          {"source", archive_.source}};
        // duplicate finds the version label through the same id prefix and the same place in the
        // document; a change here has to be made there too.
        TRY(transaction_->run("INSERT INTO profile_work(user_id,workspace_id,id,document) VALUES(?,?,?,?)",
                              workspace_.context.user_id, workspace_.context.workspace_id,
                              "material-archive:" + deck_id_, record.dump()));
        return {};
    }

private:
    // Each id of one import carries the same time, so ids made one after another differ only in
    // their random part and don't sort in the order they were made.
    std::string new_id() const { return archive::id_at(workspace_.context.current_time); }

    Result<Json> edit(Json change) { return edit_in(transaction_, workspace_, new_operation_id(), std::move(change)); }

    // The key "default" is enough, even without the flag. create_route writes the result as the
    // flag, so the deck and its routes agree.
    static bool is_default(const Json& route) {
        return route["isDefault"] == Json(true) || route["key"].text() == "default";
    }

    void name_routes_and_cards() {
        for (const Json& route : archive_.routes) {
            route_ids_.push_back(installer_ ? archive::installer_id("route", route["key"].text()) : new_id());
        }
        std::vector<std::string> ids;
        for (const ArchiveCard& card : archive_.cards) {
            ids.push_back(installer_ ? archive::installer_id("card", card.key) : new_id());
        }
        // Sorted, so that what is made in the same second keeps the archive's order.
        if (!installer_) {
            // The ids share their time, and only their random parts decide the order. If those
            // parts are 9, 2 and 5 for cards a, b and c, sorting gives a the 2, b the 5 and c the
            // 9, and a listing by id shows a, b, c. Ids of the built-in deck aren't sorted: each
            // belongs to its key, and moving them would give cards other ids than in the previous
            // build.
            std::ranges::sort(route_ids_);
            std::ranges::sort(ids);
        }
        for (std::size_t i = 0; i < ids.size(); ++i) card_ids_.emplace(archive_.cards[i].key, ids[i]);

        // Keys that name no card of the archive are skipped, without an error.
        for (const Json& key : elements(archive_.publication["previewCardKeys"])) {
            const auto card = card_ids_.find(key.text());
            if (card != card_ids_.end()) preview_.push_back(card->second);
        }
        // The first card marked as cover wins; without a mark it is the first card. The archive
        // must therefore hold at least one card.
        const auto cover = std::ranges::find_if(
            archive_.cards, [](const ArchiveCard& card) { return card.payload["isCoverCard"] == Json(true); });
        cover_ = (cover == archive_.cards.end() ? archive_.cards.front() : *cover).key;
    }

    Result<void> create_deck() {
        const auto route = std::ranges::find_if(archive_.routes, is_default);
        // The distance from the first route is also the index of its id. The route itself is
        // created later under this id; without a default route the value is null.
        const Json default_route =
            route == archive_.routes.end() ? Json() : Json(route_ids_[route - archive_.routes.begin()]);
        // The card list starts empty, as no card exists yet. Each card names the deck when it is
        // created.
        TRY(edit({{"kind", "deck"},
                  {"action", "create"},
                  {"id", deck_id_},
                  {"lineId", archive_.deck["lineId"]},
                  {"deckKind", "deck"},
                  {"title", archive_.deck["title"]},
                  {"description", archive_.deck["description"]},
                  {"cardIds", Json::array()},
                  {"archiveImport", archive_.deck},
                  {"archiveDefaultRouteId", default_route},
                  {"archiveSource", archive_.source},
                  {"archivePublication", archive_.publication}}));
        return {};
    }

    // The images of one card. Each card gets assets of its own, also when two show the same image.
    struct Images {
        Ids asset_ids;  // by archive key
        Json assets = Json::array();
        // The bytes in base64, by asset id, for the edit that creates the card.
        Json uploads = Json::object();
        // The reverse of asset_ids: archive keys by asset id, kept so that an export can find the
        // old key again.
        Json archive_keys = Json::object();
    };

    // Makes a new asset for an archive image and answers its id. The same key used twice in one
    // card gives the same asset; a key without an image in the archive ends the import.
    Result<std::string> place_image(Images& images, const std::string& key) {
        if (const auto known = images.asset_ids.find(key); known != images.asset_ids.end()) return known->second;
        const auto found = assets_.find(key);
        if (found == assets_.end()) return std::unexpected(LibraryError::Missing);
        const ArchiveAsset& asset = *found->second;
        const std::string id = new_id();
        images.uploads.set(id, {{"assetId", id}, {"base64", base64::encode(asset.bytes)}});
        images.assets.push_back({{"id", id},
                                 {"name", key},
                                 {"mimeType", asset.mime_type},
                                 {"width", asset.width},
                                 {"height", asset.height},
                                 {"url", ""},
                                 {"source", "api"}});
        images.archive_keys.set(id, key);
        images.asset_ids.emplace(key, id);
        return id;
    }

    // Translates the card from archive keys to new ids and creates it without links. A card with
    // links also leaves an update in link_updates_, to be run once all cards exist.
    Result<void> create_card(const ArchiveCard& card) {
        const Json& entry = card.payload;
        const std::string& id = card_ids_[card.key];
        Json document = entry["document"];
        if (!document["nodes"].items()) return std::unexpected(LibraryError::invalid("Неверная структура материала."));
        Images images;
        for (Json& node : *document.members()->at("nodes").items()) {
            // An image node without a key, such as a mere placeholder, stays as it is.
            if (node["type"].text() != "image" || !node["assetKey"].is_string()) continue;
            TRY_LET(std::string asset_id, place_image(images, *node["assetKey"].string()));
            node.set("assetId", std::move(asset_id));
            node.erase("assetKey");
        }
        // Two versions of the document are made. This one has its links translated to the new card
        // ids and waits for the second round.
        Json linked = document;
        const auto links = deck_archive::links::rewrite_card_links(linked, [this](const std::string& key) {
            const auto target = card_ids_.find(key);
            return target == card_ids_.end() ? std::nullopt : std::optional(target->second);
        });
        // The callback has no target for any link, so the first version names no card that may not
        // exist yet. It must run after the copy above, which still needs the archive's keys.
        deck_archive::links::rewrite_card_links(document, [](const std::string&) { return std::nullopt; });

        Json bundle{{"id", id},
                    {"deckId", deck_id_},
                    {"title", entry["title"]},
                    {"description", entry["description"].text()},
                    {"assignment", entry["assignment"]},
                    {"document", std::move(document)},
                    {"meta", Json{{"source", "local"}, {"tags", Json::array(elements(entry["tags"]))}}},
                    {"assets", std::move(images.assets)},
                    {"contentVersion", 0},
                    {"links", Json::array()},
                    {"recallItems", questions(entry["recallItems"], Question::Recall)},
                    {"quizzes", questions(entry["quizzes"], Question::Quiz)}};
        // A card on the preview list gets the whole list with its edit, any other an empty one.
        const bool preview = std::ranges::find(preview_, Json(id)) != preview_.end();
        // The bundle and the archive keys are copied into this edit, since both are needed again
        // below. Only the uploads are moved.
        TRY_LET(const Json created, edit({{"kind", "card"},
                                          {"action", "create"},
                                          {"id", id},
                                          {"archiveKey", card.key},
                                          {"archiveCover", card.key == cover_},
                                          {"archiveQualityStatus", card.quality_status},
                                          {"archiveAssetKeys", images.archive_keys},
                                          {"archivePreviewCardIds", Json::array(preview ? preview_ : Json::Array())},
                                          {"bundle", bundle},
                                          {"uploads", std::move(images.uploads)},
                                          {"expectedLocalRevision", 0}}));
        // A card with neither a quality status nor images gets no record. An export then finds
        // nothing for it and goes on to its other sources.
        if (card.quality_status || !images.asset_ids.empty()) {
            card_records_.set(card.key,
                              {{"assetKeys", std::move(images.archive_keys)}, {"qualityStatus", card.quality_status}});
        }
        if (!links.empty()) {
            // The update repeats the bundle with the same question and asset ids and changes only
            // the document. Built anew, the questions would get other ids.
            bundle.set("document", std::move(linked));
            // The update expects the revision that the creation answered, so no other edit of this
            // card may come between the two.
            link_updates_.push_back({{"kind", "card"},
                                     {"action", "update"},
                                     {"id", id},
                                     {"bundle", std::move(bundle)},
                                     {"expectedLocalRevision", created["localRevision"]}});
        }
        return {};
    }

    enum class Question { Recall, Quiz };
    // Gives each question a fresh id, which also serves as its client key. Quiz positions are
    // counted from 0 in list order; the position in the archive isn't read.
    Json questions(const Json& list, Question kind) const {
        Json made = Json::array();
        std::size_t position = 0;
        for (const Json& element : elements(list)) {
            const std::string id = new_id();
            const Json& context = element["context"];
            // A context without a textual kind is replaced by one for the whole card.
            Json question{{"id", id},
                          {"clientKey", id},
                          {"context", context["kind"].is_string() ? context : Json{{"kind", "card"}}},
                          {"prompt", element["prompt"]}};
            if (kind == Question::Recall) {
                question.set("answer", element["answer"]);
            } else {
                question.set("position", position);
                question.set("items", options(element["items"]));
            }
            made.push_back(std::move(question));
            ++position;
        }
        return made;
    }
    // Answer options get ids of their own like the questions; a missing explanation becomes an
    // empty text.
    Json options(const Json& list) const {
        Json made = Json::array();
        for (const Json& option : elements(list)) {
            const std::string id = new_id();
            made.push_back({{"id", id},
                            {"clientKey", id},
                            {"text", option["text"]},
                            {"explanation", option["explanation"].text()},
                            {"isCorrect", option["isCorrect"]}});
        }
        return made;
    }

    // Turns card keys into route entries, each with its own id, so a card listed twice gives two
    // separate entries. Export drops unknown cards from a route, but here an unknown key ends the
    // import.
    Result<Json> route_items(const Json& cards) const {
        Json items = Json::array();
        for (const Json& key : elements(cards)) {
            const auto card = card_ids_.find(key.text());
            if (card == card_ids_.end()) return std::unexpected(LibraryError::Missing);
            items.push_back({{"id", new_id()}, {"cardId", card->second}});
        }
        return items;
    }

    // Every card of the route must have its id in card_ids_ by now. The keys of the route and its
    // sections are kept as archiveKey, which a later export prefers over the local ids.
    Result<void> create_route(const std::string& id, const Json& route) {
        Json sections = Json::array();
        for (const Json& section : elements(route["sections"])) {
            TRY_LET(Json items, route_items(section["cards"]));
            sections.push_back({{"id", new_id()},
                                {"archiveKey", section["key"]},
                                {"title", section["title"]},
                                {"description", section["description"]},
                                {"requirements", section["requirements"]},
                                {"items", std::move(items)}});
        }
        TRY_LET(Json unsectioned, route_items(route["cards"]));
        // A quiz policy that isn't text becomes "optional".
        TRY(edit({{"kind", "route"},
                  {"action", "create"},
                  {"id", id},
                  {"deckId", deck_id_},
                  {"structure", Json{{"title", route["title"]},
                                     {"description", route["description"]},
                                     {"archiveKey", route["key"]},
                                     {"isDefault", is_default(route)},
                                     {"quizPolicy", route["quizPolicy"].is_string() ? route["quizPolicy"] : "optional"},
                                     {"sections", std::move(sections)},
                                     {"unsectionedItems", std::move(unsectioned)}}}}));
        return {};
    }

    sql::Transaction& transaction_;
    const Workspace& workspace_;
    const Archive& archive_;
    bool installer_;
    // Must stay below workspace_: members are initialized in the order of their declaration, and
    // new_id reads the workspace's time for this one.
    std::string deck_id_;

    std::map<std::string, const ArchiveAsset*, std::less<>> assets_;
    // Same length and order as the archive's routes.
    std::vector<std::string> route_ids_;
    Ids card_ids_;  // by archive key
    // The new ids of the preview cards, in the archive's order.
    Json::Array preview_;
    // An archive key, not an id; run looks up the id when it sets the cover.
    std::string cover_;
    Json card_records_ = Json::object();
    // Filled by create_card and emptied by run after the last card.
    std::vector<Json> link_updates_;
};

// Marks the built-in deck and takes its edits out of the queue: it never goes to the server. The mark comes last,
// because a marked deck refuses edits.
Result<void> seal_installer_deck(sql::Transaction& transaction, std::int64_t scope, const std::string& deck_id,
                                 const std::string& digest) {
    TRY(transaction->run("UPDATE local_decks SET installer_digest=? WHERE scope=? AND id=?", digest, scope, deck_id));
    // The edits of cards and routes are found through their rows, so this can run only after the
    // import has created everything, link updates included.
    TRY(transaction->run(
        "DELETE FROM local_outbox WHERE scope=?1 AND ((entity_kind='deck' AND entity_id=?2)"
        " OR (entity_kind='card' AND entity_id IN (SELECT id FROM local_cards WHERE scope=?1 AND deck_id=?2))"
        " OR (entity_kind='route' AND entity_id IN (SELECT id FROM local_routes WHERE scope=?1 AND deck_id=?2)))",
        scope, deck_id));
    return {};
}

}  // namespace

// Runs the whole import in one transaction. With a digest it replaces the built-in deck and never
// looks for a duplicate; without one, a duplicate is answered and nothing is created.
Result<Json> archive::import(const Workspace& target, const Archive& archive,
                             const std::optional<std::string>& installer_digest) {
    const Context& context = target.context;
    sql::Connection& connection = target.connection;
    if (!context.can_edit) return std::unexpected(LibraryError::Forbidden);
    // Takes the write lock at the start, so no other connection can add the same deck between the
    // search for a duplicate and the commit.
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    // A copy, because the scope and the way images are flushed are changed for this import alone.
    Workspace workspace = target;
    TRY_LET(workspace.scope, ensure_workspace(connection, context.user_id, context.workspace_id));
    // One by one, a slow disk takes minutes for a deck of pictures; for a few, all else that waits there would take
    // longer.
    const bool together = archive.assets.size() > 10;
    // From 11 images on, flushing waits for the single sync_all before the commit. With 10 or
    // fewer the workspace keeps its own setting.
    if (together) workspace.image_flush = files::Flush::Later;
    const std::int64_t scope = workspace.scope;
    std::vector<Membership> memberships;
    if (installer_digest) {
        // Has to come before the old deck is dropped, since the query needs its cards.
        TRY_LET(memberships, foreign_memberships(connection, scope, installer_deck_id));
        TRY(archive::drop_onboarding(transaction, context, scope, installer_deck_id));
    } else {
        TRY_LET(const Json found, duplicate(connection, context, scope, archive.deck));
        // Returns without a commit, as nothing was imported.
        if (!found.is_null()) return Json{{"duplicate", found}};
    }

    Import import(transaction, workspace, archive, installer_digest.has_value());
    TRY(import.run());
    if (installer_digest) {
        // Comes after run, because the marked deck would refuse the edits that run makes.
        TRY(seal_installer_deck(transaction, scope, import.deck_id(), *installer_digest));
        // A new build's cards are the old ones to the learner, so they stay in the learner's selections.
        for (const Membership& member : memberships) {
            // This works because a card's id is derived from its key and so is the same in each
            // build. The row is selected from local_cards: if the new build no longer has the
            // card, nothing is inserted and the card leaves the selection without an error.
            TRY(transaction->run(
                "INSERT INTO local_card_refs SELECT scope,?,id,? FROM local_cards WHERE scope=? AND id=?",
                member.deck_id, member.position, scope, member.card_id));
        }
    }
    // The images must be on disk before the commit, or a power cut could leave rows that point at
    // pictures that were never stored.
    if (together) TRY(files::sync_all(workspace.images));
    TRY(transaction.commit());

    Json warnings = Json::array();
    if (archive.skipped_note_templates > 0) warnings.push_back("Скрытые шаблоны заметок пропущены.");
    if (archive.legacy_checksums) {
        warnings.push_back("Часть контрольных сумм использует прежний порядок JSON-полей.");
    }
    // The counts are those of the archive. An image used by two cards counts once here, though
    // each card got an asset of its own.
    return Json{{"deckId", import.deck_id()},
                {"cards", archive.cards.size()},
                {"assets", archive.assets.size()},
                {"warnings", std::move(warnings)}};
}

namespace archive {

// Deletes the built-in deck with its thumbnails, its import record and the images nobody else
// uses. It works in the caller's transaction and does nothing when the deck isn't there.
Result<void> drop_onboarding(sql::Transaction& transaction, const Context& context, std::int64_t scope,
                             const std::string& deck_id) {
    TRY_LET(const auto installed,
            transaction->first_integer(
                "SELECT EXISTS(SELECT 1 FROM local_decks WHERE scope=? AND id=? AND installer_digest IS NOT NULL)",
                scope, deck_id));
    // A deck with this id but without a digest isn't the installed one and is left alone.
    if (installed != 1) return {};
    // Remembered before the deck takes its cards along.
    TRY_LET(const auto assets,
            transaction->rows<Json>("SELECT DISTINCT json_quote(r.asset_id) FROM local_card_assets r JOIN local_cards c"
                                    " ON c.scope=r.scope AND c.id=r.card_id WHERE c.scope=? AND c.deck_id=?",
                                    scope, deck_id));
    // Goes before the deck, because the card thumbnails are found through cards that disappear
    // with it.
    TRY(transaction->run(
        "DELETE FROM local_thumbnails WHERE scope=?1 AND ((kind='deck' AND entity_id=?2) OR (kind='card'"
        " AND entity_id IN (SELECT id FROM local_cards WHERE scope=?1 AND deck_id=?2)))",
        scope, deck_id));
    TRY(transaction->run("DELETE FROM local_decks WHERE scope=? AND id=?", scope, deck_id));
    TRY(forget_metadata(transaction.connection(), context, deck_id));
    for (const Json& asset : assets) {
        // The deck's own references are gone by now, so a reference that is still found belongs to
        // another card of this scope, and the image stays.
        TRY(transaction->run("DELETE FROM local_assets WHERE scope=?1 AND id=?2 AND NOT EXISTS("
                             "SELECT 1 FROM local_card_assets r WHERE r.scope=?1 AND r.asset_id=?2)",
                             scope, asset.text()));
    }
    return {};
}

}  // namespace archive

}  // namespace library
