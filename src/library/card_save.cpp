/*
 * Carries one card edit into the database inside the caller's transaction: it checks the deck,
 * compares revisions, brings the bundle into stored form, stores new images, writes the card with
 * its image links and search entry, and reads the result back. The stored projection, loaded once
 * near the start, serves the revision check, the content version, the note check and the images
 * that were not uploaded again. Errors return at once and nothing here commits, so keeping or
 * dropping the writes is left to the caller.
 */
#include "library/card_save.h"

#include <algorithm>
#include <filesystem>

#include "base/identifier.h"
#include "library/assets.h"
#include "library/card_bundle.h"
#include "library/card_projection.h"
#include "library/search.h"
#include "store/drafts.h"

namespace library {

namespace {

constexpr std::size_t max_document_bytes = 262'144;
const LibraryError malformed = LibraryError::invalid("Неверная структура материала.");

// With note set, the ?3 term is true and a deck listed in local_material_access is accepted;
// otherwise such a deck is reported as Missing, just like one that doesn't exist. A row of another
// kind gives Forbidden.
Result<void> check_deck(sql::Connection& connection, std::int64_t scope, const std::string& deck_id, bool note) {
    TRY_LET(const auto kind,
            connection.first_text("SELECT kind FROM local_decks d WHERE scope=? AND id=? AND (?3 OR NOT EXISTS"
                                  " (SELECT 1 FROM local_material_access a WHERE a.scope=d.scope AND a.deck_id=d.id))",
                                  scope, deck_id, note));
    if (!kind) return std::unexpected(LibraryError::Missing);
    if (*kind != "deck") return std::unexpected(LibraryError::Forbidden);
    return {};
}

Result<std::optional<Json>> stored_card(sql::Connection& connection, std::int64_t scope, const std::string& id,
                                        bool note) {
    // Missing is an ordinary answer here, since a new card has no projection yet; other errors are
    // passed on.
    auto card = card_projection(connection, scope, id, note);
    if (card) return std::move(*card);
    if (card.error() == LibraryError::Missing) return std::nullopt;
    return std::unexpected(card.error());
}

// Two editors that started from the same revision cannot both save.
Result<std::int64_t> next_card_revision(const Edit& edit, const std::optional<Json>& stored) {
    // A card that isn't stored counts as revision 0. Stored at 4, an edit expecting 4 yields 5 and
    // one expecting 3 is a conflict. The second test refuses to create a card that exists or to
    // change one that doesn't.
    const std::int64_t current = stored ? (*stored)["localRevision"].integer().value_or(0) : 0;
    if (edit.expected_revision != current || (edit.action == "create") == stored.has_value()) {
        return std::unexpected(LibraryError::Conflict);
    }
    return current + 1;
}

// Brings a bundle from the editor into its stored form.
Result<void> normalize_bundle(Json& bundle, const std::string& id, const std::optional<Json>& stored) {
    // The limit applies to the serialized document in bytes, not characters; exactly 262144 still
    // passes.
    if (!bundle["meta"].members() || bundle["document"].dump().size() > max_document_bytes) {
        return std::unexpected(LibraryError::invalid("Документ карточки не поддерживается или слишком большой."));
    }
    TRY_LET(std::string card_title, title(bundle["title"]));
    bundle.set("title", std::move(card_title));
    bundle.set("id", id);

    Json meta = bundle["meta"];
    meta.set("source", "local");
    // Absent tags become an empty list. After the check below, meta.tags is an array of strings,
    // which write_card relies on when it walks the list without testing it.
    if (meta["tags"].is_null()) meta.set("tags", Json::array());
    const Json::Array* tags = meta["tags"].items();
    if (!tags || !std::ranges::all_of(*tags, &Json::is_string)) {
        return std::unexpected(LibraryError::invalid("Некорректные теги карточки."));
    }
    bundle.set("meta", std::move(meta));
    // The server counts content versions; what the editor sends is not trusted.
    bundle.set("contentVersion", stored ? (*stored)["bundle"]["contentVersion"].unsigned_integer().value_or(0) : 0);
    return validate_bundle(bundle);
}

const Json* reference_of(const std::optional<Json>& stored, std::string_view handle) {
    // The result points into stored and is valid as long as that projection is alive and
    // unchanged. card_projection makes assetRefs an array even without images, so the list can be
    // dereferenced untested.
    if (!stored) return nullptr;
    const Json::Array& references = *(*stored)["assetRefs"].items();
    const auto found =
        std::ranges::find(references, handle, [](const Json& reference) { return reference["handle"].text(); });
    return found == references.end() ? nullptr : &*found;
}

struct Images {
    Json assets;      // the bundle's list in its stored form
    Json references;  // one for each of them
};

// Stores what the editor uploaded; an image without an upload keeps the file it already has.
Result<Images> save_images(sql::Transaction& transaction, const Workspace& workspace, std::int64_t scope,
                           const Json& bundle, const Json& uploads, const std::optional<Json>& stored) {
    const Json::Array* listed = bundle["assets"].items();
    if (!listed) return std::unexpected(malformed);
    Images images{Json::array(), Json::array()};
    for (Json asset : *listed) {
        const std::string handle(asset["id"].text());
        // Uploads are keyed by image handle. An upload whose handle isn't in the bundle is not
        // looked at, so it stores nothing.
        if (const Json* upload = uploads.find(handle)) {
            const std::string mime_type(asset["mimeType"].text());
            const std::string asset_id((*upload)["assetId"].text());
            if (!valid_id(asset_id)) {
                return std::unexpected(LibraryError::invalid("Некорректный идентификатор изображения."));
            }
            TRY_LET(const auto file,
                    assets::prepare(workspace.images, mime_type, (*upload)["base64"].text(), workspace.image_flush));
            TRY(transaction->run("INSERT INTO local_assets VALUES (?,?,?,?,?)", scope, asset_id, file.hash, mime_type,
                                 file.byte_count));
            images.references.push_back({{"handle", handle},
                                         {"assetId", asset_id},
                                         {"bytesHash", file.hash},
                                         {"mimeType", mime_type},
                                         {"byteCount", file.byte_count}});
        } else if (const Json* reference = reference_of(stored, handle)) {
            images.references.push_back(*reference);
        } else {
            return std::unexpected(LibraryError::Missing);
        }
        // The stored bundle carries no image data: the url is blanked here, and with_images fills
        // it in again from the referenced file.
        asset.set("source", "api");
        asset.set("url", "");
        asset.erase("file");
        images.assets.push_back(std::move(asset));
    }
    return images;
}

Result<void> write_card(sql::Transaction& transaction, const Context& context, std::int64_t scope,
                        const std::string& id, const std::string& deck_id, const std::string& card_key,
                        std::int64_t revision, const Json& bundle, const Json& references) {
    // Normalized tags go to a column of their own; the bundle keeps them as they were written.
    Json tags = Json::array();
    for (const Json& tag : *bundle["meta"]["tags"].items()) tags.push_back(normalize_tag(tag.text()));
    // An upsert, never a replacement: that would delete what hangs on the card and change its rowid.
    TRY(transaction->run(
        "INSERT INTO local_cards(scope,id,deck_id,card_key,title,created_at,local_revision,bundle,normalized_tags)"
        " VALUES (?,?,?,?,?,?,?,?,?)"
        " ON CONFLICT(scope,id) DO UPDATE SET title=excluded.title, local_revision=excluded.local_revision,"
        "bundle=excluded.bundle, normalized_tags=excluded.normalized_tags",
        scope, id, deck_id, card_key, bundle["title"].text(), context.current_time, revision, bundle.dump(),
        tags.dump()));
    // SQLite doesn't set its last insert rowid when the upsert takes the update branch, so the
    // rowid is queried for the search index. In that branch deck_id, card_key and created_at also
    // keep their first values, though new ones are passed in.
    TRY_LET(const auto rowid,
            transaction->first_integer("SELECT rowid FROM local_cards WHERE scope=? AND id=?", scope, id));
    if (!rowid) return std::unexpected(LibraryError::Storage);

    // Links are rebuilt from scratch, so an image taken out of the bundle loses its row.
    TRY(transaction->run("DELETE FROM local_card_assets WHERE scope=? AND card_id=?", scope, id));
    for (const Json& reference : *references.items()) {
        TRY(transaction->run("INSERT INTO local_card_assets VALUES (?,?,?,?)", scope, id, reference["handle"].text(),
                             reference["assetId"].text()));
    }
    return search::update(transaction.connection(), *rowid, bundle);
}

}  // namespace

Result<EditOutcome> save_card(sql::Transaction& transaction, const Workspace& workspace, Edit& edit,
                              RelatedEntities& related, const std::optional<Json>& note_binding) {
    sql::Connection& connection = transaction.connection();
    const std::int64_t scope = workspace.scope;
    const Context& context = workspace.context;
    const bool note = note_binding.has_value();
    const std::string deck_id(edit.content["bundle"]["deckId"].text());
    TRY(check_deck(connection, scope, deck_id, note));
    related.push_back({"deck", deck_id});

    TRY_LET(const auto stored, stored_card(connection, scope, edit.id, note));
    TRY_LET(const std::int64_t revision, next_card_revision(edit, stored));
    if (stored && (*stored)["bundle"]["deckId"].text() != deck_id) return std::unexpected(LibraryError::Forbidden);

    // Taken out of the edit before its content is sent on; this copy feeds save_images.
    const Json uploads = edit.content["uploads"];
    edit.content.erase("uploads");
    Json bundle = edit.content["bundle"];
    TRY(normalize_bundle(bundle, edit.id, stored));
    // Compared after normalizing, so the new bundle is already in its stored form, and before an
    // image is written.
    if (note && stored) TRY(verify_program_note(*note_binding, (*stored)["bundle"], bundle));
    TRY_LET(Images images, save_images(transaction, workspace, scope, bundle, uploads, stored));
    bundle.set("assets", std::move(images.assets));

    const std::string* archive_key = edit.content["archiveKey"].string();
    TRY(write_card(transaction, context, scope, edit.id, deck_id, archive_key ? *archive_key : edit.id, revision,
                   bundle, images.references));
    // Renaming a tag of the whole deck must not throw away what the user is writing on one of its cards.
    if (!edit.content["deckTag"].members()) {
        // A draft for a new card is kept under the deck, one for an existing card under the card
        // itself.
        const bool creating = edit.action == "create";
        TRY(store::discard_draft(connection, context.user_id, context.workspace_id, creating ? deck_id : edit.id,
                                 creating));
    }
    edit.content.set("bundle", std::move(bundle));
    edit.content.set("assetRefs", std::move(images.references));

    // Read through the same connection, so the projection includes the writes above although they
    // aren't committed yet.
    TRY_LET(Json saved, card_projection(connection, scope, edit.id, note));
    if (stored) {
        saved.set("previous", {{"title", (*stored)["summary"]["title"]}, {"tags", (*stored)["summary"]["tags"]}});
    }
    return EditOutcome{revision, std::move(saved)};
}

}  // namespace library
