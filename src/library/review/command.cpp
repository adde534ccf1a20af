/*
 * Turns JSON values into queries, version records and commands. Each decoder builds its table of
 * fields on the first call, keeps it in a function-local static and applies it to the value it is
 * given, so later calls pay for the reading alone. For a command the tag picks the entry of the
 * table, and that entry's record then reads the contents.
 */
#include "library/review.h"

namespace library::review {

decode::Result<Query> Query::decode(const Json& value) {
    // A field marked AllowedAtEnd stands last in its record, here and in the tables below, so a
    // new required field has to go before it.
    static const auto reader =
        decode::record("struct Query", decode::field("programParticipationId", &Query::program_participation_id),
                       decode::field("deckId", &Query::deck_id), decode::field("routeId", &Query::route_id),
                       decode::field("cardId", &Query::card_id),
                       decode::field("includeAll", &Query::include_all, decode::Absent::AllowedAtEnd));
    return reader(value);
}

decode::Result<Versions> Versions::decode(const Json& value) {
    static const auto reader =
        decode::record("struct Versions", decode::field("algorithm", &Versions::algorithm),
                       decode::field("parameters", &Versions::parameters),
                       decode::field("eligibility", &Versions::eligibility, decode::Absent::AllowedAtEnd));
    return reader(value);
}

decode::Result<Command> Command::decode(const Json& value) {
    using decode::field, decode::record, decode::variant;
    // One entry for each command: its tag, then how its contents are read. `statistics` carries
    // nothing and has no record, so its type must be named outright; the other entries give theirs
    // through the member pointers.
    static const std::vector<decode::Variant<Command>> commands = {
        variant<Command>("queue", record("struct variant Command::Queue", field("query", &Queue::query),
                                         field("remember", &Queue::remember, decode::Absent::AllowedAtEnd))),
        variant<Command, Statistics>("statistics"),
        variant<Command>("answer_basis",
                         record("struct variant Command::AnswerBasis", field("query", &AnswerBasis::query),
                                field("id", &AnswerBasis::id), field("operation", &AnswerBasis::operation))),
        variant<Command>("commit", record("struct variant Command::Commit", field("query", &Commit::query),
                                          field("id", &Commit::id), field("operation", &Commit::operation),
                                          field("session", &Commit::session), field("rating", &Commit::rating),
                                          field("basis", &Commit::basis), field("result", &Commit::result))),
        variant<Command>("finish", record("struct variant Command::Finish", field("query", &Finish::query),
                                          field("session", &Finish::session))),
    };
    return decode::tagged(value, commands, decode::TagIndex::Accepted);
}

}  // namespace library::review
