#pragma once

#include <optional>
#include <string>
#include <string_view>

// The standard alphabet with padding.
namespace base64 {

std::string encode(std::string_view bytes);
// None unless the text is exactly what encode() would write for some bytes.
std::optional<std::string> decode(std::string_view text);

}  // namespace base64
