/*
 * Hashes bytes with libsodium and spells the digest in hexadecimal.
 */
#include "store/fingerprint.h"

#include <sodium.h>

#include <array>

namespace store {

std::string fingerprint(std::string_view bytes) {
    std::array<unsigned char, crypto_hash_sha256_BYTES> hash{};
    crypto_hash_sha256(hash.data(), reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
    // 32 bytes make 64 digits, plus the terminating zero that pop_back removes.
    std::string text(hash.size() * 2 + 1, '\0');
    sodium_bin2hex(text.data(), text.size(), hash.data(), hash.size());
    text.pop_back();
    return text;
}

}  // namespace store
