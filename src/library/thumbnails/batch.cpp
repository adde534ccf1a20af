/*
 * Looks up the stored images of up to a batch of cards or decks and answers with one JSON object
 * keyed by owner id. A query picks the rows that the library, or a given program root, may show,
 * and then the file behind each row is read and its url put in place of hash and mime type. Ids
 * still without an image get a second try in the onboarding scope, unless a program was named. An
 * id that has no usable image is simply absent from the answer.
 */
#include "library/assets.h"
#include "library/downloads/roots.h"
#include "library/installation.h"
#include "library/thumbnails.h"
#include "library/visibility.h"

namespace library::thumbnails {

namespace {

// A longer list is refused as a whole, not cut: 60 ids pass, 61 are an error.
constexpr std::size_t max_batch = 60;

// ?1 scope, ?2 kind, ?3 ids, ?4 program root or null, ?5 the only deck whose cards count or null.
#define STORED_IMAGES(JOIN, LINK, DECK_SHOWN)                                                                          \
    "SELECT json_object('ownerId',t.entity_id,'ownerKind',t.kind,'width',t.width,'height',t.height,"                   \
    "'hash',t.bytes_hash,'mime',t.mime_type,'version',t.local_revision,"                                               \
    "'status',CASE WHEN t.local_revision=c.local_revision THEN 'ready' ELSE 'stale' END)"                              \
    " FROM local_thumbnails t JOIN local_cards c ON c.scope=t.scope AND c.id=t.card_id " JOIN                          \
    " WHERE t.scope=?1 AND t.kind=?2 AND t.entity_id IN (SELECT value FROM json_each(?3)) AND " LINK                   \
    " AND (?5 IS NULL OR c.deck_id=?5) AND (CASE WHEN ?4 IS NULL THEN " CARD_VISIBLE DECK_SHOWN                        \
    " AND NOT " CARD_WITHDRAWN                                                                                         \
    " ELSE EXISTS(SELECT 1 FROM local_download_members m JOIN local_deck_downloads d USING(scope,deck_id)"             \
    " WHERE m.scope=t.scope AND m.deck_id=?4 AND m.kind=t.kind AND m.entity_id=t.entity_id"                            \
    " AND (" USABLE_PROGRAM_ROOT ") AND NOT EXISTS(SELECT 1 FROM local_offline_exclusions e WHERE e.scope=c.scope"     \
    " AND (e.deck_id=c.deck_id OR (t.kind='deck' AND e.deck_id=t.entity_id)))) END)"                                   \
    " AND NOT " CARD_DELETED

// The link admits a row only if the card it was drawn from is the owner itself.
constexpr const char* card_images = STORED_IMAGES("", "t.entity_id=c.id", "");
// A deck's image counts only while the card it shows is still the cover, so after a change of
// cover the old picture drops out instead of coming back as stale. The visibility conditions of
// the deck apply only without a program root.
constexpr const char* deck_images =
    STORED_IMAGES("JOIN local_decks d ON d.id=t.entity_id AND d.scope=t.scope",
                  "t.entity_id=d.id AND d.cover_card_id=c.id", " AND " DECK_VISIBLE " AND " DECK_ACCESSIBLE);

// An image of an older revision is still returned: drawn at revision 3 for a card now at 4, it has
// the status 'stale'.
Result<Json::Object> read_scope_batch(const Workspace& workspace, std::int64_t scope, const std::string& kind,
                                      const std::vector<std::string>& ids, const std::optional<std::string>& program,
                                      const std::optional<std::string>& deck) {
    // The ids travel as one JSON text that json_each unpacks, so the statement stays the same for
    // any number of them.
    const std::string wanted = Json::array({ids.begin(), ids.end()}).dump();
    TRY_LET(auto images, workspace.connection.rows<Json>(kind == "deck" ? deck_images : card_images, scope, kind,
                                                         wanted, program, deck));
    Json::Object batch;
    for (Json& image : images) {
        auto url = assets::read(workspace.images, image["hash"].text(), image["mime"].text());
        if (!url) {
            // The file is lost or damaged: the card counts as undrawn from now on. If that can't be stored, it is tried
            // at the next look.
            (void)workspace.connection.run(
                "UPDATE local_thumbnails SET local_revision=-1 WHERE scope=? AND kind=? AND entity_id=?", scope, kind,
                image["ownerId"].text());
            // The id stays out of the batch, so `read_batch` counts it as missing and may still
            // find it in the onboarding scope.
            continue;
        }
        image.erase("hash");
        image.erase("mime");
        image.set("url", std::move(*url));
        // The key needs a copy of its own, because the image that holds the id is moved into the
        // map by the same call.
        std::string id(image["ownerId"].text());
        batch.insert_or_assign(std::move(id), std::move(image));
    }
    return batch;
}

}  // namespace

Result<Json> read_batch(const Workspace& workspace, const ReadBatch& request) {
    const std::int64_t scope = workspace.scope;
    if ((request.kind != "card" && request.kind != "deck") || request.ids.size() > max_batch)
        return std::unexpected(LibraryError::invalid("Некорректный список миниатюр."));
    TRY_LET(Json::Object batch,
            read_scope_batch(workspace, scope, request.kind, request.ids, request.program, std::nullopt));
    // With a program the answer is confined to its root. Otherwise a full batch, say 5 images for
    // 5 ids, needs no second look.
    if (request.program || batch.size() >= request.ids.size()) return Json(std::move(batch));

    // The built-in deck is shown in every library, but its images are the installation profile's.
    TRY_LET(const auto onboarding, installation::onboarding_fallback(workspace.connection, scope));
    // If the workspace is itself the onboarding scope, a second query would only read the same
    // rows again.
    if (!onboarding || onboarding->scope == scope) return Json(std::move(batch));
    std::vector<std::string> missing;
    for (const std::string& id : request.ids)
        if (!batch.contains(id)) missing.push_back(id);
    // Only cards of the installer deck count in the other scope, which keeps the rest of that
    // profile's material out of the answer.
    TRY_LET(Json::Object more,
            read_scope_batch(workspace, onboarding->scope, request.kind, missing, std::nullopt, installer_deck_id));
    // No key can collide, since only ids that the first batch lacked were asked for.
    batch.merge(more);
    return Json(std::move(batch));
}

}  // namespace library::thumbnails
