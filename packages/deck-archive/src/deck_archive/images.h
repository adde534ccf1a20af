#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "deck_archive/error.h"

namespace deck_archive {

struct ImageDetails {
    std::string mime_type;  // "image/png", "image/jpeg" or "image/webp"
    std::uint32_t width = 0;
    std::uint32_t height = 0;
};

// Recognises an image by its bytes and reads its size from the header; the pixels are never decoded.
Result<ImageDetails> image_details(std::string_view bytes);

}  // namespace deck_archive
