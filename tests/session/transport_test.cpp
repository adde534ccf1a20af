/*
 * Sends requests through the transport to a test server and checks the headers that arrive, how
 * each kind of answer is reported and which origins are accepted. The server either echoes the
 * request or gives the answer that the request body describes, so one running server covers all
 * the cases. Results are flattened to short strings to be compared in a table.
 */
#include "session/transport.h"

#include <gtest/gtest.h>

#include "support/profile.h"
#include "support/server.h"

namespace {

using session::SessionError;
using session::transport::Transport;
using test::TestServer;

// A server's refusal becomes status, code and request id, with a dash for a missing id. An empty
// code leaves two spaces, as in "404  -".
std::string outcome(const session::Result<Json>& result) {
    if (result) return result->dump();
    const auto& cause = result.error().cause();
    if (const auto* remote = std::get_if<SessionError::Remote>(&cause)) {
        return std::to_string(remote->status) + " " + remote->error.code + " " + remote->error.request_id.value_or("-");
    }
    return std::holds_alternative<SessionError::Network>(cause)       ? "network"
           : std::holds_alternative<SessionError::Unavailable>(cause) ? "unavailable"
                                                                      : "other";
}

TEST(Transport, SendsWhatTheServerExpectsAndReadsItsAnswers) {
    const TestServer test;
    const auto transport = Transport::create(test.server).value();
    const auto send = [&](const Json& body) {
        return transport.send_at("POST", "/device-sessions", "/test", session::transport::Credentials{"token", "key"},
                                 body);
    };
    const Json echoed = send(Json{{"a", "я"}}).value();
    // The extra parentheses keep the macro from splitting its arguments at the comma inside the
    // braces.
    EXPECT_EQ(echoed["body"], (Json{{"a", "я"}}));
    EXPECT_EQ(echoed["headers"]["authorization"], Json("Bearer token"));
    EXPECT_EQ(echoed["headers"]["x-device-key"], Json("key"));
    EXPECT_EQ(echoed["headers"]["accept-language"], Json("ru"));
    // Empty credentials are allowed, and then the header is left out, not sent empty.
    const Json plain = transport.send_at("POST", "/device-sessions", "/test", {}, {}).value();
    EXPECT_FALSE(plain["headers"].contains("authorization"));

    // An id of this form is passed on, even with a 503 whose code is withheld. The one with angle
    // brackets below is discarded.
    const std::string id(32, 'a');
    const struct {
        std::string answer;
        std::string expected;
    } cases[] = {
        {"{'status':204}", "null"},
        {"{'body':'no json'}", "unavailable"},
        {"{'body':'" + std::string(262'143, '1') + "'}", "unavailable"},
        // Followed, it would carry the token to wherever it points.
        {"{'status':302,'headers':{'location':'/api/v1/device-sessions/test'}}", "unavailable"},
        {"{'status':409,'headers':{'x-request-id':'" + id + "'},'body':{'code':'taken'}}", "409 taken " + id},
        {"{'status':404,'headers':{'x-request-id':'<script>'},'body':'gone'}", "404  -"},
        {"{'status':503,'headers':{'x-request-id':'" + id + "'},'body':{'code':'hidden'}}", "503  " + id},
    };
    for (const auto& [answer, expected] : cases) {
        const std::string found = outcome(send(Json{{"answer", test::json(answer)}}));
        EXPECT_EQ(expected == "unavailable" || found.size() < 100 ? found : "a long answer", expected)
            << answer.substr(0, 80);
    }
}

TEST(Transport, TrustsOnlyItsOwnAuthorities) {
    const TestServer test;
    // The origin is that of a running server. Only the list of authorities is empty, and that
    // alone turns the answer into a network failure.
    const auto stranger = Transport::create({test.server.origin, {}}).value();
    EXPECT_EQ(outcome(stranger.send_at("POST", "", "/incident-reports", {}, Json::object())), "network");
    // Refused on creation, before any request: plain http even to the own machine, a missing host,
    // a path, a user name and another scheme.
    for (const char* origin : {"http://127.0.0.1", "https://", "https://a/b", "https://user@host", "file:///etc"}) {
        EXPECT_FALSE(Transport::create({origin, {}})) << origin;
    }
}

}  // namespace
