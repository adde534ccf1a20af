/*
 * Measures a workspace in cards, recall items and image bytes, and turns down a change that
 * carries one of them past its limit. A caller takes `usage` before its change and hands it to
 * `check` afterwards, with the same context, since both figures have to be counted in the same
 * way. `totals` counts what is stored; `unsettled` counts only what edits outside the server's
 * count have added. For that, `counted_state` finds the card as the server counted it and
 * `new_image_bytes` compares its images.
 */
#include "library/quota.h"

#include <algorithm>
#include <mutex>
#include <set>
#include <string>
#include <string_view>

#include "base/json.h"

namespace library::quota {

namespace {

// The order is shared: `Usage`, the names in `reached` and the loop in `check` go by the same
// index, so a kind can't be moved in one of them alone.
constexpr std::array<std::string_view, 3> limits = {"personal_cards", "user_recall_items", "media_storage_bytes"};

Result<Usage> totals(sql::Connection& connection, std::int64_t scope) {
    // The onboarding deck came with the program and counts for nothing. Neither do images that no card shows any more:
    // a queued edit may still have to send them, but the learner can't free their space.
    TRY_LET(const auto row, connection.row<std::int64_t, std::int64_t, std::int64_t>(
                                "SELECT count(*), coalesce(sum(recall_items_count),0),"
                                " (SELECT coalesce(sum(a.byte_count),0) FROM local_assets a WHERE a.scope=?1"
                                " AND EXISTS(SELECT 1 FROM local_card_assets r"
                                " WHERE r.scope=a.scope AND r.asset_id=a.id)"
                                " AND NOT EXISTS(SELECT 1 FROM local_card_assets r"
                                " JOIN local_cards c ON c.scope=r.scope AND c.id=r.card_id"
                                " JOIN local_decks d ON d.scope=c.scope AND d.id=c.deck_id"
                                " WHERE r.scope=a.scope AND r.asset_id=a.id AND d.installer_digest IS NOT NULL))"
                                " FROM local_cards c JOIN local_decks d ON d.scope=c.scope AND d.id=c.deck_id"
                                " WHERE c.scope=?1 AND d.installer_digest IS NULL",
                                scope));
    // An aggregate without GROUP BY gives one row even over empty tables, so the row is there.
    // Image bytes are summed over assets, not cards: an image of 500 bytes on three personal cards
    // counts 500, and nothing at all if a card of a deck with an installer digest has it too.
    const auto& [cards, recall_items, bytes] = *row;
    return Usage{cards, recall_items, bytes};
}

Result<Json> decode(const std::optional<std::string>& text) {
    // Absent text becomes a null Json, which `counted_state` takes as "not there". Text that
    // doesn't parse is an error and ends the count.
    if (!text) return Json();
    TRY_LET(Json value, Json::parse(*text));
    return value;
}

// What the server had counted for a card before its unsettled edits.
struct Prior {
    Json server_base;
    Json payload;
    std::optional<std::int64_t> revision;
    Json shadow;
    Json asset_mapping;
};

Json counted_state(const Prior& prior) {
    const auto base_revision = prior.server_base["revision"].integer();
    // The higher revision wins, and the base wins a tie: base 7 beats an edit applied at 5, but
    // not one applied at 9. A base without a revision serves only if there is no applied revision
    // either.
    const bool base_is_newer = base_revision ? !prior.revision || *base_revision >= *prior.revision : !prior.revision;
    if (!prior.server_base.is_null() && base_is_newer) return prior.server_base["data"];
    if (prior.payload.is_null()) return prior.shadow["data"];

    Json state = prior.payload;
    if (const Json::Array* references = state["assetRefs"].items()) {
        Json mapped = Json::array();
        // The payload may still name images by their original ids, while the receipt's mapping
        // leads to the ids that replaced them. References that the mapping doesn't know keep
        // theirs. The loop changes copies, because `references` points into `state`.
        for (Json reference : *references) {
            if (const Json* id = prior.asset_mapping.find(reference["assetId"].text())) reference.set("assetId", *id);
            mapped.push_back(std::move(reference));
        }
        state.set("assetRefs", std::move(mapped));
    }
    return state;
}

Result<std::int64_t> new_image_bytes(sql::Connection& connection, std::int64_t scope, const std::string& card,
                                     const Json& counted) {
    // An image is old if the counted state has its handle together with the same hash, or with an
    // id that is mapped to this asset. The handle alone isn't enough: other bytes under the same
    // handle are new. Without references an empty array is passed, so every image of the card
    // counts.
    const Json& references = counted["assetRefs"];
    TRY_LET(const auto bytes,
            connection.first_integer(
                "SELECT coalesce(sum(a.byte_count),0) FROM local_card_assets r"
                " JOIN local_assets a ON a.scope=r.scope AND a.id=r.asset_id"
                " WHERE r.scope=?1 AND r.card_id=?2 AND NOT EXISTS(SELECT 1 FROM json_each(?3) ref"
                " WHERE json_extract(ref.value,'$.handle')=r.handle"
                " AND (json_extract(ref.value,'$.bytesHash')=a.bytes_hash"
                " OR EXISTS(SELECT 1 FROM local_sync_asset_mappings m WHERE m.scope=r.scope AND m.card_id=r.card_id"
                " AND m.handle=r.handle AND m.canonical_id=a.id"
                " AND m.original_id=json_extract(ref.value,'$.assetId'))))",
                scope, card, references.is_null() ? "[]" : references.dump()));
    return bytes.value_or(0);
}

Result<Usage> unsettled(sql::Connection& connection, std::int64_t scope, std::int64_t revision) {
    // `unsettled` finds each card's first edit that the count doesn't include, and `prior` the
    // last applied one before it that the count does include. The `coalesce` keeps edits without a
    // receipt, for which a comparison with NULL would not be true. Cards that are gone drop out in
    // the join, so deleting gives nothing back here.
    TRY_LET(auto cards,
            connection.query("WITH unsettled AS (SELECT entity_id,min(sequence) AS first_sequence FROM local_outbox"
                             " WHERE scope=?1 AND entity_kind='card' AND sync_retired=0"
                             " AND (coalesce(json_extract(sync_receipt,'$.status'),'')!='applied'"
                             " OR json_extract(sync_receipt,'$.revision')>?2) GROUP BY entity_id)"
                             " SELECT c.id,c.recall_items_count,first.action,"
                             "first.server_base_json,"
                             "coalesce(json_extract(CAST(prior.frozen_envelope AS TEXT),'$.payload'),prior.payload),"
                             "json_extract(prior.sync_receipt,'$.revision'),shadow.canonical_json,"
                             "json_extract(prior.sync_receipt,'$.assetMapping')"
                             " FROM unsettled u JOIN local_cards c ON c.scope=?1 AND c.id=u.entity_id"
                             " JOIN local_outbox first ON first.sequence=u.first_sequence"
                             " LEFT JOIN local_outbox prior ON prior.sequence=(SELECT max(p.sequence)"
                             " FROM local_outbox p WHERE p.scope=?1 AND p.entity_kind='card' AND p.entity_id=c.id"
                             " AND p.sequence<first.sequence AND json_extract(p.sync_receipt,'$.status')='applied'"
                             " AND json_extract(p.sync_receipt,'$.revision')<=?2)"
                             " LEFT JOIN local_server_shadows shadow ON shadow.scope=?1 AND shadow.entity_kind='card'"
                             " AND shadow.entity_id=c.id",
                             scope, revision));
    Usage usage{};
    while (true) {
        TRY_LET(const bool row, cards.step());
        if (!row) return usage;
        TRY_LET(const std::string card, cards.text(0));
        TRY_LET(const auto recall_items, cards.optional_integer(1));
        TRY_LET(const std::string action, cards.text(2));
        // Stays null for a card created since the count, so that all its items and images are new
        // below. For other actions the card itself was counted before and only its growth matters.
        Json counted;
        if (action == "create") {
            ++usage[0];
        } else {
            Prior prior;
            const auto read = [&](int column, Json& value) -> Result<void> {
                TRY_LET(const auto text, cards.optional_text(column));
                TRY_LET(value, decode(text));
                return {};
            };
            TRY(read(3, prior.server_base));
            TRY(read(4, prior.payload));
            TRY_LET(prior.revision, cards.optional_integer(5));
            TRY(read(6, prior.shadow));
            TRY(read(7, prior.asset_mapping));
            counted = counted_state(prior);
        }
        const Json::Array* counted_items = counted["bundle"]["recallItems"].items();
        const std::int64_t before = counted_items ? std::ssize(*counted_items) : 0;
        // From 5 items to 8 adds 3; from 5 to 2 adds 0 and not -3, so one card's loss can't hide
        // another's gain.
        usage[1] += std::max<std::int64_t>(0, recall_items.value_or(0) - before);
        TRY_LET(const std::int64_t bytes, new_image_bytes(connection, scope, card, counted));
        usage[2] += bytes;
    }
}

// "Достигнут лимит рабочего пространства. Карточки: 200 из 200. …"
LibraryError reached(std::size_t kind, std::int64_t used, std::int64_t limit, const Context& context) {
    constexpr std::array<const char*, 3> names = {"Карточки", "Вопросы для повторения", "Изображения"};
    const bool bytes = kind == 2;
    const auto figure = [&](std::int64_t count) { return std::to_string(bytes ? count / 1'048'576 : count); };
    std::string text = std::string("Достигнут лимит рабочего пространства. ") + names[kind];
    // Where the server has counted, the limit is only what was left then.
    if (!context.quota_revision) text += ": " + figure(used) + " из " + figure(limit) + (bytes ? " МБ" : "");
    text += context.user_id == installation_user ? ". Удалите ненужное или войдите в аккаунт."
                                                 : ". Удалите ненужное или выберите тариф с большим лимитом.";
    // Errors hold texts that live for ever. There are only as many as there are figures.
    static std::mutex guard;
    // A set's nodes stay in place when others are inserted, so the pointers handed out remain
    // valid as long as nothing is erased. A text that is there already is used again.
    static std::set<std::string> texts;
    const std::lock_guard lock(guard);
    return LibraryError::invalid(texts.insert(std::move(text)).first->c_str());
}

}  // namespace

Result<std::optional<Usage>> usage(sql::Connection& connection, std::int64_t scope, const Context& context) {
    if (std::ranges::none_of(limits, [&](std::string_view key) { return context.limits[key].is_integer(); })) {
        return std::nullopt;
    }
    auto measured =
        context.quota_revision ? unsettled(connection, scope, *context.quota_revision) : totals(connection, scope);
    if (!measured) return std::unexpected(measured.error());
    return *measured;
}

Result<void> check(sql::Connection& connection, std::int64_t scope, const Context& context,
                   const std::optional<Usage>& before) {
    if (!before) return {};
    TRY_LET(const auto after, usage(connection, scope, context));
    // With a limit of 200, going from 210 to 209 passes, while 210 to 211 and 200 to 201 are
    // refused. The message gets the figure from before the change, so it says 200 of 200 and not
    // 201.
    for (std::size_t i = 0; after && i < limits.size(); ++i) {
        const auto limit = context.limits[limits[i]].integer();
        if ((*after)[i] > (*before)[i] && limit && (*after)[i] > *limit) {
            return std::unexpected(reached(i, (*before)[i], *limit, context));
        }
    }
    return {};
}

}  // namespace library::quota
