/*
 * Renames or removes one tag throughout a deck by making an ordinary card edit for each card that
 * carries it. `change_deck_tag` checks the request, finds the cards by the normalized tag, refuses
 * a title that another tag of the deck already has, and then hands `edit_in` a rebuilt bundle for
 * one card after another. A draft of the card is moved along with it. Everything runs in the
 * caller's transaction, so an error halfway can undo the cards already changed.
 */
#include "library/deck_tags.h"

#include <algorithm>
#include <vector>

#include "base/identifier.h"
#include "base/text.h"
#include "library/card_bundle.h"
#include "library/card_projection.h"
#include "library/edit.h"
#include "library/visibility.h"
#include "store/drafts.h"

namespace library {

namespace {

// Holds the tags as the user wrote them and the local revision at which they were read, which the
// later edit names as the one it expects.
struct TaggedCard {
    std::string id;
    Json tags;
    std::int64_t revision = 0;
};

const LibraryError invalid_tag = LibraryError::invalid("Некорректный тег колоды.");

// Matches on the normalized tags but returns the written ones. A selection yields nothing, because
// the query asks for decks only. All rows are in memory before the caller starts to edit the same
// table.
Result<std::vector<TaggedCard>> cards_with_tag(sql::Connection& connection, std::int64_t scope,
                                               const std::string& deck_id, const std::string& tag) {
    TRY_LET(auto cards,
            connection.rows<TaggedCard>(
                "SELECT c.id, json_extract(c.bundle,'$.meta.tags'), c.local_revision FROM local_cards c"
                " JOIN local_decks d ON d.scope=c.scope AND d.id=c.deck_id"
                " WHERE c.scope=? AND c.deck_id=? AND d.kind='deck'"
                " AND EXISTS(SELECT 1 FROM json_each(c.normalized_tags) normalized WHERE normalized.value=?)"
                " AND NOT " CARD_DELETED,
                scope, deck_id, tag));
    for (const TaggedCard& card : cards) {
        // `retag` dereferences the list without a check of its own, so a card whose tags aren't an
        // array of strings has to stop the change here.
        const Json::Array* list = card.tags.items();
        if (!list || !std::ranges::all_of(*list, &Json::is_string)) return std::unexpected(LibraryError::Storage);
    }
    return cards;
}

// Every written form of the tag becomes the title, or goes when there is none.
Json retag(const Json& tags, const std::string& tag, const std::optional<std::string>& title) {
    // The order is kept, and a new title takes the place of the old one: for tags a, b, c, the tag
    // b and the title x give a, x, c, and no title gives a, c.
    Json changed = Json::array();
    for (const Json& written : *tags.items()) {
        if (normalize_tag(written.text()) != tag) {
            changed.push_back(written);
        } else if (title) {
            changed.push_back(*title);
        }
    }
    return changed;
}

}  // namespace

Result<void> change_deck_tag(sql::Transaction& transaction, const Workspace& workspace, const Edit& edit) {
    sql::Connection& connection = transaction.connection();
    const std::int64_t scope = workspace.scope;
    const Context& context = workspace.context;
    const std::string tag = normalize_tag(edit.content["tag"].text());
    const Json* written = edit.content.find("title");
    // `find` tells a missing title from a null one: null asks for removal, while a missing title
    // is refused, so that a tag isn't removed by omission.
    if (tag.empty() || !valid_id(edit.id) || !edit.content["programParticipationId"].is_null() || !written ||
        (!written->is_null() && !written->is_string())) {
        return std::unexpected(invalid_tag);
    }
    std::optional<std::string> title;
    if (written->is_string()) {
        // The length is taken after collapsing, so surplus spaces don't count: 80 characters pass,
        // 81 don't.
        title = text::collapsed(written->text());
        if (title->empty() || text::length(*title) > 80) {
            return std::unexpected(LibraryError::invalid("Название тега должно содержать от 1 до 80 символов."));
        }
    }

    TRY_LET(const auto cards, cards_with_tag(connection, scope, edit.id, tag));
    // Success without any edit, so a rename that is asked for twice does nothing the second time.
    if (cards.empty()) return {};
    // A title that only changes the spelling has the same normalized form. Without this condition
    // the tag would be found as its own rival.
    if (title && normalize_tag(*title) != tag) {
        TRY_LET(const auto taken,
                connection.first_integer("SELECT EXISTS(SELECT 1 FROM local_cards c, json_each(c.normalized_tags) t"
                                         " WHERE c.scope=? AND c.deck_id=? AND t.value=? AND NOT " CARD_DELETED ")",
                                         scope, edit.id, normalize_tag(*title)));
        if (taken != 0) return std::unexpected(LibraryError::invalid("Тег с таким названием уже есть в колоде."));
    }

    for (const TaggedCard& card : cards) {
        Json tags = retag(card.tags, tag, title);
        // The card already has the tags in this form, so it gets no edit and no new revision.
        if (tags == card.tags) continue;
        // The edit carries a whole bundle, so the current one is read and only its tags are
        // exchanged.
        TRY_LET(const Json projection, card_projection(connection, scope, card.id, false));
        Json bundle = projection["bundle"];
        Json meta = bundle["meta"];
        meta.set("tags", std::move(tags));
        bundle.set("meta", std::move(meta));
        TRY(edit_in(transaction, workspace, new_operation_id(),
                    Json{{"kind", "card"},
                         {"action", "update"},
                         {"id", card.id},
                         {"bundle", std::move(bundle)},
                         {"expectedLocalRevision", card.revision},
                         {"deckTag", Json{{"tag", tag}, {"title", title}}}}));
        // What the user is writing on the card is based on the card as it was, and could never be saved again.
        TRY(store::change_draft(connection, context.user_id, context.workspace_id, card.id, [&](Json& draft) {
            // Only a draft based on the revision just edited may follow. With the card at 7, a
            // draft at 7 moves to 8, which relies on the edit raising the revision by one; a draft
            // at 5 was outdated before and stays as it is.
            if (draft["localRevision"] != Json(card.revision)) return;
            draft.set("localRevision", card.revision + 1);
            Json unsaved = draft["bundle"];
            Json about = unsaved["meta"];
            // The draft's own tags are rewritten rather than replaced by the card's, so other tags
            // the user has added or dropped in it survive. Without a list of tags only the
            // revision moves.
            if (!about["tags"].items()) return;
            about.set("tags", retag(about["tags"], tag, title));
            unsaved.set("meta", std::move(about));
            draft.set("bundle", std::move(unsaved));
        }));
    }
    return {};
}

}  // namespace library
