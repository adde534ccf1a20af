#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/decode.h"
#include "session/error.h"

// What the interface asks of the server's AI. The answers are the interface's matter.
namespace session::ai {

struct AiRequest {
    std::string method;
    std::string path;  // from "/ai/" on, without a query
    std::optional<Json> params;
    std::optional<Json> body;

    static decode::Result<AiRequest> decode(const Json& value);
    // With the query. Refused unless the method and path are known to be the AI's.
    [[nodiscard]] Result<std::string> address() const;
};

struct AiStatisticsQuery {
    std::string from;
    std::string to;
    std::optional<std::string> status;
    std::optional<std::string> type;
    std::uint32_t page = 0;

    static decode::Result<AiStatisticsQuery> decode(const Json& value);
    [[nodiscard]] Result<std::string> address() const;
};

}  // namespace session::ai
