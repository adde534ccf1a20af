/*
 * Applies the creation, change or deletion of a folder to the tables, and finds what the removal
 * of a folder, deck or card touches. A mutation settles the revision first, which also refuses a
 * missing or already existing folder. It then either deletes, or checks parent and title before
 * its single write. Everything runs in the caller's transaction, and the entities that the change
 * depends on are appended to the caller's list.
 */
#include "library/folders.h"

namespace library {

namespace {

// Two devices can have moved two folders into each other, until the server has sorted that out: UNION ends in a ring.
constexpr std::string_view folder_dependencies =
    "WITH RECURSIVE tree(id) AS ("
    "SELECT ?1 UNION SELECT f.id FROM local_folders f JOIN tree p ON p.id=f.parent_id WHERE f.scope=?2"
    ") SELECT 'folder',id FROM tree"
    " UNION ALL SELECT 'deck',id FROM local_decks WHERE scope=?2 AND folder_id IN tree";
// The deck's cards and routes, and the decks that refer to one of its cards. UNION ALL keeps
// repetitions: a deck that refers to two of the cards is listed twice.
constexpr std::string_view deck_dependencies =
    "SELECT 'card',id FROM local_cards WHERE scope=?2 AND deck_id=?1"
    " UNION ALL SELECT 'route',id FROM local_routes WHERE scope=?2 AND deck_id=?1"
    " UNION ALL SELECT 'deck',r.deck_id FROM local_card_refs r JOIN local_cards c"
    " ON c.scope=r.scope AND c.id=r.card_id WHERE c.scope=?2 AND c.deck_id=?1";
// json_tree visits every depth of the structure, so a cardId counts however deeply it is nested. A
// route is listed once for each place that holds the card.
constexpr std::string_view card_dependencies =
    "SELECT 'deck',deck_id FROM local_card_refs WHERE scope=?2 AND card_id=?1"
    " UNION ALL SELECT 'route',r.id FROM local_routes r,"
    " json_tree(r.structure) item WHERE r.scope=?2 AND item.key='cardId' AND item.value=?1";

Result<EditOutcome> delete_folder(sql::Transaction& transaction, std::int64_t scope, const std::string& id,
                                  std::int64_t revision, RelatedEntities& related) {
    // Has to be read before the decks move: afterwards none of them has a folder_id in the tree,
    // and the list would lack them.
    TRY_LET(const auto affected, removal_dependencies(transaction.connection(), scope, "folder", id));
    related.insert(related.end(), affected.begin(), affected.end());
    // Only the folders go; the decks inside move to the library root.
    TRY(transaction->run(
        "WITH RECURSIVE tree(id) AS (SELECT ?1 UNION SELECT f.id FROM local_folders f"
        " JOIN tree ON f.parent_id=tree.id WHERE f.scope=?2)"
        " UPDATE local_decks SET folder_id=NULL, revision=revision+1 WHERE scope=?2 AND folder_id IN tree",
        id, scope));
    // Comes after the decks have moved, because the walk above finds the subfolders through their
    // parent_id.
    TRY(transaction->run("DELETE FROM local_folders WHERE scope=? AND id=?", scope, id));
    return EditOutcome{revision, nullptr};
}

}  // namespace

Result<EditOutcome> folder_mutation(sql::Transaction& transaction, std::int64_t scope, const Edit& edit,
                                    RelatedEntities& related) {
    TRY_LET(const auto stored,
            transaction->first_integer("SELECT revision FROM local_folders WHERE scope=? AND id=?", scope, edit.id));
    TRY_LET(const std::int64_t revision, next_revision(stored, edit.action));
    if (edit.action == "delete") return delete_folder(transaction, scope, edit.id, revision, related);

    // Stays empty, and is stored as NULL, if parentId is null or no string: the folder then has no
    // parent.
    std::optional<std::string> parent;
    if (const std::string* parent_id = edit.content["parentId"].string()) {
        // Walks up from the wanted parent and allows it if the chain has 1 to 30 folders and the
        // edited one is not among them. With C in B and B in A, moving A into C finds C, B and A,
        // and is refused. An unknown parent finds 0 rows and is refused as well. Folders below the
        // edited one are not counted.
        TRY_LET(
            const auto allowed,
            transaction->first_integer(
                "WITH RECURSIVE parents(id,parent_id) AS (SELECT id,parent_id FROM local_folders WHERE scope=?1 AND id=?2"
                " UNION SELECT f.id,f.parent_id FROM local_folders f JOIN parents p ON f.id=p.parent_id"
                " WHERE f.scope=?1)"
                " SELECT count(*) BETWEEN 1 AND 30 AND coalesce(max(id=?3),0)=0 FROM parents",
                scope, *parent_id, edit.id));
        if (allowed != 1) return std::unexpected(LibraryError::invalid("Выберите доступную родительскую папку."));
        related.push_back({"folder", *parent_id});
        parent = *parent_id;
    }
    TRY_LET(const std::string folder_title, title(edit.content["title"]));
    // One statement serves creation and change, since next_revision has already told them apart.
    // The values go in by position and have to follow the column order of the table.
    TRY(transaction->run("INSERT INTO local_folders VALUES (?,?,?,?,?) ON CONFLICT(scope,id) DO UPDATE SET"
                         " parent_id=excluded.parent_id,title=excluded.title,revision=excluded.revision",
                         scope, edit.id, parent, folder_title, revision));
    return EditOutcome{revision,
                       Json{{"id", edit.id}, {"parentId", parent}, {"title", folder_title}, {"revision", revision}}};
}

// All three queries take the id as ?1 and the scope as ?2; a further one must do the same. A
// folder's answer includes the folder itself, because its tree starts there. Any other kind is a
// Storage error.
Result<RelatedEntities> removal_dependencies(sql::Connection& connection, std::int64_t scope, std::string_view kind,
                                             const std::string& id) {
    std::string_view sql;
    if (kind == "folder") sql = folder_dependencies;
    if (kind == "deck") sql = deck_dependencies;
    if (kind == "card") sql = card_dependencies;
    if (sql.empty()) return std::unexpected(LibraryError::Storage);

    return connection.rows<RelatedEntity>(sql, id, scope);
}

}  // namespace library
