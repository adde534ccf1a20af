/*
 * Finds the interface's files by key, in the data compiled into the executable or in a folder on
 * disk, and answers a page's request with bytes, a type and, for HTML, a policy. An empty folder
 * path is the one switch between the two sources. A request is decoded, then tried as several keys
 * in turn, and for a page the hashes of the scripts are written into its policy. Nothing is kept
 * between calls: each one decompresses or reads the file again.
 */
#include "config/assets.h"

#include <brotli/decode.h>
#include <sodium.h>

#include <algorithm>
#include <array>
#include <fstream>
#include <iterator>

#include "config/context.h"
#include "config/embedded_files.h"

namespace config {

namespace {

// Compared with the end of the key, case included. No ending here is the tail of another, so their
// order doesn't matter.
constexpr std::array<std::pair<std::string_view, const char*>, 6> content_types{{
    {".html", "text/html"},
    {".js", "text/javascript"},
    {".css", "text/css"},
    {".svg", "image/svg+xml"},
    {".png", "image/png"},
    {".woff2", "font/woff2"},
}};

// A missing path or a folder gives nothing instead of an exception; an empty file gives an empty
// string.
std::optional<std::string> read_file(const std::filesystem::path& path) {
    std::error_code error;
    if (!std::filesystem::is_regular_file(path, error)) return std::nullopt;
    std::ifstream file(path, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
}

// The single quotes belong to the policy's syntax. The digest's 32 bytes become 44 characters of
// base64 with padding, and the length macro counts the closing zero too.
std::string hash_source(std::string_view bytes) {
    unsigned char digest[crypto_hash_sha256_BYTES];
    crypto_hash_sha256(digest, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
    char text[sodium_base64_ENCODED_LEN(sizeof digest, sodium_base64_VARIANT_ORIGINAL)];
    sodium_bin2base64(text, sizeof text, digest, sizeof digest, sodium_base64_VARIANT_ORIGINAL);
    return "'sha256-" + std::string(text) + "'";
}

// Decodes once: "%2520" becomes "%20", not a space. A percent sign without two hex digits after it
// stays as it is.
std::string percent_decoded(std::string_view path) {
    // Setting bit 0x20 turns 'A' into 'a' and leaves digits alone. Callers check for a hex digit
    // first, so the search always finds one: "%2F" gives 2 * 16 + 15 = 47, a slash.
    const auto digit = [](char c) { return std::string_view("0123456789abcdef").find(static_cast<char>(c | 0x20)); };
    std::string out;
    for (std::size_t i = 0; i < path.size(); ++i) {
        if (path[i] == '%' && i + 2 < path.size() && g_ascii_isxdigit(path[i + 1]) && g_ascii_isxdigit(path[i + 2])) {
            out += static_cast<char>(digit(path[i + 1]) * 16 + digit(path[i + 2]));
            i += 2;
        } else {
            out += path[i];
        }
    }
    return out;
}

}  // namespace

const char* content_type(std::string_view key) {
    for (const auto& [extension, type] : content_types)
        if (key.ends_with(extension)) return type;
    return "application/octet-stream";
}

Assets Assets::embedded() { return {}; }

Assets Assets::folder(std::filesystem::path folder) {
    Assets assets;
    assets.folder_ = std::move(folder);
    return assets;
}

std::optional<std::string> Assets::get(std::string_view key) const {
    if (!folder_.empty()) {
        // Two dots are refused anywhere in the key, even inside a file's name.
        if (key.find("..") != std::string_view::npos || !key.starts_with('/')) return std::nullopt;
        // Only one slash comes off: "//etc/x" leaves "/etc/x", which the next check turns away.
        const std::filesystem::path file(key.substr(1));
        if (file.is_absolute()) return std::nullopt;  // joined with the folder it would leave it
        return read_file(folder_ / file);
    }
    // The search needs embedded_files sorted by key. It stops at the first key not less than the
    // one asked for, hence the comparison after it.
    const auto file = std::ranges::lower_bound(embedded_files, key, {}, &EmbeddedFile::key);
    if (file == embedded_files.end() || file->key != key) return std::nullopt;
    std::string bytes(file->size, '\0');
    // Goes in as the room available and comes back as the bytes written; a result of another
    // length counts as damaged.
    std::size_t size = bytes.size();
    const auto result = BrotliDecoderDecompress(file->compressed, sorvela_embedded_data + file->offset, &size,
                                                reinterpret_cast<unsigned char*>(bytes.data()));
    if (result != BROTLI_DECODER_RESULT_SUCCESS || size != bytes.size()) return std::nullopt;
    return bytes;
}

std::vector<std::string> Assets::script_hashes() const {
    if (folder_.empty()) return {embedded_script_hashes.begin(), embedded_script_hashes.end()};
    std::vector<std::string> hashes;
    std::error_code error;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder_, error)) {
        if (!entry.is_regular_file() || entry.path().extension() != ".js") continue;
        // Reads through get with the key a page would use, so the hash covers the bytes that are
        // served.
        hashes.push_back(hash_source(get("/" + entry.path().lexically_relative(folder_).string()).value_or("")));
    }
    // A folder is walked in no fixed order.
    std::ranges::sort(hashes);
    return hashes;
}

std::optional<window_shell::Asset> Assets::serve(std::string_view request_path) const {
    if (request_path.ends_with('/')) request_path.remove_suffix(1);
    std::string path = percent_decoded(request_path);
    if (path.starts_with('/')) path.erase(0, 1);
    if (path.empty()) path = "index.html";

    // "/cards/" tries "/cards", "/cards.html", "/cards/index.html" and then the start page. The
    // type follows the key that was found: a missing script is answered with the start page as
    // text/html.
    for (const std::string& key :
         {"/" + path, "/" + path + ".html", "/" + path + "/index.html", std::string("/index.html")}) {
        auto bytes = get(key);
        if (!bytes) {
            g_debug("no asset %s", key.c_str());
            continue;
        }
        window_shell::Asset asset{std::move(*bytes), content_type(key), ""};
        if (key.ends_with(".html")) {
            asset.content_security_policy = content_security_policy;
            std::string sources;
            for (const auto& hash : script_hashes()) sources += " " + hash;
            // The policy must contain this exact text, for the place of insertion is reckoned from
            // it. The hashes land before the semicolon: "script-src 'self' 'sha256-…'; style-src".
            const std::string_view own = "script-src 'self'";
            asset.content_security_policy.insert(asset.content_security_policy.find(own) + own.size(), sources);
        }
        return asset;
    }
    return std::nullopt;
}

}  // namespace config
