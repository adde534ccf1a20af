/*
 * Turns a JSON value into one of the four thumbnail requests, chosen by its tag. The result holds
 * a single alternative of the variant, which `run` later picks out by type. Target and image of a
 * save stay raw JSON here, and their contents are checked only when the save is carried out.
 */
#include "library/thumbnails.h"

namespace library::thumbnails {

decode::Result<Command> Command::decode(const Json& value) {
    using decode::field;
    // Built at the first call and reused by later ones. Only `skip` and `first` are marked as
    // allowed to be absent.
    static const std::vector<decode::Variant<Command>> variants = {
        decode::variant<Command>("read_batch",
                                 decode::record("struct variant Command::ReadBatch", field("kind", &ReadBatch::kind),
                                                field("ids", &ReadBatch::ids), field("program", &ReadBatch::program))),
        decode::variant<Command>("pending",
                                 decode::record("struct variant Command::Pending", field("root", &Pending::root),
                                                field("skip", &Pending::skip, decode::Absent::Allowed),
                                                field("first", &Pending::first, decode::Absent::Allowed))),
        decode::variant<Command>("source", decode::record("struct variant Command::Source",
                                                          field("root", &Source::root), field("card", &Source::card))),
        decode::variant<Command>("save", decode::record("struct variant Command::Save", field("root", &Save::root),
                                                        field("target", &Save::target), field("image", &Save::image))),
    };
    return decode::tagged(value, variants);
}

}  // namespace library::thumbnails
