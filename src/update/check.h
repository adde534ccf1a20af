#pragma once

#include <optional>
#include <string>

#include "update/installed.h"
#include "update/manifest.h"

// Asks the update server for a newer release and fetches it. Nothing is kept between calls, and nothing that the server
// says counts before its signature was checked.
namespace update {

struct Server {
    std::string origin;        // https, without a path
    std::string manifest_key;  // base64 of an Ed25519 key
    std::string package_key;   // base64 of minisign's file
    std::string certificates;  // a file of root certificates; empty: the system's
};
// For the tests' own server. Before any check.
void use_server(Server server);

// The newer release; none: this is the newest.
Result<std::optional<Manifest>> check(Channel channel);
// The package of the release, if it is still the one with this version.
Result<StagedUpdate> download(Channel channel, const std::string& version);

}  // namespace update
