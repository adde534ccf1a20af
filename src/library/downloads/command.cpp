/*
 * Turns a JSON request into one alternative of the Command variant by looking up its tag in a
 * table. Each entry ties a tag to a request struct and, where that struct has members, ties JSON
 * keys to them through member pointers. Only the shape is settled here, without the database:
 * whether a root exists, a token is still good or a hash matches is left to the functions that
 * carry the request out, such as write_asset and activate.
 */
#include "library/downloads/command.h"

namespace library::downloads {

// The table is static, so it is built on the first call and shared by later ones. A new request
// needs three things: its struct, an alternative in the std::variant of Command, and an entry
// here; without the entry no tag leads to it. The order here is not that of the std::variant:
// counting from zero, "queue" is at 12 here while Queue is alternative 13, because LostImages
// stands before it there and last here. So variant::index() must not be used as a command's place
// in this list.
decode::Result<Command> Command::decode(const Json& value) {
    using decode::field, decode::record, decode::variant;
    // A command may also be named by its place in this list: new ones go to its end.
    static const std::vector<decode::Variant<Command>> commands = {
        variant<Command, List>("list"),
        variant<Command, SyncBoundary>("sync_boundary"),
        variant<Command, KnownLibraryIds>("known_library_ids"),
        variant<Command>("deny_library", record("struct variant Command::DenyLibrary", field("ids", &DenyLibrary::ids),
                                                field("position", &DenyLibrary::position))),
        variant<Command>("replace_library",
                         record("struct variant Command::ReplaceLibrary", field("decks", &ReplaceLibrary::decks),
                                field("downloadable", &ReplaceLibrary::downloadable))),
        variant<Command>("replace_program_library", record("struct variant Command::ReplaceProgramLibrary",
                                                           field("programs", &ReplaceProgramLibrary::programs))),
        variant<Command>("deny_programs",
                         record("struct variant Command::DenyPrograms", field("ids", &DenyPrograms::ids))),
        variant<Command>("program_materials",
                         record("struct variant Command::ProgramMaterials", field("id", &ProgramMaterials::id))),
        variant<Command>("program_card", record("struct variant Command::ProgramCard", field("id", &ProgramCard::id),
                                                field("card", &ProgramCard::card))),
        variant<Command, Programs>("programs"),
        variant<Command>("set_offline", record("struct variant Command::SetOffline", field("id", &SetOffline::id),
                                               field("keep", &SetOffline::keep))),
        variant<Command, RetryDownloads>("retry_downloads"),
        variant<Command>(
            "queue", record("struct variant Command::Queue", field("id", &Queue::id), field("title", &Queue::title))),
        variant<Command>("stage", record("struct variant Command::Stage", field("id", &Stage::id),
                                         field("after", &Stage::after), field("page", &Stage::page))),
        variant<Command>("missing_assets",
                         record("struct variant Command::MissingAssets", field("id", &MissingAssets::id))),
        variant<Command>("complete_cached_thumbnails", record("struct variant Command::CompleteCachedThumbnails",
                                                              field("id", &CompleteCachedThumbnails::id))),
        variant<Command>("write_asset",
                         record("struct variant Command::WriteAsset", field("id", &WriteAsset::id),
                                field("reference", &WriteAsset::reference), field("base64", &WriteAsset::base64))),
        variant<Command>("activate",
                         record("struct variant Command::Activate", field("id", &Activate::id),
                                field("token", &Activate::token), field("checksum", &Activate::checksum),
                                field("cursor", &Activate::cursor), field("general_cursor", &Activate::general_cursor),
                                field("revision", &Activate::revision))),
        variant<Command>(
            "record_verification",
            record("struct variant Command::RecordVerification", field("id", &RecordVerification::id),
                   field("checksum", &RecordVerification::checksum), field("after", &RecordVerification::after),
                   field("cursor", &RecordVerification::cursor), field("revision", &RecordVerification::revision))),
        variant<Command>("transition",
                         record("struct variant Command::Transition", field("id", &Transition::id),
                                field("state", &Transition::state), field("position", &Transition::position))),
        variant<Command>("learning", record("struct variant Command::Learning", field("id", &Learning::id))),
        variant<Command>("default_route",
                         record("struct variant Command::DefaultRoute", field("id", &DefaultRoute::id))),
        variant<Command, LostImages>("lost_images"),
    };
    // Accepting an index beside the name makes the table's order part of the interface. An entry
    // inserted before "queue" would move it from 12 to 13, and a caller that still sends 12 would
    // reach its neighbour. Removing an entry shifts those after it in the same way.
    return decode::tagged(value, commands, decode::TagIndex::Accepted,
                          {"internally tagged enum Command", "variant identifier"});
}

}  // namespace library::downloads
