/*
 * Carries out one download command from start to finish. run finds the workspace's scope, then
 * Runner picks the handler by the type of the request; small requests are answered with SQL on the
 * spot, the others pass to the functions for the catalog, staging, delivery and programs. The rows
 * of local_deck_downloads are the shared state: queue creates or restarts one, and transition
 * moves it on or removes it. transition, SetOffline and a DenyLibrary that changed something end
 * with assets::recover, after their database work.
 */
#include "library/downloads/downloads.h"

#include <algorithm>

#include "base/identifier.h"
#include "base/text.h"
#include "library/assets.h"
#include "library/card_projection.h"
#include "library/catalog.h"
#include "library/downloads/activation.h"
#include "library/downloads/delivery.h"
#include "library/downloads/downloaded_route.h"
#include "library/downloads/list.h"
#include "library/downloads/notes.h"
#include "library/downloads/program_materials.h"
#include "library/downloads/program_roots.h"
#include "library/downloads/pruning.h"
#include "library/downloads/roots.h"
#include "library/downloads/staging.h"
#include "library/learning.h"
#include "library/null_after.h"
#include "library/program/materials.h"
#include "library/sync/projection.h"
#include "library/written_list.h"

namespace library::downloads {

namespace {

// The title is measured as sent, outer spaces included: a length of 160 passes and 161 doesn't. A
// title of nothing but spaces is refused.
Result<void> queue(sql::Connection& connection, std::int64_t scope, const Queue& request) {
    if (!valid_id(request.id) || text::trimmed(request.title).empty() || text::length(request.title) > 160) {
        return std::unexpected(LibraryError::invalid("Некорректная колода."));
    }
    // A row that is queued, checking or ready matches none of the listed states and stays as it
    // is, so asking twice doesn't start a running download over. A failed one goes back to queued
    // but keeps its old title, since the conflict branch sets the state alone.
    TRY(connection.run("INSERT INTO local_deck_downloads(scope,deck_id,title,state) VALUES (?,?,?,'queued')"
                       " ON CONFLICT(scope,deck_id) DO UPDATE SET state='queued'"
                       " WHERE state IN ('failed','no_space','quota','repair','stale')",
                       scope, request.id, request.title));
    return {};
}

// Cancelling drops just the download, while deletion also clears the work tied to that root. It
// all runs in the caller's transaction, so no part of it is committed alone.
Result<void> remove(sql::Transaction& transaction, std::int64_t scope, const std::string& root, bool deleted) {
    if (deleted) {
        // This has to come before the row is deleted below, because root_kind is read from that
        // row. Later, a program would no longer be recognised and its work would stay behind.
        TRY_LET(const auto program,
                transaction->first_integer("SELECT 1 FROM local_deck_downloads WHERE scope=? AND deck_id=?"
                                           " AND root_kind='program'",
                                           scope, root));
        if (program) {
            TRY(learning::purge_program_work(transaction.connection(), scope, root));
            TRY(transaction->run("DELETE FROM local_outbox WHERE scope=?"
                                 " AND json_extract(payload,'$.programParticipationId')=?",
                                 scope, root));
        }
        // The root's id is the fifth element of the JSON array in session_key, as '$[4]' counts
        // from zero. This step applies to decks and programs alike.
        TRY(transaction->run("DELETE FROM local_review_sessions WHERE scope=? AND json_extract(session_key,'$[4]')=?",
                             scope, root));
    }
    // The row goes first, so that prune_members works from the downloads that remain.
    TRY(transaction->run("DELETE FROM local_deck_downloads WHERE scope=? AND deck_id=?", scope, root));
    return prune_members(transaction, scope);
}

// Applies one state change. blocked and deleted first record the access position; then deleted and
// cancelled remove the row, queued and blocked reset the stage, and the three failure states
// change just the state. Any other word is refused, and transition then returns before its commit.
Result<void> move(sql::Transaction& transaction, std::int64_t scope, const Transition& request) {
    const std::string& state = request.state;
    if (state == "blocked" || state == "deleted") {
        // This statement never lowers a stored position. With 7 stored, an incoming 5 leaves 7 and
        // an incoming 9 replaces it, so a message that arrives late can't turn it back.
        TRY(transaction->run("INSERT INTO local_download_access(scope,deck_id,position) VALUES (?,?,?)"
                             " ON CONFLICT(scope,deck_id) DO UPDATE SET position=excluded.position"
                             " WHERE position IS NULL OR excluded.position>position",
                             scope, request.id, request.position));
        TRY(sync::invalidate_downloads(transaction, scope, "deck", request.id, request.id));
    }
    if (state == "deleted" || state == "cancelled") return remove(transaction, scope, request.id, state == "deleted");
    if (state == "queued" || state == "blocked") {
        // failed, quota and no_space skip this step, so what was staged is left in place for the
        // next try.
        TRY(reset_stage(transaction, scope, request.id));
    } else if (state != "failed" && state != "quota" && state != "no_space") {
        return std::unexpected(LibraryError::invalid("Неизвестное состояние загрузки."));
    }
    TRY(transaction->run("UPDATE local_deck_downloads SET state=? WHERE scope=? AND deck_id=?", state, scope,
                         request.id));
    return {};
}

Result<void> transition(const Workspace& workspace, const Transition& request) {
    {
        // The revision is raised inside the transaction, so the new state and the new revision are
        // committed together. The braces end the transaction before assets::recover runs.
        TRY_LET(auto transaction, sql::Transaction::begin_immediate(workspace.connection));
        TRY(move(transaction, workspace.scope, request));
        TRY(raise_workspace_revision(workspace.connection, workspace.scope));
        TRY(transaction.commit());
    }
    // Reached only after the commit: an error from here reaches the caller although the state
    // change stands.
    return assets::recover(workspace.connection, workspace.images);
}

// The questions that came with the program can't be changed.
void mark_protected(Json& card, const Json& binding) {
    // Each pass copies the bundle and the list out of the card, changes the copy and puts both
    // back, so the second pass starts from the first one's result. With protectedRecallIds ["a"]
    // and recall items a and b, a gets true and b gets false. If the binding has no id list, every
    // question of that kind gets false.
    for (const auto& [list, ids] :
         {std::pair("recallItems", "protectedRecallIds"), std::pair("quizzes", "protectedQuizIds")}) {
        Json bundle = card["bundle"];
        Json questions = bundle[list];
        if (!questions.items()) continue;
        const Json::Array* kept = binding[ids].items();
        for (Json& question : *questions.items()) {
            question.set("programTemplateProtected", kept && std::ranges::find(*kept, question["id"]) != kept->end());
        }
        bundle.set(list, std::move(questions));
        card.set("bundle", std::move(bundle));
    }
}

// The card must have come with the program, whose root must be usable. Exclusion is checked
// against the card's own deck, c.deck_id, because m.deck_id holds the program's id here.
Result<Json> program_card(const Workspace& workspace, const ProgramCard& request) {
    sql::Connection& connection = workspace.connection;
    const std::int64_t scope = workspace.scope;
    TRY_LET(const auto available,
            connection.first_integer(
                "SELECT 1 FROM local_download_members m JOIN local_deck_downloads d USING(scope,deck_id)"
                " JOIN local_cards c ON c.scope=m.scope AND c.id=m.entity_id"
                " WHERE m.scope=? AND m.deck_id=? AND m.kind='card' AND m.entity_id=? AND (" USABLE_PROGRAM_ROOT ")"
                " AND NOT EXISTS(SELECT 1 FROM local_offline_exclusions e"
                " WHERE e.scope=c.scope AND e.deck_id=c.deck_id)"
                " AND NOT EXISTS(SELECT 1 FROM local_sync_card_tombstones t"
                " WHERE t.scope=c.scope AND t.card_id=c.id)",
                scope, request.id, request.card));
    if (!available) {
        TRY(program::downloaded(connection, scope, request.id));  // may know better why
        return std::unexpected(LibraryError::Missing);
    }
    TRY_LET(Json card, card_projection(connection, scope, request.card, true));
    const std::string deck(card["summary"]["deckId"].text());
    // notes_binding answers Forbidden for a card in a deck other than the notes deck. Here that
    // just means that nothing is protected, so the card goes out unmarked; other errors end the
    // request.
    auto binding = notes_binding(connection, scope, request.id, deck, request.card);
    if (binding) {
        if (!binding->is_null()) mark_protected(card, *binding);
    } else if (binding.error() != LibraryError::Forbidden) {
        return binding;
    }
    return with_images(workspace.images, std::move(card));
}

// connection and scope are initialised from workspace, so workspace must stay declared first, and
// its scope must be set before a Runner is built.
struct Runner {
    const Workspace& workspace;
    sql::Connection& connection = workspace.connection;
    std::int64_t scope = workspace.scope;

