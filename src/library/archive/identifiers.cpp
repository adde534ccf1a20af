/*
 * Makes the 26-character ULID texts used as identifiers, from 16 bytes each. One way puts the time
 * in front of random bytes, so later ids sort after earlier ones; the other hashes a name, so the
 * same kind and key give the same id everywhere.
 */
#include <sodium.h>

#include <algorithm>
#include <array>

#include "library/archive.h"

namespace library::archive {

namespace {

using Value = std::array<unsigned char, 16>;

// 26 characters of 5 bits, the highest first; the first one carries the top 3 bits only.
std::string encode_ulid(const Value& value) {
    std::string text(26, '0');
    for (int position = 0; position < 26; ++position) {
        const int shift = 5 * (25 - position);
        unsigned bits = 0;
        for (int bit = 4; bit >= 0; --bit) {
            const int index = shift + bit;
            // Byte 0 is the highest. The first character asks for bits 125 to 129; the last two
            // don't exist and count as 0, so it never exceeds 7.
            const unsigned set = index < 128 ? value[15 - index / 8] >> index % 8 & 1 : 0;
            bits = bits << 1 | set;
        }
        text[position] = "0123456789ABCDEFGHJKMNPQRSTVWXYZ"[bits];
    }
    return text;
}

}  // namespace

std::string id_at(std::int64_t now) {
    Value value;
    randombytes_buf(value.data(), value.size());
    // Seconds become milliseconds, stored below with the highest byte first.
    const std::uint64_t milliseconds = static_cast<std::uint64_t>(now) * 1000;
    for (int i = 0; i < 6; ++i) value[i] = static_cast<unsigned char>(milliseconds >> 8 * (5 - i));
    // The low bytes are those of a version 4 UUID.
    value[6] = (value[6] & 0x0F) | 0x40;
    value[8] = (value[8] & 0x3F) | 0x80;
    return encode_ulid(value);
}

std::string installer_id(std::string_view kind, std::string_view key) {
    const std::string name = std::string(installer_deck_id) + "/" + std::string(kind) + "/" + std::string(key);
    std::array<unsigned char, crypto_hash_sha256_BYTES> digest;
    crypto_hash_sha256(digest.data(), reinterpret_cast<const unsigned char*>(name.data()), name.size());
    Value value;
    std::copy_n(digest.begin(), value.size(), value.begin());
    return encode_ulid(value);
}

}  // namespace library::archive
