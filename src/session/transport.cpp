/*
 * Carries requests to the account's server over HTTPS with curl and turns the outcome into JSON, a
 * written file or an error. send_at() and download_archive() each prepare a Request and an Answer
 * for exchange(), which sets up a curl handle, borrows a set of connections from the pool and runs
 * the transfer through perform(). Meanwhile curl calls take_header() and take_body(), which fill
 * the Answer, and read_answer() judges status and body afterwards. Calls share the pool, the
 * `closing` flag that ends a transfer early, and curl's global set-up, which create() does before
 * any exchange.
 */
#include "session/transport.h"

#include <curl/curl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "base/identifier.h"
#include "config/context.h"
#include "files/staged_file.h"

namespace session::transport {

struct Request {
    std::string method;
    std::string address;  // below "{origin}/api/v1"
    std::string accept;
    // Borrowed: it must outlive the exchange. Null sends neither the token nor the device key.
    const Credentials* credentials = nullptr;
    std::optional<std::string> body{};
    long seconds = 0;  // 0: as long as something arrives
};

struct Answer {
    // Counts only while `take` is empty. Left at 0 without a `take`, it would end the transfer at
    // the first byte of a body.
    std::size_t limit = 0;
    std::string body{};
    std::optional<std::string> request_id{};
    // Takes the body in place of `body`, if it is what was asked for.
    std::function<bool(CURL* request, std::string_view bytes)> take{};
    // Set by exchange() so that `take` can ask for the status while the body arrives. The handle
    // is gone once exchange() returns.
    CURL* request = nullptr;
};

namespace {

Server& current_server() {
    static Server server{config::api_origin, {}, config::lease_key};
    return server;
}

struct Limits {
    std::size_t body;
    long seconds;
};
// The longest body in bytes and the longest time in seconds. The scope must match exactly, and the
// second case also needs a path below "/ai/"; whatever is left gets the smallest allowance.
Limits limits(std::string_view scope, std::string_view path) {
    if (scope == "/sync") return {33'554'432, 120};
    if (scope == "/device-sessions" && path.starts_with("/ai/")) return {8'388'608, 120};
    return {262'144, 30};
}

// Returning anything but `length` makes curl stop with CURLE_WRITE_ERROR, which exchange() reports
// as Unavailable. A body may fill the limit exactly: with 262'000 of 262'144 bytes held, 144 more
// are kept and 145 end the transfer.
std::size_t take_body(char* bytes, std::size_t, std::size_t length, void* data) {
    auto& answer = *static_cast<Answer*>(data);
    if (answer.take) return answer.take(answer.request, {bytes, length}) ? length : 0;
    if (answer.body.size() + length > answer.limit) return 0;  // ends the transfer
    answer.body.append(bytes, length);
    return length;
}

// The body goes out through a callback because curl can't start that anew: on a connection that breaks, it would else
// send the request a second time by itself.
std::size_t give_body(char* buffer, std::size_t, std::size_t room, void* data) {
    // The view belongs to exchange() and shrinks with each call: 100'000 bytes with room for
    // 65'536 go out as 65'536 and then 34'464. Once it is empty the answer is 0, which curl takes
    // as the end.
    auto& left = *static_cast<std::string_view*>(data);
    const std::size_t length = left.copy(buffer, room);
    left.remove_prefix(length);
    return length;
}

// Shown to the learner and written into reports, so nothing but an identifier passes.
bool valid_request_id(std::string_view id) {
    // Either 24 or 32 hexadecimal digits, or 36 characters in the form of an operation id. Any
    // other length is dropped.
    const bool plain = (id.size() == 24 || id.size() == 32) &&
                       std::ranges::all_of(id, [](unsigned char c) { return std::isxdigit(c) != 0; });
    return plain || (id.size() == 36 && library::valid_operation_id(id));
}

// Called for each header line. It answers `length` even for an unusable id, since a bad id is no
// reason to lose the answer. `name` has to stay in lower case, because only the received side is
// folded.
std::size_t take_header(char* bytes, std::size_t, std::size_t length, void* data) {
    constexpr std::string_view name = "x-request-id:";
    std::string_view line(bytes, length);
    const bool matches =
        line.size() > name.size() && std::ranges::equal(line.substr(0, name.size()), name,
                                                        [](unsigned char a, char b) { return std::tolower(a) == b; });
    if (matches) {
        line.remove_prefix(name.size());
        // The line still has its line end. If nothing else follows the name, `last` is npos and
        // the piece cut out is empty or the line end itself; valid_request_id() turns down both.
        const auto first = line.find_first_not_of(" \t");
        const auto last = line.find_last_not_of(" \t\r\n");
        if (first != line.npos && valid_request_id(line.substr(first, last - first + 1))) {
            static_cast<Answer*>(data)->request_id = line.substr(first, last - first + 1);
        }
    }
    return length;
}

// A 204 gives null without a look at the body, while any other success must hold JSON. Redirects
// aren't followed, so a status from 300 to 399 ends as Unavailable.
Result<Json> read_answer(long status, Answer answer) {
    if (status == 204) return Json();
    if (status >= 200 && status < 300) {
        auto value = Json::parse(answer.body);
        if (!value) return std::unexpected(SessionError::Unavailable{});
        return std::move(*value);
    }
    if (status < 400) return std::unexpected(SessionError::Unavailable{});
    RemoteError error;
    // Only a 4xx body is read for details. If it isn't JSON or doesn't decode, the error keeps its
    // defaults and the status still reaches the caller.
    if (status < 500) {
        if (const auto value = Json::parse(answer.body)) {
            if (auto read = RemoteError::decode(*value)) error = std::move(*read);
        }
    }
    // After the decoding, which replaces the whole error and would wipe out an id set earlier.
    error.request_id = std::move(answer.request_id);
    return std::unexpected(SessionError::Remote{static_cast<std::uint16_t>(status), std::move(error)});
}

long status_of(CURL* request) {
    long status = 0;
    curl_easy_getinfo(request, CURLINFO_RESPONSE_CODE, &status);
    return status;
}

// Answers how the transfer ended. The library's own waiting would notice `closing` too late.
CURLcode perform(CURLM* connections, CURL* request, const std::atomic_bool* closing) {
    curl_multi_add_handle(connections, request);
    // Stands if the loop breaks off because curl's own calls fail; exchange() then reports a
    // Network error.
    CURLcode ended = CURLE_FAILED_INIT;
    for (int running = 1; running > 0;) {
        // Looked at before each round, and a round waits at most 100 ms below, so closing is
        // noticed soon even when the server is silent. A null flag means that nothing can
        // interrupt.
        if (closing && *closing) {
            ended = CURLE_ABORTED_BY_CALLBACK;
            break;
        }
        if (curl_multi_perform(connections, &running) != CURLM_OK) break;
        if (running > 0 && curl_multi_poll(connections, nullptr, 0, 100, nullptr) != CURLM_OK) break;
    }
    int left = 0;
    // Read before the handle is removed, because curl doesn't keep a message valid beyond that.
    while (const CURLMsg* message = curl_multi_info_read(connections, &left)) {
        if (message->msg == CURLMSG_DONE && message->easy_handle == request) ended = message->data.result;
    }
    // Needed after a break too: the set goes back to the pool and must not refer to a handle that
    // exchange() is about to destroy.
    curl_multi_remove_handle(connections, request);
    return ended;
}

}  // namespace

struct Transport::Connections {
    using Line = std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)>;