    Result<Json> operator()(const List&) const { return list(workspace); }
    Result<Json> operator()(const SyncBoundary&) const {
        TRY_LET(const auto cursor, sync_boundary(connection, scope));
        TRY_LET(const std::int64_t revision, workspace_revision(connection, scope));
        return Json{{"cursor", cursor}, {"revision", revision}};
    }

    Result<Json> operator()(const KnownLibraryIds&) const { return catalog::known(connection, scope); }
    Result<Json> operator()(const DenyLibrary& request) const {
        TRY_LET(Json changed, catalog::deny(connection, scope, request.ids, request.position));
        // Only an answer of exactly true leads to assets::recover; a denial that changed nothing
        // skips that work.
        if (changed == Json(true)) TRY(assets::recover(connection, workspace.images));
        return changed;
    }
    // Taken by non-const reference so that the decks can be moved out of the command, which run
    // owns. The request is spent afterwards.
    Result<Json> operator()(ReplaceLibrary& request) const {
        return catalog::replace(connection, scope, std::move(request.decks), request.downloadable);
    }
    Result<Json> operator()(const SetOffline& request) const {
        TRY(catalog::set_offline(connection, scope, request.id, request.keep));
        return null_after(assets::recover(connection, workspace.images));
    }

    Result<Json> operator()(ReplaceProgramLibrary& request) const {
        return replace_program_library(connection, scope, std::move(request.programs));
    }
    Result<Json> operator()(const DenyPrograms& request) const { return deny_programs(connection, scope, request.ids); }
    Result<Json> operator()(const Programs&) const {
        WrittenList programs;
        // The id breaks ties between equal titles, so that the order is the same from call to
        // call.
        TRY(programs.add_rows(connection,
                              "SELECT pm.snapshot FROM local_program_materials pm JOIN local_deck_downloads d"
                              " ON d.scope=pm.scope AND d.deck_id=pm.participation_id"
                              " WHERE pm.scope=? AND d.state='ready' AND d.thumbnails_complete=1"
                              " ORDER BY d.title,d.deck_id",
                              scope));
        return std::move(programs).json();
    }
    Result<Json> operator()(const ProgramMaterials& request) const {
        return program_materials(connection, scope, request.id);
    }
    Result<Json> operator()(const ProgramCard& request) const { return program_card(workspace, request); }

