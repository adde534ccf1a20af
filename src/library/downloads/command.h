#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/decode.h"
#include "base/json.h"

// The requests with which the interface brings decks and programs of the account onto this device: it fetches, and the
// library checks, keeps and shows what was fetched.
namespace library::downloads {

struct List {};
struct SyncBoundary {};
struct KnownLibraryIds {};
struct DenyLibrary {
    std::vector<std::string> ids;
    std::int64_t position = 0;
};
struct ReplaceLibrary {
    std::vector<Json> decks;
    std::vector<std::string> downloadable;
};
struct ReplaceProgramLibrary {
    std::vector<Json> programs;
};
struct DenyPrograms {
    std::vector<std::string> ids;
};
struct ProgramMaterials {
    std::string id;
};
struct ProgramCard {
    std::string id;
    std::string card;
};
struct Programs {};
struct SetOffline {
    std::string id;
    bool keep = false;
};
struct RetryDownloads {};
struct LostImages {};
struct Queue {
    std::string id;
    std::string title;
};
struct Stage {
    std::string id;
    std::int64_t after = 0;  // entries staged so far
    Json page;
};
struct MissingAssets {
    std::string id;
};
struct CompleteCachedThumbnails {
    std::string id;
};
struct WriteAsset {
    std::string id;
    Json reference;
    std::optional<std::string> base64;  // none: the server can't deliver it, and the rest goes on without
};
struct Activate {
    std::string id;
    std::string token;
    std::string checksum;
    std::string cursor;
    std::optional<std::string> general_cursor;  // where synchronisation stood when the interface asked the server
    std::int64_t revision = 0;                  // and the workspace
};
struct RecordVerification {
    std::string id;
    std::string checksum;
    std::optional<std::string> after;
    std::string cursor;
    std::int64_t revision = 0;
};
struct Transition {
    std::string id;
    std::string state;
    std::optional<std::int64_t> position;  // of a refusal, among the server's changes of access
};
struct Learning {
    std::string id;
};
struct DefaultRoute {
    std::string id;
};

struct Command {
    std::variant<List, SyncBoundary, KnownLibraryIds, DenyLibrary, ReplaceLibrary, ReplaceProgramLibrary, DenyPrograms,
                 ProgramMaterials, ProgramCard, Programs, SetOffline, RetryDownloads, LostImages, Queue, Stage,
                 MissingAssets, CompleteCachedThumbnails, WriteAsset, Activate, RecordVerification, Transition,
                 Learning, DefaultRoute>
        request;

    static decode::Result<Command> decode(const Json& value);
};

}  // namespace library::downloads
