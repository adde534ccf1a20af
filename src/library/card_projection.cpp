/*
 * Reads a stored card from SQLite into one JSON object and, as a second step, fills in its images
 * from disk. The first step takes the summary columns and the bundle text from one row and looks
 * up the stored file behind each image handle. The second takes that object, reads the files by
 * their recorded hash and type, and writes the results into the bundle's image list. The database
 * is used in the first step and the image directory in the second, so a caller that needs no image
 * data can stop after the first.
 */
#include "library/card_projection.h"

#include <algorithm>

#include "library/assets.h"
#include "library/card_summary.h"
#include "library/visibility.h"

namespace library {

Result<Json> card_projection(sql::Connection& connection, std::int64_t scope, const std::string& id,
                             bool any_visibility) {
    // The plain ? marks take numbers 1 and 2, so ?3 is any_visibility; when it is true, the
    // visibility and access conditions no longer matter.
    TRY_LET(auto card,
            connection.query("SELECT " CARD_SUMMARY ",c.bundle" CARD_SOURCE
                             "WHERE c.scope=? AND c.id=? AND (?3 OR (" CARD_VISIBLE " AND " CARD_ACCESSIBLE "))",
                             scope, id, any_visibility));
    TRY_LET(const bool found, card.step());
    if (!found) return std::unexpected(LibraryError::Missing);
    TRY_LET(const std::string summary_text, written_card_summary(card));
    // The summary fills columns 0 to 14, so index 15 is c.bundle, which the query puts right
    // behind it.
    TRY_LET(const std::string_view bundle_text, card.view(card_summary_columns));
    TRY_LET(Json summary, Json::parse(summary_text));
    TRY_LET(Json bundle, Json::parse(bundle_text));

    const Json::Array* images = bundle["assets"].items();
    if (!images) return std::unexpected(LibraryError::Storage);
    Json references = Json::array();
    Json fallbacks = Json::object();
    for (const Json& image : *images) {
        const std::string_view handle = image["id"].text();
        // The original is what this device uploaded before the server answered with an image of its own.
        TRY_LET(auto stored,
                connection.query("SELECT a.id,a.bytes_hash,a.mime_type,a.byte_count,"
                                 "original.bytes_hash,original.mime_type"
                                 " FROM local_card_assets r JOIN local_assets a ON a.scope=r.scope AND a.id=r.asset_id"
                                 " LEFT JOIN local_assets original ON original.scope=r.scope AND original.id=("
                                 "SELECT m.original_id FROM local_sync_asset_mappings m WHERE m.scope=r.scope"
                                 " AND m.card_id=r.card_id AND m.handle=r.handle AND m.canonical_id=a.id"
                                 " ORDER BY m.original_id DESC LIMIT 1)"
                                 " WHERE r.scope=? AND r.card_id=? AND r.handle=?",
                                 scope, id, handle));
        TRY_LET(const bool has_file, stored.step());
        // An image without a stored file stays in the bundle but gets no reference, and
        // with_images then leaves its url as it was.
        if (!has_file) continue;
        TRY_LET(std::string asset_id, stored.text(0));
        TRY_LET(std::string hash, stored.text(1));
        TRY_LET(std::string mime_type, stored.text(2));
        TRY_LET(const std::int64_t byte_count, stored.integer(3));
        TRY_LET(auto original_hash, stored.optional_text(4));
        TRY_LET(auto original_type, stored.optional_text(5));
        references.push_back({{"assetId", std::move(asset_id)},
                              {"byteCount", byte_count},
                              {"bytesHash", std::move(hash)},
                              {"handle", handle},
                              {"mimeType", std::move(mime_type)}});
        // The left join gives NULL when no mapping leads to an earlier file, and the handle then
        // has no fallback. With several mappings the highest original_id wins.
        if (original_hash) fallbacks.set(handle, {{"bytesHash", original_hash}, {"mimeType", original_type}});
    }

    // Copied out first, because the next statement moves the summary away.
    Json revision = summary["localRevision"];
    return Json{{"summary", std::move(summary)},
                {"localRevision", std::move(revision)},
                {"bundle", std::move(bundle)},
                {"assetRefs", std::move(references)},
                {"assetFallbacks", std::move(fallbacks)}};
}

Result<Json> with_images(const std::filesystem::path& directory, Json card) {
    const Json references = card["assetRefs"];
    if (!references.items()) return std::unexpected(LibraryError::Storage);
    const Json::Array* listed = card["bundle"]["assets"].items();
    if (!listed) return std::unexpected(LibraryError::invalid("Неверная структура материала."));

    const auto image = [&](const Json& reference) {
        return assets::read(directory, reference["bytesHash"].text(), reference["mimeType"].text());
    };
    Json images = Json::array();
    for (Json asset : *listed) {
        // By handle, not by position: an image without a stored file has no reference.
        const auto reference = std::ranges::find(*references.items(), asset["id"].text(),
                                                 [](const Json& entry) { return entry["handle"].text(); });
        if (asset.is_object() && reference != references.items()->end()) {
            // The referenced file is tried first, then the fallback under the same handle. If both
            // reads fail, the url becomes empty and the card is still returned, so one lost image
            // doesn't block the rest.
            auto url = image(*reference);
            if (!url) url = image(card["assetFallbacks"][asset["id"].text()]);
            asset.set("url", url.value_or(""));
        }
        images.push_back(std::move(asset));
    }
    Json bundle = card["bundle"];
    bundle.set("assets", std::move(images));
    card.set("bundle", std::move(bundle));
    return card;
}

}  // namespace library
