/*
 * Turns the JSON form of a synchronisation command into its typed form. `Command::decode` hands
 * the value to `decode::tagged` together with a table that pairs each command name with the reader
 * of its fields. `Prepare` can also be decoded by itself, through the same reader that the table
 * uses, so the two ways in can't drift apart. Nothing is carried out here.
 */
#include "library/sync/command.h"

namespace library::sync {

namespace {

// Builds the reader anew at each call; the table in `Command::decode` keeps one of its own.
decode::RecordReader<Prepare> prepare() {
    using decode::Absent, decode::field, decode::record;
    // Each field pairs a JSON name with the member it fills. `generation` and `skipped` aren't
    // marked as ones that may be absent, the other four are: a value with just these two is enough
    // for those four to be left out.
    return record("struct variant Command::Prepare", field("generation", &Prepare::generation),
                  field("skipped", &Prepare::skipped), field("study_import", &Prepare::study_import, Absent::Allowed),
                  field("test_import", &Prepare::test_import, Absent::Allowed),
                  field("workspace_card_links", &Prepare::workspace_card_links, Absent::Allowed),
                  field("changes_read", &Prepare::changes_read, Absent::Allowed));
}

}  // namespace

// For a value that holds the fields alone, without the name of a command around them.
decode::Result<Prepare> Prepare::decode(const Json& value) { return prepare()(value); }

decode::Result<Command> Command::decode(const Json& value) {
    using decode::Absent, decode::field, decode::record, decode::variant;
    // Built at the first call and then shared by all later ones, which only read it. The names are
    // what senders write: changing "ack" or its field "receipt" here changes the accepted input,
    // even if the C++ members keep their names. A new command needs an entry here to be decoded;
    // those given without a record, such as "state", list no fields.
    static const std::vector<decode::Variant<Command>> commands = {
        variant<Command, State>("state"),
        variant<Command, SnapshotState>("snapshot_state"),
        variant<Command, ResetSnapshot>("reset_snapshot"),
        variant<Command, RequireSnapshot>("require_snapshot"),
        variant<Command>("stage_snapshot",
                         record("struct variant Command::StageSnapshot", field("token", &StageSnapshot::token),
                                field("cursor", &StageSnapshot::cursor), field("offset", &StageSnapshot::offset),
                                field("after", &StageSnapshot::after), field("more", &StageSnapshot::more),
                                field("changes", &StageSnapshot::changes), field("versions", &StageSnapshot::versions),
                                field("scoped", &StageSnapshot::scoped))),
        variant<Command, Conflicts>("conflicts"),
        variant<Command, CardConflicts>("card_conflicts"),
        variant<Command, SyncDetails>("sync_details"),
        variant<Command>("card_conflict",
                         record("struct variant Command::CardConflict", field("card", &CardConflict::card))),
        variant<Command>("resolve", record("struct variant Command::Resolve", field("operation", &Resolve::operation),
                                           field("choice", &Resolve::choice), field("copy_id", &Resolve::copy_id),
                                           field("expected_revision", &Resolve::expected_revision),
                                           field("expected_local_sequence", &Resolve::expected_local_sequence))),
        variant<Command>("prepare", prepare()),
        variant<Command>(
            "ack", record("struct variant Command::Ack", field("receipt", &Ack::receipt), field("next", &Ack::next))),
        variant<Command>("apply", record("struct variant Command::Apply", field("cursor", &Apply::cursor),
                                         field("changes", &Apply::changes),
                                         field("learning_position", &Apply::learning_position),
                                         field("review_position", &Apply::review_position),
                                         field("review_versions", &Apply::review_versions),
                                         field("learning_history_access", &Apply::learning_history_access))),
        variant<Command>("read_asset",
                         record("struct variant Command::ReadAsset", field("reference", &ReadAsset::reference))),
        variant<Command, PendingAssets>("pending_assets"),
        variant<Command>("pending_card_assets",
                         record("struct variant Command::PendingCardAssets", field("id", &PendingCardAssets::id))),
        variant<Command, SentAssets>("sent_assets"),
        variant<Command>("write_asset",
                         record("struct variant Command::WriteAsset", field("reference", &WriteAsset::reference),
                                field("base64", &WriteAsset::base64))),
        variant<Command>("record_run",
                         record("struct variant Command::RecordRun", field("succeeded", &RecordRun::succeeded),
                                field("retry_at", &RecordRun::retry_at))),
    };
    // The table is searched by the command's name, and a failure to decode is returned as the
    // result.
    return decode::tagged(value, commands);
}

}  // namespace library::sync
