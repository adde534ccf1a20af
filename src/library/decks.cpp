/*
 * Applies one edit to a deck or a selection within the caller's transaction and returns the new
 * revision with the summary that the interface shows. `deck_mutation` reads the stored revision
 * and kind first, then either deletes the row or runs the helpers in the order row, cover,
 * members, because the later two update a row that must already be there. On the way the helpers
 * add the folder and the cards that the edit refers to to `related`. The summary is read back from
 * the tables at the end, so it shows what was really stored.
 */
#include "library/decks.h"

#include "base/identifier.h"
#include "library/folders.h"

namespace library {

namespace {

const LibraryError invalid_line = LibraryError::invalid("Некорректный идентификатор линии колоды.");

// Creates the row or overwrites folder, title and description together. An update without a
// `folderId` string therefore takes the deck out of its folder, and one without a description
// clears it.
Result<void> write_deck(sql::Transaction& transaction, std::int64_t scope, std::uint64_t created_at, const Edit& edit,
                        std::string_view kind, std::int64_t revision, RelatedEntities& related) {
    const std::string* folder = edit.content["folderId"].string();
    if (folder) {
        TRY_LET(const auto found,
                transaction->first_integer("SELECT EXISTS(SELECT 1 FROM local_folders WHERE scope=? AND id=?)", scope,
                                           *folder));
        if (found != 1) return std::unexpected(LibraryError::Missing);
        related.push_back({"folder", *folder});
    }
    // The line is checked on creation only, since an existing row keeps the line it has.
    if (edit.action == "create" && !valid_id(edit.content["lineId"].text())) return std::unexpected(invalid_line);
    TRY_LET(const std::string deck_title, title(edit.content["title"]));
    const std::string* description = edit.content["description"].string();

    // On conflict the line, the kind and the creation time aren't among the updated columns: they
    // are fixed by the first insert.
    TRY(transaction->run(
        "INSERT INTO local_decks(scope,id,line_id,folder_id,title,description,kind,created_at,revision)"
        " VALUES (?,?,?,?,?,?,?,?,?)"
        " ON CONFLICT(scope,id) DO UPDATE SET folder_id=excluded.folder_id,title=excluded.title,"
        "description=excluded.description,revision=excluded.revision",
        scope, edit.id, edit.content["lineId"].text(), folder ? std::optional(*folder) : std::nullopt, deck_title,
        description ? std::optional(*description) : std::nullopt, kind, created_at, revision));
    return {};
}

// A string sets the cover and null clears it; anything else is refused. A selection has no cover,
// and even a null for it is Forbidden.
Result<void> set_cover(sql::Transaction& transaction, std::int64_t scope, const std::string& deck_id,
                       std::string_view kind, const Json& cover, RelatedEntities& related) {
    if (kind != "deck") return std::unexpected(LibraryError::Forbidden);
    std::optional<std::string> card_id;
    if (const std::string* id = cover.string()) {
        // The card must lie in this very deck, unlike the members of a selection, which may come
        // from any deck.
        TRY_LET(const auto found, transaction->first_integer(
                                      "SELECT EXISTS(SELECT 1 FROM local_cards WHERE scope=? AND deck_id=? AND id=?)",
                                      scope, deck_id, *id));
        if (found != 1) return std::unexpected(LibraryError::Missing);
        related.push_back({"card", *id});
        card_id = *id;
    } else if (!cover.is_null()) {
        return std::unexpected(LibraryError::invalid("Некорректная обложка колоды."));
    }
    TRY(transaction->run("UPDATE local_decks SET cover_card_id=? WHERE scope=? AND id=?", card_id, scope, deck_id));
    return {};
}

// Replaces the whole list rather than merging into it; an empty array leaves the selection empty.
// A missing card is noticed after the old rows are gone, so the caller must roll back on an error.
Result<void> replace_members(sql::Transaction& transaction, std::int64_t scope, const std::string& deck_id,
                             std::string_view kind, std::int64_t revision, const Json& card_ids,
                             RelatedEntities& related) {
    if (kind != "selection") return std::unexpected(LibraryError::Forbidden);
    const Json::Array* members = card_ids.items();
    if (!members) return std::unexpected(LibraryError::invalid("Выберите карточки для подборки."));

    TRY(transaction->run("DELETE FROM local_card_refs WHERE scope=? AND deck_id=?", scope, deck_id));
    // The index becomes the position by which the summary sorts: for the ids b, a, the rows are b
    // at 0 and a at 1, and `cardIds` comes back as b, a.
    for (std::size_t position = 0; position < members->size(); ++position) {
        const std::string card_id((*members)[position].text());
        TRY_LET(const auto found,
                transaction->first_integer("SELECT EXISTS(SELECT 1 FROM local_cards WHERE scope=? AND id=?)", scope,
                                           card_id));
        if (found != 1) return std::unexpected(LibraryError::Missing);
        TRY(transaction->run("INSERT INTO local_card_refs VALUES (?,?,?,?)", scope, deck_id, card_id, position));
        related.push_back({"card", card_id});
    }
    // A change of membership skips `write_deck`, so the revision has to be raised here.
    TRY(transaction->run("UPDATE local_decks SET revision=? WHERE scope=? AND id=?", revision, scope, deck_id));
    return {};
}

}  // namespace

Result<EditOutcome> deck_mutation(sql::Transaction& transaction, std::int64_t scope, std::uint64_t created_at,
                                  const Edit& edit, RelatedEntities& related) {
    TRY_LET(const auto stored, transaction->row<std::int64_t, std::string>(
                                   "SELECT revision, kind FROM local_decks WHERE scope=? AND id=?", scope, edit.id));
    // The stored kind wins over the one in the edit, so an edit can't turn a deck into a
    // selection; `deckKind` counts only while there is no row.
    const std::string kind = stored ? std::get<std::string>(*stored) : std::string(edit.content["deckKind"].text());
    const std::optional<std::int64_t> stored_revision =
        stored ? std::optional(std::get<std::int64_t>(*stored)) : std::nullopt;
    // Comes before the first write, so an action that is refused here has changed nothing.
    TRY_LET(const std::int64_t revision, next_revision(stored_revision, edit.action));

    if (edit.action == "delete") {
        // What depends on the deck is collected while its row still stands; after the deletion it
        // could no longer be found through it.
        TRY_LET(const auto affected, removal_dependencies(transaction.connection(), scope, "deck", edit.id));
        related.insert(related.end(), affected.begin(), affected.end());
        TRY(transaction->run("DELETE FROM local_decks WHERE scope=? AND id=?", scope, edit.id));
        return EditOutcome{revision, nullptr};
    }

    // Also catches a new deck whose edit names no kind. A deletion has returned by now and isn't
    // held to this.
    if (kind != "deck" && kind != "selection") {
        return std::unexpected(LibraryError::invalid("Неизвестный тип материала."));
    }
    if (edit.action != "membership") {
        TRY(write_deck(transaction, scope, created_at, edit, kind, revision, related));
    }
    // An absent key leaves the cover alone, while a null clears it, so the presence of the key has
    // to be tested and not its value.
    if (const Json* cover = edit.content.find("coverCardId")) {
        TRY(set_cover(transaction, scope, edit.id, kind, *cover, related));
    }
    // A new selection must bring its cards at once. A plain update leaves the members as they are,
    // even if it holds `cardIds`.
    if (edit.action == "membership" || (edit.action == "create" && kind == "selection")) {
        TRY(replace_members(transaction, scope, edit.id, kind, revision, edit.content["cardIds"], related));
    }

    static const std::string one_deck = std::string(deck_summary_query) + " WHERE d.scope=? AND d.id=?";
    TRY_LET(const auto text, transaction->first_text(one_deck, scope, edit.id));
    // The row was written or changed just above, so its absence means that the store isn't in the
    // state it should be.
    if (!text) return std::unexpected(LibraryError::Storage);
    TRY_LET(Json summary, Json::parse(*text));
    return EditOutcome{revision, std::move(summary)};
}

}  // namespace library
