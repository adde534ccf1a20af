#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/decode.h"
#include "session/error.h"

namespace session {

// A request to the account's server, below the scope that the caller knows.
struct ServerRequest {
    std::string method;
    std::string path;
    std::optional<Json> body;
};

// What the interface may ask of the synchronisation service. It chooses a kind and fills its fields; addresses are
// made here alone, from checked identifiers.
struct SyncHttp {
    struct Bootstrap {
        bool generation_only = false;
        std::optional<std::string> snapshot_token;
        std::optional<std::int64_t> offset;
        std::optional<std::vector<std::string>> projection_scope;
    };
    struct Push {
        std::string envelope;  // a text: the server checks its fingerprint
        std::string fingerprint;
    };
    struct Pull {
        std::string cursor;
    };
    struct Check {
        Json reference;
    };
    struct Upload {
        Json reference;
        std::string base64;
    };
    struct LibraryPage {
        std::optional<std::string> cursor;
        std::uint32_t offset = 0;
    };
    struct LibraryAccess {
        std::vector<std::string> ids;
    };
    struct DownloadList {
        std::optional<std::string> cursor;
    };
    struct DownloadThumbnails {
        std::string id;
        Json targets;
    };
    struct DownloadSnapshot {
        std::string id;
        std::optional<std::string> token;
        std::optional<std::int64_t> offset;
    };
    struct ProgramAi {
        std::string id;
        std::string operation;
    };
    struct ProgramFinalState {
        std::string id;
        std::string cycle;
    };
    struct ProgramLibrary {
        std::optional<std::string> cursor;
        std::uint32_t offset = 0;
    };
    struct ProgramSnapshot {
        std::string id;
        std::optional<std::string> token;
        std::optional<std::int64_t> offset;
    };
    struct ProgramVerify {
        std::string id;
        std::string checksum;
        std::optional<std::string> token;
    };
    struct ProgramThumbnails {
        std::string id;
        std::string deck;
        Json targets;
    };
    struct LearningSnapshot {
        std::string id;  // of the deck
        std::optional<std::string> token;
        std::optional<std::int64_t> offset;
        bool review = false;
        bool review_eligibility = false;
    };
    struct DownloadVerify {
        std::string id;
        std::string checksum;
        std::optional<std::string> token;
        std::optional<std::string> after;
    };
    struct Download {
        std::string id;  // of the image
        std::optional<std::string> deck;
        std::optional<std::string> program;
    };
    struct DownloadBytes {
        std::string id;
        std::uint64_t expires = 0;
        std::string signature;
        std::optional<std::string> deck;
        std::optional<std::string> program;
    };
    std::variant<Bootstrap, Push, Pull, Check, Upload, LibraryPage, LibraryAccess, DownloadList, DownloadThumbnails,
                 DownloadSnapshot, ProgramAi, ProgramFinalState, ProgramLibrary, ProgramSnapshot, ProgramVerify,
                 ProgramThumbnails, LearningSnapshot, DownloadVerify, Download, DownloadBytes>
        request;

    static decode::Result<SyncHttp> decode(const Json& value);

    // Below "/sync". Refused when an identifier isn't one.
    [[nodiscard]] Result<ServerRequest> parts() &&;

    // Whether it only reads an image. Such requests come by the hundred, and may run beside each other and all others.
    bool reads_image() const;

    // The line this request leaves in the diagnostics log, if it is worth one.
    struct Diagnostic {
        std::string_view label;
        Json context;
    };
    std::optional<Diagnostic> diagnostic() const;
};

}  // namespace session
