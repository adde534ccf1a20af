#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

// Content hashes: "sha256:" and 64 lower-case hexadecimal digits. A card is hashed over a canonical JSON text, so that
// spacing, key order and number notation of its file do not matter.
namespace deck_archive::hash {

// Every archive is written with the current form. Archives of earlier writers carry the previous one.
enum class Form { Current, Previous };

std::string bytes(std::string_view data);
std::string payload(const Json& value, Form form);
// The oldest archives hash the card file's own text without the white space between its tokens.
std::string legacy_payload(std::string_view text);

std::string canonical(const Json& value, Form form);

}  // namespace deck_archive::hash