    // Each set keeps its connections open for later requests and serves one request at a time, as
    // curl doesn't let threads share one. The set returned last is taken first. The lock covers
    // the list alone, so transfers run side by side. The result is null if curl can't make a set.
    Line take() {
        const std::lock_guard lock(mutex);
        if (idle.empty()) return {curl_multi_init(), curl_multi_cleanup};
        Line line = std::move(idle.back());
        idle.pop_back();
        return line;
    }
    void give_back(Line line) {
        const std::lock_guard lock(mutex);
        idle.push_back(std::move(line));
    }

    std::mutex mutex;
    std::vector<Line> idle;  // as many as requests were ever under way at once
};

Server server() { return current_server(); }
void use_server(Server server) { current_server() = std::move(server); }

void secure(void* request, const std::string& certificates) {
    // Each family of distributions keeps them elsewhere, and the library knows only the place of the one it was built
    // on.
    static const std::string system = [] {
        // The first readable file wins, and the search runs once per process. If none is found the
        // option stays unset and curl uses its built-in place.
        for (const char* place :
             {"/etc/ssl/certs/ca-certificates.crt", "/etc/pki/ca-trust/extracted/pem/tls-ca-bundle.pem",
              "/etc/pki/tls/certs/ca-bundle.crt", "/etc/ssl/ca-bundle.pem", "/etc/ssl/cert.pem"})
            if (access(place, R_OK) == 0) return place;
        return "";
    }();
    const std::string& file = certificates.empty() ? system : certificates;
    if (!file.empty()) curl_easy_setopt(request, CURLOPT_CAINFO, file.c_str());
    curl_easy_setopt(request, CURLOPT_PROTOCOLS_STR, "https");
    // A redirect comes back as an ordinary answer, so the credentials in the headers aren't
    // carried to another address.
    curl_easy_setopt(request, CURLOPT_FOLLOWLOCATION, 0L);
    // Keeps curl from using signals for its timeouts, which doesn't go together with several
    // threads.
    curl_easy_setopt(request, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(request, CURLOPT_CONNECTTIMEOUT, 10L);
}

Result<Transport> Transport::create(Server server, const std::atomic_bool* closing) {
    static std::once_flag prepared;
    std::call_once(prepared, [] { curl_global_init(CURL_GLOBAL_DEFAULT); });
    constexpr std::string_view scheme = "https://";
    // The min keeps substr() from throwing on an origin shorter than the scheme. The rest may be a
    // host with a port but no path, query or user name, because exchange() appends "/api/v1"
    // directly; even a closing slash is refused.
    const std::string_view host = std::string_view(server.origin).substr(std::min(scheme.size(), server.origin.size()));
    if (!server.origin.starts_with(scheme) || host.empty() || host.find_first_of("/?#@") != host.npos) {
        return std::unexpected(SessionError::Unavailable{});
    }
    return Transport(std::move(server), std::make_shared<Connections>(), closing);
}

// Succeeds with any HTTP status, errors included, and leaves its meaning to the caller. The header
// list, the view of the body and `answer` are only lent to curl, so they have to live until
// perform() returns.
Result<long> Transport::exchange(const Request& request, Answer& answer) const {
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> owner(curl_easy_init(), curl_easy_cleanup);
    CURL* handle = owner.get();
    if (!handle) return std::unexpected(SessionError::Unavailable{});

    curl_slist* list = nullptr;
    const auto add = [&](const std::string& header) { list = curl_slist_append(list, header.c_str()); };
    add("accept: " + request.accept);
    add("accept-language: ru");
    if (request.body) add("content-type: application/json");
    add("expect:");  // no asking before a long body
    if (request.credentials) {
        add("authorization: Bearer " + request.credentials->access_token);
        add("x-device-key: " + request.credentials->device_key);
    }
    const std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers(list, curl_slist_free_all);

    const std::string address = server_.origin + "/api/v1" + request.address;
    std::string_view left = request.body ? std::string_view(*request.body) : "";
    answer.request = handle;
    curl_easy_setopt(handle, CURLOPT_URL, address.c_str());
    secure(handle, server_.certificates);
    curl_easy_setopt(handle, CURLOPT_CUSTOMREQUEST, request.method.c_str());
    curl_easy_setopt(handle, CURLOPT_HTTPHEADER, headers.get());
    if (request.body) {
        // Makes curl read a body; the method's name still comes from CURLOPT_CUSTOMREQUEST. The
        // size is taken before give_body() starts to shorten `left`.
        curl_easy_setopt(handle, CURLOPT_POST, 1L);
        curl_easy_setopt(handle, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(left.size()));
        curl_easy_setopt(handle, CURLOPT_READFUNCTION, give_body);
        curl_easy_setopt(handle, CURLOPT_READDATA, &left);
    }
    if (request.seconds > 0) {
        curl_easy_setopt(handle, CURLOPT_TIMEOUT, request.seconds);
    } else {
        // Without a deadline, a transfer fails only after 30 seconds below one byte per second, so
        // a long download may go on. Both rules end in CURLE_OPERATION_TIMEDOUT.
        curl_easy_setopt(handle, CURLOPT_LOW_SPEED_LIMIT, 1L);
        curl_easy_setopt(handle, CURLOPT_LOW_SPEED_TIME, 30L);
    }
    curl_easy_setopt(handle, CURLOPT_WRITEFUNCTION, take_body);
    curl_easy_setopt(handle, CURLOPT_WRITEDATA, &answer);
    curl_easy_setopt(handle, CURLOPT_HEADERFUNCTION, take_header);
    curl_easy_setopt(handle, CURLOPT_HEADERDATA, &answer);

    auto line = connections_->take();
    if (!line) return std::unexpected(SessionError::Unavailable{});
    const CURLcode ended = perform(line.get(), handle, closing_);
    // Given back before the outcome is judged, so a failed request returns its set as well.
    connections_->give_back(std::move(line));
    switch (ended) {
    case CURLE_OK: break;
    case CURLE_OPERATION_TIMEDOUT: return std::unexpected(SessionError::Timeout{});
    case CURLE_ABORTED_BY_CALLBACK: return std::unexpected(SessionError::Unavailable{});
    case CURLE_WRITE_ERROR: return std::unexpected(SessionError::Unavailable{});  // longer than any proper answer
    default: return std::unexpected(SessionError::Network{});
    }
    return status_of(handle);
}

Result<Json> Transport::send_at(const std::string& method, std::string_view scope, std::string_view path,
                                const std::optional<Credentials>& credentials, const std::optional<Json>& body,
                                std::optional<std::chrono::seconds> patience) const {
    const Limits limit = limits(scope, path);
    Request request{method, std::string(scope).append(path), "application/json", credentials ? &*credentials : nullptr};
    if (body) request.body = body->dump();
    // The caller's patience replaces the time limit but not the size limit. A patience of 0
    // selects the rule for stalled transfers in place of a deadline.
    request.seconds = patience ? static_cast<long>(patience->count()) : limit.seconds;
    Answer answer{limit.body};
    TRY_LET(const long status, exchange(request, answer));
    return read_answer(status, std::move(answer));
}

// Writes the archive as it arrives instead of holding it in memory. After a failure the file may
// already contain a part of it.
Result<void> Transport::download_archive(std::string_view path, const Credentials& credentials,
                                         const files::Descriptor& file) const {
    constexpr std::string_view type = "application/vnd.sorvela.deck+zip";
    constexpr std::string_view signature = "PK\x03\x04";
    constexpr std::size_t longest = 104'857'600;
    constexpr std::size_t longest_error = 65'536;

    std::string start;
    std::size_t length = 0;
    std::optional<library::LibraryError> failure;
    Answer answer;
    answer.take = [&](CURL* request, std::string_view bytes) {
        if (status_of(request) >= 400) {
            // Keeps the beginning of an error's body for read_answer() and drops the rest, yet
            // lets the transfer finish so that the status gets through.
            answer.body.append(bytes.substr(0, longest_error - answer.body.size()));
            return true;
        }
        const char* found = nullptr;
        curl_easy_getinfo(request, CURLINFO_CONTENT_TYPE, &found);
        if (status_of(request) != 200 || !found || found != type) return false;
        // Gathers the first four bytes even if they come in pieces: after "PK" alone the prefix
        // test below still holds, and the next piece completes it. It comes before the write, so a
        // body that starts differently leaves nothing in the file.
        start += bytes.substr(0, signature.size() - start.size());
        length += bytes.size();
        if (!signature.starts_with(start) || length > longest) return false;
        if (!file.write_all(bytes)) failure = library::LibraryError::file(errno);
        return !failure;
    };
    const Request request{"GET", std::string("/device-sessions").append(path), std::string(type) + ", application/json",
                          &credentials};
    const auto status = exchange(request, answer);
    // Looked at first, because a failed write also ends the transfer and exchange() would report
    // it as Unavailable.
    if (failure) return std::unexpected(*failure);
    if (!status) return std::unexpected(status.error());
    if (*status >= 400) {
        // read_answer() gives an error for every status from 400 up, so TRY returns here.
        TRY(read_answer(*status, std::move(answer)));
    }
    // `take` isn't called for an empty body, so the status and the signature's length are checked
    // once more.
    if (*status != 200) return std::unexpected(SessionError::Unavailable{});
    if (start.size() < signature.size()) return std::unexpected(SessionError::Network{});
    return {};
}

}  // namespace session::transport
