/*
 * Turns the JSON of a request into one of the alternatives of Command, or into a message that says
 * what was wrong with it. read() holds the table of variants and selects by the "type" member;
 * decode() wraps it and rewords a single kind of message.
 */
#include "library/program/command.h"

namespace library::program {

namespace {

// "type" may also be a number, the position in this table: 0 is read, 2 is commit. Inserting or
// reordering entries therefore changes what such numbers mean.
decode::Result<Command> read(const Json& value) {
    using decode::field, decode::record, decode::variant;
    static const std::vector<decode::Variant<Command>> commands = {
        variant<Command>("read", record("struct variant Command::Read", field("id", &Read::id))),
        variant<Command>("review_context",
                         record("struct variant Command::ReviewContext", field("id", &ReviewContext::id))),
        variant<Command>("commit", record("struct variant Command::Commit", field("id", &Commit::id),
                                          field("operation", &Commit::operation), field("change", &Commit::change))),
        variant<Command>("receipt", record("struct variant Command::Receipt", field("id", &Receipt::id),
                                           field("operation", &Receipt::operation))),
        variant<Command>("save_recommendation",
                         record("struct variant Command::SaveRecommendation", field("id", &SaveRecommendation::id),
                                field("recommendation", &SaveRecommendation::recommendation))),
        variant<Command>("save_final_state",
                         record("struct variant Command::SaveFinalState", field("id", &SaveFinalState::id),
                                field("baseline", &SaveFinalState::baseline),
                                field("previous", &SaveFinalState::previous),
                                field("result", &SaveFinalState::result))),
    };
    constexpr decode::Expected expected{"internally tagged enum Command", "variant identifier"};
    if (!value.is_object()) return decode::wrong_type(value, expected.value);
    // With six entries, 5 goes on to the table while 6 is refused here with the permitted range in
    // the message. A type that isn't an unsigned number is left to tagged().
    const auto index = value["type"].unsigned_integer();
    if (index && *index >= commands.size()) {
        return std::unexpected("invalid value: " + decode::found(value["type"]) + ", expected variant index 0 <= i < " +
                               std::to_string(commands.size()));
    }
    return decode::tagged(value, commands, decode::TagIndex::Accepted, expected);
}

}  // namespace

decode::Result<Command> Command::decode(const Json& value) {
    auto command = read(value);
    // This family has its own word for null.
    constexpr std::string_view null = "invalid type: null,";
    // Only the beginning is exchanged: "invalid type: null, expected X" becomes "invalid type:
    // unit value, expected X".
    if (!command && command.error().starts_with(null)) {
        return std::unexpected("invalid type: unit value," + command.error().substr(null.size()));
    }
    return command;
}

}  // namespace library::program
