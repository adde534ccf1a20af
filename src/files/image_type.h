#pragma once

#include <cstddef>
#include <string_view>

namespace files {

// So many bytes at its beginning tell what an image is.
inline constexpr std::size_t image_signature_size = 12;

// "image/png", "image/jpeg", "image/gif" or "image/webp"; empty for anything else.
constexpr std::string_view image_type(std::string_view bytes) {
    if (bytes.starts_with("\x89PNG\r\n\x1a\n")) return "image/png";
    if (bytes.starts_with("\xff\xd8\xff")) return "image/jpeg";
    if (bytes.starts_with("GIF87a") || bytes.starts_with("GIF89a")) return "image/gif";
    if (bytes.starts_with("RIFF") && bytes.size() >= 12 && bytes.substr(8, 4) == "WEBP") return "image/webp";
    return "";
}

}  // namespace files
