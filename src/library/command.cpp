/*
 * Turns the JSON of one interface call into a typed `Command` and answers, before anyone serves
 * it, whether it reads for long, whether the library without an account serves it, and what it
 * leaves in the diagnostics log. `decode` picks the alternative by its tag and fills its fields.
 * The other methods go by which alternative is held, looking into the inner variant where a
 * command wraps another one. The library itself isn't touched here, and the only thing kept
 * between calls is the constant decoding table.
 */
#include "library/command.h"

#include "base/identifier.h"
#include "diagnostics/diagnostics.h"

namespace library {

namespace {

// Decoding checks form and types but not meaning, so an id may still be any text. One that
// `valid_id` refuses is logged as null, which keeps such text out of the log.
Json id_or_null(std::string_view id) { return valid_id(id) ? Json(id) : Json(); }

using Diagnostic = std::optional<Command::Diagnostic>;

// Visited with the inner downloads command. The labels are string literals, so the `string_view`
// in the result stays valid after the command is gone.
struct DownloadDiagnostic {
    Diagnostic operator()(const downloads::ProgramMaterials& request) const {
        return {{"program_materials_read", {{"program_id", id_or_null(request.id)}}}};
    }
    Diagnostic operator()(const downloads::ProgramCard& request) const {
        return {{"program_card_read", {{"program_id", id_or_null(request.id)}, {"card_id", id_or_null(request.card)}}}};
    }
    // `record_success` keeps its default here, so a stage that succeeds leaves no line and one
    // that fails does.
    Diagnostic operator()(const downloads::Stage& request) const {
        return {{"download_stage", {{"material_id", id_or_null(request.id)}, {"offset", request.after}}}};
    }
    // The trailing `true` is `record_success`: unlike the reads and stages above, an activation is
    // recorded when it succeeds too.
    Diagnostic operator()(const downloads::Activate& request) const {
        return {{"download_activate", {{"material_id", id_or_null(request.id)}}, true}};
    }
    Diagnostic operator()(const downloads::RecordVerification& request) const {
        return {{"download_verified", {{"material_id", id_or_null(request.id)}}}};
    }
    Diagnostic operator()(const downloads::Transition& request) const {
        return {{"download_transition",
                 {{"material_id", id_or_null(request.id)}, {"state", diagnostics::code(request.state)}},
                 true}};
    }
    // Takes each request without an overload of its own. A new kind of request therefore compiles
    // without a change here and stays out of the log until an overload is added.
    template <typename Other>
    Diagnostic operator()(const Other&) const {
        return std::nullopt;
    }
};

// Does the same for program commands: a read is recorded when it fails, a commit or a saved
// recommendation in either case.
struct ProgramDiagnostic {
    std::optional<Command::Diagnostic> operator()(const program::Read& request) const {
        return {{"program_read", {{"program_id", id_or_null(request.id)}}}};
    }
    std::optional<Command::Diagnostic> operator()(const program::Commit& request) const {
        // An action need not concern a cycle, a run and an item at once. Those that the payload
        // doesn't name come out as null through `id_or_null`, so one set of keys fits all actions.
        const Json& payload = request.change["payload"];
        return {{"program_commit",
                 {{"program_id", id_or_null(request.id)},
                  {"action", diagnostics::code(request.change["action"].text())},
                  {"outbox_operation_id", canonical_uuid(request.operation)},
                  {"cycle_id", id_or_null(payload["cycleId"].text())},
                  {"run_id", id_or_null(payload["runId"].text())},
                  {"item_id", id_or_null(payload["itemId"].text())}},
                 true}};
    }
    std::optional<Command::Diagnostic> operator()(const program::SaveRecommendation& request) const {
        // The id of the AI operation lies inside the assessment, while the card's id is at the top
        // of the recommendation.
        const Json& operation = request.recommendation["assessment"]["operation_id"];
        return {{"program_ai_save",
                 {{"program_id", id_or_null(request.id)},
                  {"card_id", id_or_null(request.recommendation["cardId"].text())},
                  {"ai_operation_id", id_or_null(operation.text())}},
                 true}};
    }
    template <typename Other>
    std::optional<Command::Diagnostic> operator()(const Other&) const {
        return std::nullopt;
    }
};

}  // namespace

// The tag chooses a row of the table, and that row decodes the fields of its alternative. The
// names in the table are what the interface sends and can differ from the members: "mutate"
// carries its edit under `change`, which lands in `Mutate::edit`.
decode::Result<Command> Command::decode(const Json& value) {
    using decode::field, decode::record, decode::variant;
    // Built on the first call and shared by later ones. A new alternative of `request` needs a row
    // here as well, or no call of the interface can produce it.
    static const std::vector<decode::Variant<Command>> commands = {
        variant<Command>("sync", record("struct variant Command::Sync", field("request", &Sync::request))),
        variant<Command>("downloads",
                         record("struct variant Command::Downloads", field("request", &Downloads::request))),
        variant<Command>("learning", record("struct variant Command::Learning", field("request", &Learning::request))),
        variant<Command>("program", record("struct variant Command::Program", field("request", &Program::request))),
        variant<Command>("review", record("struct variant Command::Review", field("request", &Review::request))),
        variant<Command>("thumbnails",
                         record("struct variant Command::Thumbnails", field("request", &Thumbnails::request))),
        variant<Command, Snapshot>("snapshot"),
        variant<Command, Overview>("overview"),
        variant<Command, Version>("version"),
        variant<Command>("exclude_installer_deck", record("struct variant Command::ExcludeInstallerDeck",
                                                          field("id", &ExcludeInstallerDeck::id))),
        variant<Command>("card", record("struct variant Command::Card", field("id", &Card::id))),
        variant<Command>("merge_card",
                         record("struct variant Command::MergeCard", field("opened", &MergeCard::opened),
                                field("written", &MergeCard::written), field("newer", &MergeCard::newer))),
        variant<Command>("search", record("struct variant Command::Search", field("query", &Search::query),
                                          field("deck", &Search::deck), field("tag", &Search::tag),
                                          field("exclude", &Search::exclude), field("picker", &Search::picker))),
        variant<Command, RebuildSearch>("rebuild_search"),
        variant<Command>("save_draft",
                         record("struct variant Command::SaveDraft", field("id", &SaveDraft::id),
                                field("creating", &SaveDraft::creating), field("document", &SaveDraft::document))),
        variant<Command>("read_draft", record("struct variant Command::ReadDraft", field("id", &ReadDraft::id),
                                              field("creating", &ReadDraft::creating))),
        variant<Command>("discard_draft", record("struct variant Command::DiscardDraft", field("id", &DiscardDraft::id),
                                                 field("creating", &DiscardDraft::creating))),
        variant<Command>("mutate", record("struct variant Command::Mutate", field("operation", &Mutate::operation),
                                          field("change", &Mutate::edit))),
    };
    return decode::tagged(value, commands);
}

// True for the statistics of learning and of review alone. At most one of the two pointers is set,
// since the variant holds one alternative at a time.
bool Command::reads_for_long() const {
    const auto* learning = std::get_if<Learning>(&request);
    const auto* review = std::get_if<Review>(&request);
    return (learning && std::holds_alternative<learning::Statistics>(learning->request.request)) ||
           (review && std::holds_alternative<review::Statistics>(review->request.request));
}

bool Command::allowed_on_installation() const {
    // These three are refused whole, whatever request they carry.
    if (std::holds_alternative<Sync>(request) || std::holds_alternative<Downloads>(request) ||
        std::holds_alternative<Program>(request)) {
        return false;
    }
    if (const auto* learning = std::get_if<Learning>(&request)) {
        // Records of a server that has never heard of this profile.
        return !std::holds_alternative<learning::PendingDecks>(learning->request.request) &&
               !std::holds_alternative<learning::BootstrapState>(learning->request.request) &&
               !std::holds_alternative<learning::ResetBootstrap>(learning->request.request) &&
               !std::holds_alternative<learning::Stage>(learning->request.request);
    }
    // Edits of routes are refused as well; an edit of any other kind passes.
    if (const auto* mutate = std::get_if<Mutate>(&request)) return mutate->edit.kind != "route";
    // The default is to allow. A command added later that needs an account has to be named above,
    // or the installation profile will be served it.
    return true;
}

std::optional<Command::Diagnostic> Command::diagnostic() const {
    if (const auto* downloads = std::get_if<Downloads>(&request)) {
        return std::visit(DownloadDiagnostic{}, downloads->request.request);
    }
    if (const auto* program = std::get_if<Program>(&request)) {
        return std::visit(ProgramDiagnostic{}, program->request.request);
    }
    if (const auto* learning = std::get_if<Learning>(&request)) {
        // Among the learning commands only a stage is worth a line; the others fall through to the
        // empty result at the end.
        if (const auto* stage = std::get_if<learning::Stage>(&learning->request.request)) {
            return {{"learning_snapshot_stage", {{"deck_id", id_or_null(stage->id)}, {"offset", stage->after}}}};
        }
    }
    return std::nullopt;
}

}  // namespace library
