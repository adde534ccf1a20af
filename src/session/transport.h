#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "session/error.h"

namespace files {
class Descriptor;
}

namespace session::transport {

struct Request;
struct Answer;

// The account API server.
struct Server {
    std::string origin;        // https, without a path or a final "/"
    std::string certificates;  // a file of root certificates; empty: the system's
    std::string lease_key{};   // checks what the server signed: 32 bytes in base64
};
// The server this build talks to.
Server server();
// For the tests' own server. Before any request.
void use_server(Server server);

// What every connection of the application has in common, for a CURL handle: TLS, checked against `certificates` or,
// when that is empty, the system's own.
void secure(void* request, const std::string& certificates);

struct Credentials {
    std::string access_token;
    std::string device_key;
};

// Requests to the account API server. Holds no credentials; copies share their connections, and any thread may use
// them.
class Transport {
public:
    // Setting `closing` cuts off the request that is waiting: it ends as Unavailable.
    [[nodiscard]] static Result<Transport> create(Server server = transport::server(),
                                                  const std::atomic_bool* closing = nullptr);

    // Sends to "{origin}/api/v1{scope}{path}" and answers the JSON body, null for an answer without content.
    // Never retries and never follows a redirection: the credentials would travel with it. `patience` shortens the
    // time that the server has.
    [[nodiscard]] Result<Json> send_at(const std::string& method, std::string_view scope, std::string_view path,
                                       const std::optional<Credentials>& credentials, const std::optional<Json>& body,
                                       std::optional<std::chrono::seconds> patience = std::nullopt) const;

    // Writes the deck archive at "{origin}/api/v1/device-sessions{path}" into the file.
    [[nodiscard]] Result<void> download_archive(std::string_view path, const Credentials& credentials,
                                                const files::Descriptor& file) const;

private:
    // Answers the status, and the rest of the answer in `answer`.
    [[nodiscard]] Result<long> exchange(const Request& request, Answer& answer) const;
    struct Connections;  // kept open from request to request
    Transport(Server server, std::shared_ptr<Connections> connections, const std::atomic_bool* closing)
        : server_(std::move(server)), connections_(std::move(connections)), closing_(closing) {}

    Server server_;
    std::shared_ptr<Connections> connections_;
    const std::atomic_bool* closing_;
};

}  // namespace session::transport
