/*
 * Looks for a newer release on the update server and fetches its package. check() reads the feed
 * of a channel, verifies the signed manifest inside it and then holds the feed, the package's
 * address and the running program against that manifest. download() goes through check() again
 * before it fetches the package, and passes it on only if length, hash and signature fit. Both use
 * get(), which limits time and size. The address and keys are in one Server shared by the whole
 * process and read without a lock, so use_server() has to come first.
 */
#include "update/check.h"

#include <curl/curl.h>

#include <algorithm>
#include <ctime>
#include <memory>

#include "base/base64.h"
#include "config/context.h"
#include "session/transport.h"
#include "store/fingerprint.h"
#include "store/migrations.h"
#include "update/package_signature.h"

namespace update {

namespace {

Server& server() {
    static Server server{config::update_origin, config::update_manifest_key, config::update_package_key, {}};
    return server;
}

std::unexpected<std::string> refused() { return std::unexpected<std::string>(untrusted); }

struct Body {
    std::size_t limit;
    std::string bytes;
};

std::size_t take(char* bytes, std::size_t, std::size_t length, void* data) {
    auto& body = *static_cast<Body*>(data);
    // What is held never exceeds the limit, so the subtraction can't wrap. With a limit of 32768
    // and 32000 bytes held, a piece of 768 still fits and one of 769 doesn't.
    if (length > body.limit - body.bytes.size()) return 0;  // ends the transfer
    body.bytes.append(bytes, length);
    return length;
}

struct Answer {
    long status;
    std::string body;
};

// One GET. `unreachable` is told when there is no answer, or one that reports a failure.
Result<Answer> get(const std::string& address, long seconds, std::size_t limit, const char* unreachable) {
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> request(curl_easy_init(), curl_easy_cleanup);
    if (!request) return std::unexpected(unreachable);
    Body body{limit, {}};
    CURL* handle = request.get();
    session::transport::secure(handle, server().certificates);
    curl_easy_setopt(handle, CURLOPT_URL, address.c_str());
    curl_easy_setopt(handle, CURLOPT_TIMEOUT, seconds);
    curl_easy_setopt(handle, CURLOPT_WRITEFUNCTION, take);
    curl_easy_setopt(handle, CURLOPT_WRITEDATA, &body);
    const CURLcode code = curl_easy_perform(handle);
    long status = 0;
    curl_easy_getinfo(handle, CURLINFO_RESPONSE_CODE, &status);
    // The status is judged before curl's own code: an error page that is too long still counts as
    // a server out of reach, not as a refused answer. Status 0 means that no HTTP answer came.
    if (status == 0 || status >= 400) return std::unexpected(unreachable);
    if (code != CURLE_OK) return refused();  // a body that breaks off or is too long
    return Answer{status, std::move(body.bytes)};
}

// The origin with nothing after the host and port, or none.
std::optional<std::string> origin() {
    constexpr std::string_view scheme = "https://";
    std::string text = server().origin;
    if (text.ends_with('/')) text.pop_back();
    // The min() is for a text shorter than the scheme, where substr() would throw.
    const std::string_view host = std::string_view(text).substr(std::min(scheme.size(), text.size()));
    if (!text.starts_with(scheme) || host.empty() || host.find_first_of("/?#@\\") != host.npos) return std::nullopt;
    return text;
}

// On the update server, a plain path to a package, and written in the one way that every reader of URLs understands
// alike.
bool package_address(std::string_view address, const std::string& origin) {
    // The added slash closes the host, so a longer host name that merely begins like ours doesn't
    // pass.
    if (!address.starts_with(origin + "/") || !address.ends_with(".AppImage")) return false;
    const std::string_view path = address.substr(origin.size());
    const bool plain = std::ranges::all_of(
        path, [](char c) { return c > ' ' && c < 127 && !std::string_view("?#\\\"<>`{}|^").contains(c); });
    const auto dots = [](std::string_view part) { return part == "." || part == ".."; };
    // Goes through the parts between slashes: "/a/../b" gives "a", then "..", and is refused.
    // After the last part `end` is the path's size, and `start` moves past it.
    for (std::size_t start = 1; start <= path.size();) {
        const std::size_t end = std::min(path.find('/', start), path.size());
        if (dots(path.substr(start, end - start))) return false;
        start = end + 1;
    }
    // "%2e" is an encoded dot, which some readers of URLs would take for "." in a dot part.
    return plain && !path.contains("%2e") && !path.contains("%2E");
}

// The feed's own description of the release must say the same as the signed manifest.
bool describes(const Json& feed, const Manifest& manifest) {
    // Points to the entry for this platform if the feed has a list of them, with the AppImage's
    // own entry first, and otherwise to the feed itself.
    const Json* release = &feed;
    if (const Json& platforms = feed["platforms"]; !platforms.is_null()) {
        release = platforms.find("linux-x86_64-appimage");
        if (!release) release = platforms.find("linux-x86_64");
        if (!release) return false;
    }
    std::string_view version = feed["version"].text();
    // "v1.2.0" becomes "1.2.0". For an empty text or one of nothing but "v" the search finds
    // nothing, and min() removes the whole text instead of running past its end.
    version.remove_prefix(std::min(version.find_first_not_of('v'), version.size()));
    return version == manifest.version.text() && (*release)["url"].text() == manifest.package_url &&
           (*release)["signature"].text() == manifest.package_signature;
}

}  // namespace

void use_server(Server own) { server() = std::move(own); }

Result<std::optional<Manifest>> check(Channel channel) {
    if (!available()) return std::unexpected("Обновление доступно в установленной выпускной сборке AppImage.");
    const auto key = base64::decode(server().manifest_key);
    const auto from = origin();
    // A key or an origin that can't be used ends the check before anything is sent.
    if (!key || key->empty() || !from) return refused();

    TRY_LET(const Answer answer, get(*from + "/linux/x86_64/" + channel.text() + "/latest.json", 12, 32'768,
                                     "Не удалось проверить обновления. Проверьте подключение и повторите попытку."));
    // 204 is the server's way to say that it has no release to offer. Other answers below 400,
    // redirects among them, are refused.
    if (answer.status == 204) return std::nullopt;
    if (answer.status != 200) return refused();
    const auto feed = Json::parse(answer.body);
    if (!feed) return refused();
    const Json& envelope = (*feed)["sorvela"];
    if (!envelope["manifest"].is_string() || !envelope["signature"].is_string()) return refused();
    TRY_LET(Manifest manifest, Manifest::authenticate(envelope["manifest"].text(), envelope["signature"].text(), *key));
    const auto running = Version::parse(config::version);
    // Runs after the signature was checked, so the feed is measured against the manifest and not
    // the other way round.
    if (!running || !describes(*feed, manifest) || !package_address(manifest.package_url, *from)) return refused();
    TRY(manifest.compatible({*running, store::migrations().size(), channel, std::time(nullptr)}));
    // compatible() has turned away older versions and lets an equal one through, so equality here
    // means that there is nothing to install.
    if (manifest.version == *running) return std::nullopt;
    return manifest;
}

Result<StagedUpdate> download(Channel channel, const std::string& version) {
    TRY_LET(const auto release, check(channel));
    if (!release) return std::unexpected("Обновление больше недоступно.");
    if (release->version.text() != version)
        return std::unexpected("Версия обновления изменилась. Проверьте обновления ещё раз.");
    TRY(can_install(release->package_bytes));
    // The size from the manifest is also the limit of the transfer: a longer body breaks off in
    // get(), a shorter one fails the comparison below.
    TRY_LET(Answer answer,
            get(release->package_url, 240, release->package_bytes, "Не удалось загрузить пакет обновления."));
    const std::string& package = answer.body;
    // `package` refers to the answer's body, which is moved away only after the last test has read
    // it.
    if (answer.status != 200 || package.size() != release->package_bytes ||
        store::fingerprint(package) != release->sha256 ||
        !package_signed(package, release->package_signature, server().package_key, version))
        return refused();
    return StagedUpdate(std::move(answer.body));
}

}  // namespace update
