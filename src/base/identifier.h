#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace library {

// The 26-character identifier of all material (Crockford base32, lower-case letters accepted after the first
// character). Nothing is normalised: the text is stored and compared as sent.
bool valid_id(std::string_view text);

// A UUID of any version in any of its standard text forms, as lower-case hyphenated text. None: it is no UUID.
std::optional<std::string> canonical_uuid(std::string_view text);

// The id of a queued operation: a UUID in any of its standard text forms.
bool valid_operation_id(std::string_view text);
// A random one, lower-case and hyphenated.
std::string new_operation_id();

}  // namespace library
