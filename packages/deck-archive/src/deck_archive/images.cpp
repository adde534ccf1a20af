/*
 * Tells PNG, JPEG and WebP apart by their first bytes and takes width and height from the header.
 * `image_details` picks the format and calls its size function, which answers none for a header
 * that is cut short or malformed. That, an unknown format, a zero side or too many pixels all end
 * in InvalidImage.
 */
#include "deck_archive/images.h"

#include <optional>

namespace deck_archive {

namespace {

// Limits the product, not the sides: 4000 by 4000 just fits.
constexpr std::uint64_t max_pixels = 16'000'000;

struct Size {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
};

// The cast keeps 0xFF at 255 where `char` is signed. This and the two readers below check no
// bounds, so callers test the length first.
std::uint32_t byte(std::string_view bytes, std::size_t index) { return static_cast<unsigned char>(bytes[index]); }
std::uint32_t big16(std::string_view bytes, std::size_t index) {
    return byte(bytes, index) << 8 | byte(bytes, index + 1);
}
std::uint32_t little24(std::string_view bytes, std::size_t index) {
    return byte(bytes, index) | byte(bytes, index + 1) << 8 | byte(bytes, index + 2) << 16;
}

std::optional<Size> png_size(std::string_view bytes) {
    // The signature takes 8 bytes and the whole IHDR chunk 25.
    if (bytes.size() < 33 || bytes.substr(12, 4) != "IHDR") return std::nullopt;
    return Size{big16(bytes, 16) << 16 | big16(bytes, 18), big16(bytes, 20) << 16 | big16(bytes, 22)};
}

// The size stands in the frame header, somewhere after the application segments.
std::optional<Size> jpeg_size(std::string_view bytes) {
    std::size_t position = 2;
    while (position + 4 <= bytes.size()) {
        if (byte(bytes, position) != 0xFF) return std::nullopt;
        const std::uint32_t marker = byte(bytes, position + 1);
        if (marker == 0xFF) {  // fill byte
            ++position;
            continue;
        }
        if (marker == 0x01 || (marker >= 0xD0 && marker <= 0xD7)) {  // no length
            position += 2;
            continue;
        }
        const bool frame = marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
        if (frame) {
            // Marker, length and precision fill 5 bytes; then comes the height, and the width
            // after it.
            if (position + 9 > bytes.size()) return std::nullopt;
            return Size{big16(bytes, position + 7), big16(bytes, position + 5)};
        }
        const std::uint32_t length = big16(bytes, position + 2);
        // A scan or the end of the image before a frame header means no size. The length counts
        // its own two bytes, so less than 2 is malformed.
        if (marker == 0xD9 || marker == 0xDA || length < 2) return std::nullopt;
        position += 2 + length;
    }
    return std::nullopt;
}

std::optional<Size> webp_size(std::string_view bytes) {
    // 30 bytes cover the furthest read of the three layouts, at index 29.
    if (bytes.size() < 30) return std::nullopt;
    const std::string_view chunk = bytes.substr(12, 4);
    // Both sides are stored less one, in 24 bits.
    if (chunk == "VP8X") return Size{little24(bytes, 24) + 1, little24(bytes, 27) + 1};
    if (chunk == "VP8 ") {
        if (bytes.substr(23, 3) != "\x9d\x01\x2a") return std::nullopt;
        // The size has 14 bits; the mask cuts off the two scaling bits above.
        return Size{little24(bytes, 26) & 0x3FFF, (byte(bytes, 28) | byte(bytes, 29) << 8) & 0x3FFF};
    }
    if (chunk == "VP8L") {
        if (byte(bytes, 20) != 0x2F) return std::nullopt;
        const std::uint32_t bits = little24(bytes, 21) | byte(bytes, 24) << 24;
        return Size{(bits & 0x3FFF) + 1, (bits >> 14 & 0x3FFF) + 1};
    }
    return std::nullopt;
}

}  // namespace

Result<ImageDetails> image_details(std::string_view bytes) {
    ImageDetails details;
    std::optional<Size> size;
    if (bytes.starts_with("\x89PNG\r\n\x1a\n")) {
        details.mime_type = "image/png";
        size = png_size(bytes);
    } else if (bytes.starts_with("\xFF\xD8\xFF")) {
        details.mime_type = "image/jpeg";
        size = jpeg_size(bytes);
    } else if (bytes.starts_with("RIFF") && bytes.size() >= 12 && bytes.substr(8, 4) == "WEBP") {
        details.mime_type = "image/webp";
        size = webp_size(bytes);
    }
    // Multiplied in 64 bits: 65,536 by 65,536 would wrap to 0 in 32 bits and pass.
    if (!size || size->width == 0 || size->height == 0 || std::uint64_t{size->width} * size->height > max_pixels) {
        return std::unexpected(Error::InvalidImage);
    }
    details.width = size->width;
    details.height = size->height;
    return details;
}

}  // namespace deck_archive
