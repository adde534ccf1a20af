/*
 * Carries out one edit of the user's material: it changes the local rows and queues an operation
 * for the server in the same transaction. edit() opens and commits that transaction, and edit_in()
 * does the work for callers that have one already. There, an operation answered before returns its
 * receipt; otherwise permission is checked, apply_edit() hands the change to the code for its
 * kind, and the result is queued. Several values must be read before the change and others after
 * it, so the steps can't be freely reordered.
 */
#include "library/edit.h"

#include "base/identifier.h"
#include "library/archive.h"
#include "library/card_projection.h"
#include "library/card_save.h"
#include "library/deck_tags.h"
#include "library/decks.h"
#include "library/downloads/notes.h"
#include "library/edit_rules.h"
#include "library/folders.h"
#include "library/folding.h"
#include "library/learning.h"
#include "library/queue.h"
#include "library/quota.h"
#include "library/routes.h"
#include "library/sync/absent_places.h"
#include "library/sync/archive_references.h"
#include "library/sync/deck_deletion.h"
#include "library/sync/route_edits.h"
#include "store/fingerprint.h"

namespace library {

namespace {

// A material being created has no row yet, so its deck comes from the content; otherwise the
// stored row decides. Folders and materials that aren't found have no deck.
Result<std::optional<std::string>> deck_of(sql::Connection& connection, std::int64_t scope, const Edit& edit) {
    if (edit.kind == "deck") return edit.id;
    if (edit.kind == "card") {
        if (edit.action == "create") return edit.content["bundle"]["deckId"].optional_text();
        TRY_LET(auto deck,
                connection.first_text("SELECT deck_id FROM local_cards WHERE scope=? AND id=?", scope, edit.id));
        return deck;
    }
    if (edit.kind == "route") {
        if (edit.action == "create") return edit.content["deckId"].optional_text();
        TRY_LET(auto deck,
                connection.first_text("SELECT deck_id FROM local_routes WHERE scope=? AND id=?", scope, edit.id));
        return deck;
    }
    return std::nullopt;
}

// Material that came with a download, the onboarding deck, withdrawn and excluded decks can't be edited here.
Result<void> check_editable(sql::Connection& connection, std::int64_t scope, const Edit& edit,
                            const std::optional<std::string>& deck) {
    // An entity is refused for its own download mark or for that of its deck. The default route is
    // exempt from the first test but not from the second. Without a deck ?4 is NULL, and
    // comparisons with NULL match nothing, so the deck tests don't apply. A false edit_metadata is
    // extracted as 0 and refuses, while a missing one gives NULL and doesn't.
    TRY_LET(
        const auto refused,
        connection.first_integer(
            "SELECT EXISTS("
            "SELECT 1 FROM local_download_only"
            " WHERE scope=?1 AND ((kind=?2 AND entity_id=?3 AND NOT (?2='route' AND EXISTS("
            "SELECT 1 FROM local_routes r WHERE r.scope=?1 AND r.id=?3 AND json_extract(r.structure,'$.isDefault')=1"
            "))) OR (kind='deck' AND entity_id=?4))"
            " UNION ALL"
            " SELECT 1 FROM local_decks WHERE scope=?1 AND id=?4 AND installer_digest IS NOT NULL"
            " UNION ALL"
            " SELECT 1 FROM local_material_access WHERE scope=?1 AND deck_id=?4"
            " UNION ALL"
            " SELECT 1 FROM local_offline_exclusions WHERE scope=?1 AND deck_id=?4"
            " UNION ALL"
            " SELECT 1 FROM local_library_catalog WHERE scope=?1 AND deck_id=?4"
            " AND json_extract(metadata,'$.capabilities.edit_metadata')=0"
            ")",
            scope, edit.kind, edit.id, deck));
    if (refused != 0) return std::unexpected(LibraryError::Forbidden);
    return {};
}

// A program's note is edited under the program's own rules, whatever holds for its deck.
Result<Json> note_binding(sql::Connection& connection, std::int64_t scope, const Edit& edit,
                          const std::optional<std::string>& deck) {
    // Only cards in a known deck qualify, and only for these three actions. The caller must have
    // made sure that a participation is set, since it is dereferenced below.
    const bool creating = edit.action == "create";
    if (edit.kind != "card" || (!creating && edit.action != "update" && edit.action != "delete") || !deck) {
        return std::unexpected(LibraryError::Forbidden);
    }
    // A new note is looked up without a card id, as its card doesn't exist yet.
    TRY_LET(Json binding, downloads::notes_binding(connection, scope, *edit.participation, *deck,
                                                   creating ? std::nullopt : std::optional(edit.id)));
    // A protected card may still be updated; only its removal is refused.
    if (edit.action == "delete" && binding["protectedCard"] == Json(true)) {
        return std::unexpected(LibraryError::Forbidden);
    }
    return binding;
}

Result<EditOutcome> delete_card(sql::Transaction& transaction, std::int64_t scope, Edit& edit,
                                RelatedEntities& related) {
    // The card is read before anything is removed, because its deck and its revision are needed
    // after its row is gone.
    TRY_LET(const Json card, card_projection(transaction.connection(), scope, edit.id, edit.participation.has_value()));
    const std::string deck_id(card["summary"]["deckId"].text());
    // Collected before the deletion, while the links to this card still exist. They later decide
    // which queued operations have to come before this one.
    TRY_LET(const auto affected, removal_dependencies(transaction.connection(), scope, "card", edit.id));
    related.insert(related.end(), affected.begin(), affected.end());
    // The queued operation names the deck, which can no longer be looked up from the card.
    edit.content.set("deckId", deck_id);

    TRY(prune_route_items(transaction, scope, deck_id, edit.id));
    // A deck may name a cover that has yet to be pulled, so no foreign key clears it.
    TRY(transaction->run("UPDATE local_decks SET cover_card_id=NULL WHERE scope=? AND cover_card_id=?", scope,
                         edit.id));
    TRY(transaction->run("DELETE FROM local_cards WHERE scope=? AND id=?", scope, edit.id));
    const auto revision = card["localRevision"].integer();
    if (!revision) return std::unexpected(LibraryError::Storage);
    // A deletion counts as one more revision: a card at 4 is queued as deleted with 5. There is no
    // summary to show.
    return EditOutcome{*revision + 1, nullptr};
}

// Makes a new note part of its program's download.
Result<void> list_note(sql::Transaction& transaction, std::int64_t scope, const Edit& edit, const std::string& deck) {
    // Both rows are needed. The mark makes check_editable() refuse edits outside the program, and
    // the member row keeps prune_members() from deleting the note once its queued edit is retired.
    TRY(transaction->run("INSERT INTO local_download_only VALUES (?,'card',?)", scope, edit.id));
    TRY(transaction->run("INSERT INTO local_download_members VALUES"
                         " (?,?,'card',?,json_object('downloadRootId',?,'localProgramNote',1))",
                         scope, *edit.participation, edit.id, deck));
    return {};
}

// The operations that must reach the server before this edit: the latest of every entity it refers to.
Result<std::vector<std::int64_t>> earlier_operations(sql::Connection& connection, std::int64_t scope, const Edit& edit,
                                                     const RelatedEntities& related) {
    // The sequences gathered here become the prerequisites of the new operation.
    std::vector<std::int64_t> earlier;
    if (edit.kind == "route") {
        // A test's result may have made the route.
        TRY_LET(earlier,
                connection.rows<std::int64_t>("SELECT sequence FROM local_outbox WHERE scope=?"
                                              " AND entity_kind='test_session' AND action='result_route'"
                                              " AND json_extract(payload,'$.resultRoute.id')=? AND sync_retired=0",
                                              scope, edit.id));
    }
    // max() over no rows gives NULL, so an entity that was never queued adds nothing. The latest
    // operation is enough for each entity.
    for (const RelatedEntity& entity : related) {
        TRY_LET(const auto latest, connection.first_integer("SELECT max(sequence) FROM local_outbox"
                                                            " WHERE scope=? AND entity_kind=? AND entity_id=?",
                                                            scope, entity.kind, entity.id));
        if (latest) earlier.push_back(*latest);
    }
    return earlier;
}

// Chooses the code for a kind and action. Only decks know 'membership', and only saving a card
// needs the program's binding. A pair that fits none is answered as invalid, before anything is
// queued.
Result<EditOutcome> apply_edit(sql::Transaction& transaction, const Workspace& workspace, Edit& edit,
                               RelatedEntities& related, const std::optional<Json>& binding) {
    const std::int64_t scope = workspace.scope;
    const bool saves = edit.action == "create" || edit.action == "update";
    const bool deletes = edit.action == "delete";
    if (edit.kind == "folder" && (saves || deletes)) {
        return folder_mutation(transaction, scope, edit, related);
    }
    if (edit.kind == "deck" && (saves || deletes || edit.action == "membership")) {
        return deck_mutation(transaction, scope, workspace.context.current_time, edit, related);
    }
    if (edit.kind == "card" && saves) {
        return save_card(transaction, workspace, edit, related, binding);
    }
    if (edit.kind == "card" && deletes) return delete_card(transaction, scope, edit, related);
    if (edit.kind == "route" && (saves || deletes)) {
        return route_mutation(transaction, scope, edit, related);
    }
    return std::unexpected(LibraryError::invalid("Неизвестное действие с материалом."));
}

}  // namespace

Result<Json> edit(const Workspace& workspace, const std::string& operation, Edit edit) {
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(workspace.connection));
    // The scope may have to be created first, so the work goes on with a copy that holds the scope
    // found here and not the one passed in.
    Workspace written = workspace;
    TRY_LET(written.scope,
            ensure_workspace(workspace.connection, workspace.context.user_id, workspace.context.workspace_id));
    Json answer;
    // A deck tag doesn't go through edit_in(), so its receipt check, quota check and queueing
    // don't apply here, and the answer stays empty.
    if (edit.kind == "deck_tag") {
        TRY(change_deck_tag(transaction, written, edit));
    } else {
        TRY_LET(answer, edit_in(transaction, written, operation, std::move(edit)));
    }
    TRY(transaction.commit());
    // Images are added after the commit, so a failure here is reported although the edit is
    // already kept. Trying again with the same operation id leads to the earlier receipt.
    if (answer.contains("assetRefs")) return with_images(workspace.images, std::move(answer));
    return answer;
}

