/*
 * Turns JSON into the typed structs that the learning code works with. Each `decode` ties JSON
 * keys to struct members in a static table, built on the first call and used again for later ones.
 * `Command::decode` first chooses an alternative by its tag, then reads the fields of that
 * alternative. Only the shape of the input is settled at this stage: the commit commands, for
 * example, still carry their change as raw JSON, and its ids and revisions are checked when it is
 * committed.
 */
#include "library/learning.h"

namespace library::learning {

using decode::field, decode::record, decode::variant;

// The strings are the keys in the JSON and the pointers are the members they fill, so a member can
// be renamed freely but a string can't. C++ initialises a local static once, even when several
// threads arrive together.
decode::Result<Page> Page::decode(const Json& value) {
    static const auto reader = record("struct Page", field("version", &Page::version), field("deckId", &Page::deck_id),
                                      field("snapshotToken", &Page::snapshot_token), field("cursor", &Page::cursor),
                                      field("position", &Page::position), field("timezone", &Page::timezone),
                                      field("extendedTestHistory", &Page::extended_test_history),
                                      field("reviewVersions", &Page::review_versions), field("offset", &Page::offset),
                                      field("hasMore", &Page::has_more), field("changes", &Page::changes));
    return reader(value);
}

decode::Result<HistoryAccess> HistoryAccess::decode(const Json& value) {
    static const auto reader = record(
        "struct HistoryAccess", field("extendedHistory", &HistoryAccess::extended_history),
        field("latestId", &HistoryAccess::latest_id), field("latestCompletedAt", &HistoryAccess::latest_completed_at));
    return reader(value);
}

decode::Result<Command> Command::decode(const Json& value) {
    // The three alternatives without fields name their type explicitly, as they have no `record`
    // to take it from. `review` is the one field marked as allowed to be absent, and `Awaited`
    // itself starts it at false.
    static const std::vector<decode::Variant<Command>> commands = {
        variant<Command>("pending_decks",
                         record("struct variant Command::PendingDecks", field("first", &PendingDecks::first))),
        variant<Command>("bootstrap_state",
                         record("struct variant Command::BootstrapState", field("id", &BootstrapState::id))),
        variant<Command>("reset_bootstrap",
                         record("struct variant Command::ResetBootstrap", field("id", &ResetBootstrap::id))),
        variant<Command>("stage", record("struct variant Command::Stage", field("id", &Stage::id),
                                         field("after", &Stage::after), field("page", &Stage::page))),
        variant<Command>("test_state", record("struct variant Command::TestState", field("id", &TestState::id))),
        variant<Command>("test_start", record("struct variant Command::TestStart", field("route", &TestStart::route),
                                              field("kind", &TestStart::kind))),
        variant<Command>("commit_test",
                         record("struct variant Command::CommitTest", field("operation", &CommitTest::operation),
                                field("change", &CommitTest::change))),
        variant<Command>("study_state",
                         record("struct variant Command::StudyState", field("route", &StudyState::route))),
        variant<Command>("study_entry", record("struct variant Command::StudyEntry", field("deck", &StudyEntry::deck))),
        variant<Command, StudyLeave>("study_leave"),
        variant<Command, TestLeave>("test_leave"),
        variant<Command>("commit_study",
                         record("struct variant Command::CommitStudy", field("operation", &CommitStudy::operation),
                                field("change", &CommitStudy::change))),
        variant<Command, Statistics>("statistics"),
        variant<Command>("awaited", record("struct variant Command::Awaited", field("deck", &Awaited::deck),
                                           field("review", &Awaited::review, decode::Absent::AllowedAtEnd))),
    };
    // The list above follows the order of the alternatives in `Command::request`. With
    // `TagIndex::Accepted` a position can stand for a name, so add new commands at the end.
    return decode::tagged(value, commands, decode::TagIndex::Accepted);
}

}  // namespace library::learning
