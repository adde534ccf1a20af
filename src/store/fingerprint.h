#pragma once

#include <string>
#include <string_view>

namespace store {

// SHA-256 as 64 lower-case hexadecimal characters. Receipts, requests and image files are known by it.
std::string fingerprint(std::string_view bytes);

}  // namespace store