    // The order of the two updates matters. The first looks for decks that are still ready, and
    // the second turns those same decks to queued, so the other way round the first would find
    // none of them.
    Result<Json> operator()(const RetryDownloads&) const {
        // Drawn without an image that may come now.
        TRY(connection.run(
            "UPDATE local_thumbnails SET local_revision=-1 WHERE scope=?1 AND card_id IN ("
            "SELECT r.card_id FROM local_download_assets a JOIN local_deck_downloads d USING(scope,deck_id)"
            " JOIN local_assets i ON i.scope=a.scope AND i.bytes_hash=a.bytes_hash"
            " JOIN local_card_assets r ON r.scope=i.scope AND r.asset_id=i.id"
            " WHERE a.scope=?1 AND d.state='ready' AND d.root_kind='deck'"
            " AND json_extract(a.reference,'$.undeliverable')=1)",
            scope));
        // A ready deck with one undeliverable image is queued again, and one with none stays
        // ready. A ready program stays ready even with such images, while a failed one is queued.
        TRY(connection.run(
            "UPDATE local_deck_downloads AS d SET state='queued' WHERE scope=?"
            " AND (state IN ('failed','no_space','quota') OR (state='ready' AND root_kind='deck' AND EXISTS("
            "SELECT 1 FROM local_download_assets a WHERE a.scope=d.scope AND a.deck_id=d.deck_id"
            " AND json_extract(a.reference,'$.undeliverable')=1)))",
            scope));
        return Json();
    }
    // Some of those that the server couldn't deliver, to ask whether it has them by now.
    Result<Json> operator()(const LostImages&) const {
        // Drawn at random so that repeated calls get round to different images. With 25 lost and a
        // fixed order, the same ten would come back each time and the other 15 would wait behind
        // them.
        TRY_LET(auto images, connection.rows<Json>(
                                 "SELECT json_object('id',a.deck_id,'kind',d.root_kind,'reference',json(a.reference))"
                                 " FROM local_download_assets a JOIN local_deck_downloads d USING(scope,deck_id)"
                                 " WHERE a.scope=? AND d.state='ready'"
                                 " AND json_extract(a.reference,'$.undeliverable')=1 ORDER BY random() LIMIT 10",
                                 scope));
        return Json(std::move(images));
    }
    Result<Json> operator()(const Queue& request) const { return null_after(queue(connection, scope, request)); }
    Result<Json> operator()(const Stage& request) const {
        return null_after(stage(connection, scope, request.id, request.after, request.page));
    }
    Result<Json> operator()(const MissingAssets& request) const { return missing_assets(workspace, request.id); }
    Result<Json> operator()(const WriteAsset& request) const { return null_after(write_asset(workspace, request)); }
    Result<Json> operator()(const Activate& request) const { return null_after(activate(workspace, request)); }
    Result<Json> operator()(const RecordVerification& request) const {
        return null_after(record_verification(workspace, request));
    }
    Result<Json> operator()(const CompleteCachedThumbnails& request) const {
        return null_after(complete_cached_thumbnails(workspace, request.id));
    }
    Result<Json> operator()(const Transition& request) const { return null_after(transition(workspace, request)); }

    Result<Json> operator()(const Learning& request) const { return learning(connection, scope, request.id); }
    Result<Json> operator()(const DefaultRoute& request) const {
        return downloaded_route(connection, scope, request.id);
    }
};

}  // namespace

Result<Json> run(Workspace workspace, Command command) {
    // Replaces whatever scope came with the workspace by the one for this user and workspace id.
    // It must stay ahead of the visit, where Runner copies the scope.
    TRY_LET(workspace.scope,
            ensure_workspace(workspace.connection, workspace.context.user_id, workspace.context.workspace_id));
    return std::visit(Runner{workspace}, command.request);
}

}  // namespace library::downloads
