/*
 * Checks a minisign signature in two layers of base64: the outer one yields the lines of the key
 * and signature files, the inner one the binary key and signatures. Sizes, algorithm and key id
 * are compared before any cryptography. Then one key must have signed both the package and the
 * signer's comment, and the comment must name the version. Malformed input ends in false.
 */
#include "update/package_signature.h"

#include <sodium.h>

#include <string>
#include <vector>

#include "base/base64.h"

namespace update {

namespace {

const unsigned char* bytes(std::string_view text) { return reinterpret_cast<const unsigned char*>(text.data()); }

// The views point into `text`, which must outlive them. "a\r\nb\n" gives "a" and "b": a final
// newline adds no empty line.
std::vector<std::string_view> lines(std::string_view text) {
    std::vector<std::string_view> found;
    while (!text.empty()) {
        const std::size_t end = std::min(text.find('\n'), text.size());
        std::string_view line = text.substr(0, end);
        if (line.ends_with('\r')) line.remove_suffix(1);
        found.push_back(line);
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return found;
}

// "0.3.1" is no word of "0.3.10" or "1.0.3.1".
bool names_version(std::string_view comment, std::string_view version) {
    const auto part_of_version = [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '.' || c == '-' ||
               c == '+';
    };
    // A hit inside a longer version doesn't end the search: in "0.3.10 0.3.1" the second word
    // still counts for "0.3.1".
    for (std::size_t at = comment.find(version); at != comment.npos; at = comment.find(version, at + 1)) {
        const std::size_t end = at + version.size();
        if ((at == 0 || !part_of_version(comment[at - 1])) && (end == comment.size() || !part_of_version(comment[end])))
            return true;
    }
    return false;
}

}  // namespace

bool package_signed(std::string_view package, std::string_view signature, std::string_view key,
                    std::string_view version) {
    constexpr std::size_t algorithm_size = 2, id_size = 8, head = algorithm_size + id_size;
    constexpr std::string_view comment_start = "trusted comment: ";
    const auto key_file = base64::decode(key), signature_file = base64::decode(signature);
    if (!key_file || !signature_file) return false;
    const auto key_lines = lines(*key_file), signed_lines = lines(*signature_file);
    // The counts are checked before the lines are indexed. The first line of either file is a free
    // comment that nothing here relies on.
    if (key_lines.size() < 2 || signed_lines.size() < 4 || !signed_lines[2].starts_with(comment_start)) return false;
    const std::string_view comment = signed_lines[2].substr(comment_start.size());
    const auto known = base64::decode(key_lines[1]), made = base64::decode(signed_lines[1]),
               whole = base64::decode(signed_lines[3]);
    // The key is 2 bytes of algorithm, 8 of id and 32 of key, 42 together. A signature has 64
    // bytes after the same head, so 74.
    if (!known || known->size() != head + crypto_sign_PUBLICKEYBYTES || !known->starts_with("Ed")) return false;
    if (!made || made->size() != head + crypto_sign_BYTES || !whole || whole->size() != crypto_sign_BYTES) return false;
    if (made->substr(algorithm_size, id_size) != known->substr(algorithm_size, id_size)) return false;

    const unsigned char* public_key = bytes(*known) + head;
    // The second signature covers the raw 64 bytes of the first and then the comment without its
    // prefix. That ties the comment to this very package.
    const std::string own_signature = made->substr(head), covered = own_signature + std::string(comment);
    unsigned char digest[crypto_generichash_BYTES_MAX];
    // "ED" signs the 64-byte BLAKE2b hash of the package, "Ed" the package itself. `digest` is
    // declared outside the branch because `package` points to it afterwards.
    if (made->starts_with("ED")) {
        crypto_generichash(digest, sizeof digest, bytes(package), package.size(), nullptr, 0);
        package = {reinterpret_cast<const char*>(digest), sizeof digest};
    } else if (!made->starts_with("Ed")) {
        return false;
    }
    return crypto_sign_verify_detached(bytes(own_signature), bytes(package), package.size(), public_key) == 0 &&
           crypto_sign_verify_detached(bytes(*whole), bytes(covered), covered.size(), public_key) == 0 &&
           names_version(comment, version);
}

}  // namespace update