Result<Json> edit_in(sql::Transaction& transaction, const Workspace& workspace, const std::string& operation,
                     Edit edit) {
    sql::Connection& connection = transaction.connection();
    const std::int64_t scope = workspace.scope;
    const Context& context = workspace.context;
    if (!valid_operation_id(operation)) {
        return std::unexpected(LibraryError::invalid("Некорректный идентификатор операции."));
    }
    // Comes before all other checks, so that a repeated request gets its first answer and changes
    // nothing twice. Later checks might refuse it, for instance because the material has since
    // been deleted.
    TRY_LET(auto answered, queue::earlier_receipt(connection, scope, operation, edit.request_hash));
    if (answered) return std::move(*answered);

    if (!valid_id(edit.id)) {
        return std::unexpected(LibraryError::invalid("Некорректный идентификатор материала."));
    }
    // Found before the change, since a deletion removes the row that names the deck.
    TRY_LET(const auto deck, deck_of(connection, scope, edit));
    std::optional<Json> binding;
    // The two sets of rules exclude each other: an edit with a participation skips
    // check_editable(), which would refuse it because the note is marked as part of a download.
    if (edit.participation) {
        TRY_LET(binding, note_binding(connection, scope, edit, deck));
    } else {
        TRY(check_editable(connection, scope, edit, deck));
    }

    // Usage is measured before the change, so that the quota check at the end has something to
    // compare with. For edits other than saving a card it stays empty.
    const bool saves_card = edit.kind == "card" && edit.action != "delete";
    std::optional<quota::Usage> usage;
    if (saves_card) {
        TRY_LET(usage, quota::usage(connection, scope, context));
    }
    // The first half of a comparison around apply_edit(). If the learning material differs
    // afterwards, the payload says so in learningChanged.
    TRY_LET(const Json material_before, learning::material_input(connection, scope, edit.kind, edit.id));

    // Worked out before the change but merged into the content only after it, so apply_edit()
    // still sees the content without these fields.
    TRY_LET(const Json absent, sync::with_absent_places(connection, scope, edit));
    // What the deck holds can be read only while it exists, so this is added to the payload before
    // the deletion.
    if (edit.is("deck", "delete")) {
        TRY_LET(Json seen, sync::deck_deletion::seen(connection, scope, edit.id));
        edit.content.set("_seen", std::move(seen));
    }
    RelatedEntities related;
    // Besides changing rows, this may fill related and rewrite the content, so the payload must
    // not be written out earlier.
    TRY_LET(EditOutcome outcome, apply_edit(transaction, workspace, edit, related, binding));
    for (const auto& [key, value] : *absent.members()) edit.content.set(key, value);

    const bool protected_note = binding && (*binding)["protectedCard"] == Json(true);
    // The deck surely has a value here, because note_binding() refuses an edit without one.
    if (edit.participation && edit.action == "create") TRY(list_note(transaction, scope, edit, *deck));
    // The local save has already used the whole bundle. The assignment is left out only of what is
    // queued for the server.
    if (protected_note && edit.content["bundle"].members()) {
        Json bundle = edit.content["bundle"];
        bundle.erase("assignment");
        edit.content.set("bundle", std::move(bundle));
    }
    TRY_LET(const Json material_after, learning::material_input(connection, scope, edit.kind, edit.id));
    if (material_before != material_after) edit.content.set("learningChanged", true);
    // A value that came in with the request is dropped first, so the field can come only from the
    // context, and only for updates of ordinary cards.
    edit.content.erase("_editNotBefore");
    if (edit.is("card", "update") && !edit.participation && context.earliest_time) {
        edit.content.set("_editNotBefore", *context.earliest_time);
    }

    // The edited entity counts as related to itself, so its own previous operation comes first.
    // This is looked up before queue::add(), or the new operation would be found as its own
    // prerequisite.
    related.push_back({edit.kind, edit.id});
    TRY_LET(auto earlier, earlier_operations(connection, scope, edit, related));
    // The summary is stored as the receipt and also returned below, so a repeated request can be
    // given the same answer.
    TRY_LET(const std::int64_t sequence, queue::add(transaction, scope,
                                                    {.id = operation,
                                                     .entity_kind = edit.kind,
                                                     .entity_id = edit.id,
                                                     .action = edit.action,
                                                     .revision = outcome.revision,
                                                     .request_hash = edit.request_hash,
                                                     .payload = edit.content.dump(),
                                                     .receipt = outcome.summary,
                                                     .server_revision = {},
                                                     .after = std::move(earlier)}));

    // These repairs need the sequence of the new operation, so they can't run before it is queued.
    if (edit.is("route", "update")) TRY(sync::replace_failed_route_edit(transaction, scope, edit.id, sequence));
    if (edit.is("deck", "membership")) {
        TRY(sync::archive_references::repair_selection(transaction, scope, edit.id, sequence, edit.content["cardIds"]));
    }
    // Checked after all the writes, when the real usage can be seen. An error returns before the
    // caller commits, so an edit over the quota isn't kept.
    TRY(quota::check(connection, scope, context, usage));
    // For this user alone, queued saves and deletions are handed on to folding, again by the
    // sequence of the new operation.
    if (context.user_id == installation_user) {
        if (edit.is("card", "update")) TRY(folding::fold_save(transaction, scope, edit.id, sequence));
        if (edit.action == "delete") TRY(folding::forget_deleted(transaction, scope, sequence));
    }
    TRY(raise_workspace_revision(connection, scope));
    // Runs after the deck's deletion has passed the quota check, and still before the caller's
    // commit.
    if (edit.is("deck", "delete")) TRY(archive::forget_metadata(connection, context, edit.id));
    return std::move(outcome.summary);
}

}  // namespace library
