#pragma once

#include <string>
#include <variant>

#include "base/decode.h"

// What the interface asks of the server about decks as files: archives that the server makes, and its permission to
// make them on this device.
namespace session::archive {

struct ArchiveHttp {
    struct Start {
        std::string deck;
    };
    struct Status {
        std::string export_id;
    };
    struct RefreshPermission {
        std::string deck;
    };
    // Answered without the server.
    struct CheckPermission {
        std::string deck;
    };
    std::variant<Start, Status, RefreshPermission, CheckPermission> request;

    static decode::Result<ArchiveHttp> decode(const Json& value);
};

}  // namespace session::archive
