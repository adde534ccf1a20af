/*
 * Decides whether a learner's action fits the program as it stands, and completes what the queue
 * will send. The checks compare the request in step.change with step.view; a mismatch is a
 * Conflict, and the first error ends the run. What the device adds, such as start times, card
 * versions and the lease of a rating, goes into step.payload for the server, step.receipt for this
 * device and step.after for operations that must go first. The view stays as it is: a prepared
 * cycle or test is copied, stamped with its start and put into the receipt.
 */
#include "library/program/rules.h"

#include <algorithm>

#include "library/program/document.h"
#include "library/program/materials.h"
#include "library/program/updates.h"

namespace library::program {

namespace {

// An unexpected converts to a Result of any value type, so this one constant serves checks with
// different results.
const std::unexpected<LibraryError> conflict(LibraryError::Conflict);

// Taking the array by reference lets a braced list be passed as it is, with its length deduced.
// Whole words are compared, so a prefix doesn't match.
template <std::size_t count>
bool one_of(std::string_view text, const std::string_view (&words)[count]) {
    return std::ranges::find(words, text) != std::end(words);
}

// SQLite does the formatting: 'unixepoch' reads the number as seconds since 1970, so 0 becomes
// 1970-01-01T00:00:00.000Z. A time that strftime can't represent gives NULL, which ends as
// Storage.
Result<std::string> iso_time(const Step& step) {
    TRY_LET(auto text, step.connection.first_text("SELECT strftime('%Y-%m-%dT%H:%M:%fZ', ?, 'unixepoch')",
                                                  step.context.current_time));
    if (!text) return std::unexpected(LibraryError::Storage);
    return std::move(*text);
}

// The version of a card that the AI is to look at. A change of the card that is still on its way to the server must
// arrive there first, and the payload names it.
Result<std::optional<std::int64_t>> bind_card(Step& step, const std::string& card) {
    // The fields stand in the order of the query's columns; change both together.
    struct Saved {
        std::optional<std::int64_t> version;
        std::optional<std::int64_t> sequence;  // of its newest change, if that is queued
        std::optional<std::string> operation;
        Json receipt;
    };
    // The outer join keeps a card that has nothing queued, with an empty sequence. A queued change
    // counts only if it made the card's present local revision, isn't retired and was saved for
    // this program; of several, the newest is taken.
    TRY_LET(const auto saved,
            step.connection.row<Saved>(
                "SELECT json_extract(c.bundle,'$.contentVersion'),o.sequence,o.operation_id,o.sync_receipt"
                " FROM local_cards c LEFT JOIN local_outbox o ON o.sequence=("
                "SELECT max(sequence) FROM local_outbox WHERE scope=c.scope AND entity_kind='card' AND entity_id=c.id"
                " AND local_revision=c.local_revision AND action IN ('create','update') AND sync_retired=0"
                " AND json_extract(payload,'$.programParticipationId')=?3) WHERE c.scope=?1 AND c.id=?2",
                step.scope, card, step.program));
    // An unknown card isn't an error yet: check_recommendation makes it a conflict, while
    // bind_inputs keeps the value that was sent.
    if (!saved) return std::nullopt;
    const auto& [version, sequence, operation, receipt] = *saved;
    if (!sequence) return version;
    // Nothing to wait for, as the server has the change. Its receipt goes before the saved bundle:
    // with 7 in the receipt and 6 in the bundle, the answer is 7.
    if (receipt["status"].text() == "applied") {
        const auto known = receipt["contentVersion"].integer();
        return known ? known : version;
    }
    // The version answered below is still the bundle's, without the queued change. So the payload
    // names that change by its operation id, and the dependency keeps this action behind it.
    step.after.push_back(*sequence);
    TRY(set(step.payload, {"aiCardWrites", card}, *operation));
    return version;
}

Result<void> check_recommendation(Step& step) {
    const Json& payload = step.change["payload"];
    const Json& study = step.view["study"];
    const Json& item = payload["itemId"];
    // One recommendation at a time for a note, and only in the study that is active now. A note
    // without an entry among the pending ones passes, since only true blocks it.
    if (step.view["pendingRecommendations"][item.text()] == Json(true) || study["id"] != payload["runId"] ||
        study["status"].text() != "active") {
        return conflict;
    }
    // The note must have an AI step for this very card, and the learner must have got to it: it is
    // either the current item or completed earlier. A note further on is refused.
    const bool reached = std::ranges::any_of(ai_steps(study), [&](const AiStep& ai) {
        return (*ai.item)["id"] == item && (*ai.item)["card_id"] == payload["cardId"] &&
               (study["progress_item_id"] == item || (*ai.item)["completed_at"].is_string());
    });
    if (!reached) return conflict;
    TRY_LET(const auto version, bind_card(step, std::string(payload["cardId"].text())));
    // Without a version the server couldn't be told which content to judge, so the action is
    // refused even if bind_card found a queued change.
    if (!version) return conflict;
    step.payload.set("contentVersion", *version);
    return {};
}

Result<void> bind_inputs(Step& step) {
    // A copy, because the loop writes to the same member of step.payload that it would otherwise
    // be walking through.
    const Json inputs = step.payload["aiInputs"];
    if (!inputs.is_object()) return {};
    for (const auto& [card, sent] : *inputs.members()) {
        TRY_LET(const auto version, bind_card(step, card));
        // The version known on this device replaces the one that the interface sent. If the
        // interface says 3 and bind_card answers 4, 4 goes out; with no answer, 3 stays.
        if (version) TRY(set(step.payload, {"aiInputs", card}, *version));
    }
    return {};
}

// The way on that the open transition offers, which the learner takes by resolving it or putting the review off. A
// review that was begun, and then done in the ordinary queue, has kept it.
const Json& next_of(const Step& step) {
    // The result is a reference, so the empty answer has to outlive the call.
    static const Json none;
    if (step.action != "defer_review" && step.action != "resolve_transition") return none;
    const Json& next = step.view["route"]["transition"]["next"];
    return next.is_null() ? step.view["review"]["continuation"] : next;
}

Result<void> check_final_ai(Step& step) {
    const Json& payload = step.change["payload"];
    // A final assessment starts directly, or as the way on from a transition or a deferred review.
    // Then either a prepared final was sent along or the way on leads there; a decision to start
    // the review rules it out.
    const bool starts =
        step.action == "start_final" ||
        (one_of(step.action, {"defer_review", "resolve_transition"}) && payload["decision"].text() != "start_review" &&
         (!payload["preparedFinal"].is_null() || next_of(step)["kind"].text() == "start_final_assessment"));
    const bool with_ai = step.view["route"]["final_assessment"]["ai"]["included"] == Json(true) ||
                         payload["finalAi"]["enabled"] == Json(true);
    // Written for actions of any kind, so the receipt says false as well as true. A retry gets
    // false here, yet its inputs are bound below, because it sends cards to the AI again.
    step.receipt.set("startsFinalAi", starts && with_ai);
    if (step.action == "retry_final_ai" || (starts && with_ai)) return bind_inputs(step);
    return {};
}

Result<void> open_cycle(Step& step) {
    const Json& payload = step.change["payload"];
    const Json& prepared = step.view["preparedCycle"];
    // The action doesn't use a prepared cycle, so there is nothing to open here.
    if (payload["preparedCycleId"].is_null()) return {};
    // The prepared cycle is good only for the cycle it was made to follow: payload's cycleId must
    // be its "previous". If the program has moved on to another cycle since, the ids differ and
    // the action is refused.
    if (!one_of(step.action, {"start_cycle", "repeat_cycle"}) || prepared["version"] != Json(1) ||
        payload["preparedCycleId"] != prepared["route"]["cycle"]["id"] || payload["cycleId"] != prepared["previous"]) {
        return conflict;
    }
    Json route = prepared["route"];
    Json* cycles = member(&route, "cycles");
    if (!cycles || elements(*cycles).empty()) return std::unexpected(LibraryError::Storage);
    TRY_LET(const std::string at, iso_time(step));
    // The cycle stands in the route twice, by itself and at the front of the list. Both get the
    // same time as the payload, so that device and server agree on the start.
    TRY(set(route, {"cycle", "started_at"}, at));
    TRY(set(cycles->items()->front(), {"started_at"}, at));
    step.payload.set("at", at);
    step.receipt.set("openedCycle", std::move(route));
    return {};
}

// A test that came with the program begins now, without asking the server.
Result<void> open_test(Step& step, const Json& asked, const Json& prepared, std::string_view opened_as) {
    // The checksum ties the request to the exact copy held here; the same id with other contents
    // is refused.
    if (prepared["id"] != asked["sessionId"] || prepared["checksum"] != asked["checksum"]) return conflict;
    TRY_LET(const std::string at, iso_time(step));
    Json test = prepared;
    TRY(set(test, {"data", "startedAt"}, at));
    TRY(set(test, {"data", "snapshot", "lastOpenedAt"}, at));
    step.payload.set("at", at);
    // The receipt keeps the whole test under the name the caller gave, openedDiagnostic or
    // openedFinal.
    step.receipt.set(opened_as, std::move(test));
    return {};
}

Result<void> open_diagnostic(Step& step) {
    const Json& payload = step.change["payload"];
    const Json& asked = payload["preparedDiagnostic"];
    if (asked.is_null()) return {};
    const Json* prepared = prepared_test(step.view, payload);
    const Json& primary = step.view["route"]["primary_action"];
    // Two ways lead to a diagnostic: the route's main action asks for it, or the open transition
    // leads to the same module. The is_object test matters for the second, since otherwise a
    // missing way on could match a missing moduleId, null against null.
    const bool due = step.action == "start_diagnostic" && primary["kind"].text() == "start_module_diagnostic" &&
                     primary["target"]["module_id"] == payload["moduleId"];
    const bool next = next_of(step).is_object() && next_of(step)["target"]["module_id"] == payload["moduleId"];
    if (!prepared || !(due || next)) return conflict;
    return open_test(step, asked, *prepared, "openedDiagnostic");
}

Result<void> open_final(Step& step) {
    const Json& asked = step.change["payload"]["preparedFinal"];
    if (asked.is_null()) return {};
    const Json& prepared = step.view["preparedFinal"];
    constexpr std::string_view start = "start_final_assessment";
    // For start_final itself next_of is empty, so only the route's main action can allow it; the
    // other two actions depend on the way on.
    const bool due = step.action == "start_final" && step.view["route"]["primary_action"]["kind"].text() == start;
    if (prepared.is_null() || !(due || next_of(step)["kind"].text() == start)) return conflict;
    return open_test(step, asked, prepared, "openedFinal");
}

Result<void> check_rating(Step& step) {
    const Json& payload = step.change["payload"];
    const Json& item = step.view["review"]["current_item"];
    // The rating must be of the item exactly as it was shown. If the view has state_version 5 and
    // the payload says 4, the answer belongs to an older state and is refused.
    if (step.view["review"]["id"] != payload["checkpointId"] || item["id"] != payload["itemId"] ||
        item["recall_id"] != payload["recallId"] || item["state_version"] != payload["stateVersion"] ||
        item["deck_id"] != payload["deckId"] || item["recall_revision"] != payload["recallRevision"] ||
        step.change["review"]["id"] != payload["checkpointId"]) {
        return conflict;
    }
    const auto& account = step.context.account;
    // A rating needs an account with a lease, and a clock that isn't behind the moment the account
    // was issued.
    if (!account || step.context.current_time < account->issued_at || !account->lease.is_object()) {
        return std::unexpected(LibraryError::Forbidden);
    }
    // The place in the queue that the rating gets: the device vouches for the order of its answers.
    TRY_LET(const auto sequence,
            step.connection.first_integer(
                "SELECT coalesce((SELECT seq FROM sqlite_sequence WHERE name='local_outbox'),0)+1"));
    step.payload.set("deviceId", account->device_id);
    // The sequence is a forecast: after 41 it is 42, and 1 in a queue never used. It holds only if
    // this operation is the next one inserted, so nothing may be queued between this check and
    // queue::add.
    step.payload.set("deviceSequence", sequence);
    step.payload.set("lease", account->lease);
    step.payload.set("actionUtc", step.context.current_time);
    step.payload.set("algorithmVersion", 1);
    step.payload.set("parametersVersion", 1);
    return {};
}

// The checkpoint that a transition offered is begun.
Result<void> check_review(const Step& step) {
    const Json& payload = step.change["payload"];
    const Json& changed = step.change["review"];
    const Json& review = step.view["review"];
    if (changed.is_null()) return {};
    // The changed review must be the same checkpoint with its transition gone, and the view must
    // still hold that transition at the revision the learner saw.
    if (step.action != "resolve_transition" || payload["decision"].text() != "start_review" ||
        review["id"] != payload["checkpointId"] || review["current_item"].is_null() ||
        review["transition"]["id"] != payload["transitionId"] ||
        review["transition"]["revision"] != payload["revision"] || changed["id"] != review["id"] ||
        !changed["transition"].is_null()) {
        return conflict;
    }
    return {};
}

Result<void> check_test(const Step& step) {
    const Json& payload = step.change["payload"];
    const Json& changed = step.change["test"];
    // Only a test action may bring a changed test; with other actions it would slip past the
    // comparisons below.
    if (step.action != "test_action") return changed.is_null() ? Result<void>{} : conflict;
    const Json* test = find(step.view["tests"], "id", payload["sessionId"]);
    if (!test || (*test)["data"]["snapshot"].is_null() || (*test)["revision"] != payload["testRevision"] ||
        changed["id"] != payload["sessionId"]) {
        return conflict;
    }
    return {};
}

Result<void> check_notes(const Step& step) {
    const Json& payload = step.change["payload"];
    const Json& changed = step.change["notesStudy"];
    if (step.action != "notes_study") return changed.is_null() ? Result<void>{} : conflict;
    const Json& notes = step.view["notesStudy"];
    const Json& state = notes["state"]["id"];
    const Json& entry = notes["entry"]["id"];
    // The run that exists already: that of the state, else that of the entry, else null. Creating
    // needs null here; other actions must name this run, so a second "create" is a conflict.
    const Json existing = state.is_string() ? state : entry.is_string() ? entry : Json();
    const Json run = changed["id"].is_string() ? changed["id"] : Json();
    const bool fits = payload["studyAction"].text() == "create" ? existing.is_null() : existing == run;
    if (notes.is_null() || notes["routeId"] != payload["routeId"] || notes["deckId"] != payload["deckId"] ||
        changed["route"]["id"] != payload["routeId"] || changed["id"] != payload["runId"] ||
        payload["studyRevision"] != notes["serverRevision"] || !fits) {
        return conflict;
    }
    return {};
}

// The way through the program after the action, as the interface worked it out.
Result<void> check_progress(const Step& step) {
    const Json& payload = step.change["payload"];
    const Json& progress = step.change["projection"];
    if (progress.is_null()) return {};
    if (progress["route"]["cycle"]["id"] != payload["cycleId"] ||
        !one_of(step.action, {"test_action", "start_study", "complete_study", "resolve_transition", "rate_checkpoint",
                              "defer_review", "notes_study", "finish_final", "restore_section"})) {
        return conflict;
    }
    const Json& started = progress["startedStudy"];
    if (started.is_null()) return {};
    // A study can be begun from those prepared in the view only while its module is unchanged: one
    // prepared for version 2 no longer fits once the route has version 3.
    const bool prepared = std::ranges::any_of(elements(step.view["preparedStudies"]), [&](const Json& study) {
        return study["id"] == started["id"] && study["moduleId"] == started["module_id"] &&
               module_version(step.view["route"], study["moduleId"]) == study["moduleVersion"].integer();
    });
    if (!one_of(step.action, {"resolve_transition", "defer_review", "start_study"}) ||
        payload["preparedStudy"]["runId"] != started["id"] || !prepared) {
        return conflict;
    }
    return {};
}

Result<void> check_study(Step& step) {
    const Json& payload = step.change["payload"];
    const Json& changed = step.change["study"];
    const Json& study = step.view["study"];
    if (!one_of(step.action, {"complete_study", "confirm_study"})) return changed.is_null() ? Result<void>{} : conflict;
    if (study["id"] != payload["runId"] || study["progress_item_id"] != payload["itemId"] ||
        changed["id"] != payload["runId"] || changed["module_id"] != payload["moduleId"]) {
        return conflict;
    }
    // Only a completed item from a section of notes or learning counts as a learned card;
    // confirm_study leaves the receipt alone.
    if (step.action == "complete_study" && payload["at"].is_string()) {
        const Json* item = learning_item(study, payload["itemId"]);
        if (item && (*item)["card_id"].is_string()) step.receipt.set("learnedCard", (*item)["card_id"]);
    }
    return {};
}

}  // namespace

// After an error the step may be partly filled, so its payload and receipt mustn't be used.
Result<void> check(Step& step) {
    if (step.action == "recommendation") TRY(check_recommendation(step));
    TRY(check_final_ai(step));
    TRY(open_cycle(step));
    TRY(open_diagnostic(step));
    TRY(open_final(step));
    // A rating brings a changed review too, which check_review would refuse, as it accepts one
    // only from resolve_transition.
    if (step.action == "rate_checkpoint") {
        TRY(check_rating(step));
    } else {
        TRY(check_review(step));
    }
    TRY(check_test(step));
    TRY(check_notes(step));
    TRY(check_progress(step));
    return check_study(step);
}

}  // namespace library::program
