#pragma once

#include <string>
#include <string_view>

// Characters are Unicode scalar values, white space is Unicode's. The texts are valid UTF-8.
namespace text {

std::string_view trimmed(std::string_view text);
std::size_t length(std::string_view text);
// At most so many characters from the beginning.
std::string_view start(std::string_view text, std::size_t characters);
// One space between the words, none at the ends.
std::string collapsed(std::string_view text);
// By Unicode's own rules, whatever the user's locale.
std::string lower(std::string_view text);

}  // namespace text
