#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "session/error.h"

namespace session::transport {

// The account API server.
struct Server {
    std::string origin;        // https, without a path or a final "/"
    std::string certificates;  // a file of root certificates; empty: the system's
};
// The server this build talks to.
Server server();
// For the tests' own server. Before any request.
void use_server(Server server);

struct Credentials {
    std::string access_token;
    std::string device_key;
};

// Requests to the account API server. Holds no credentials; any thread may own one.
class Transport {
public:
    [[nodiscard]] static Result<Transport> create(Server server = transport::server());

    // Sends to "{origin}/api/v1{scope}{path}" and answers the JSON body, null for an answer without content.
    // Never retries and never follows a redirection: the credentials would travel with it.
    [[nodiscard]] Result<Json> send_at(const std::string& method, std::string_view scope, std::string_view path,
                                       const std::optional<Credentials>& credentials,
                                       const std::optional<Json>& body) const;

private:
    explicit Transport(Server server) : server_(std::move(server)) {}
    Server server_;
};

}  // namespace session::transport
