#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "base/library_error.h"

// A card's document, the bundle: its page, images, recall items and quizzes.
namespace library {

// Checks structure and cross-references; takes out what only the editor needs.
[[nodiscard]] Result<void> validate_bundle(Json& bundle);

// How tags are compared: one space between words, lower case.
std::string normalize_tag(std::string_view tag);

// Refuses a new version of a program's note that changes what the program protects.
[[nodiscard]] Result<void> verify_program_note(const Json& protection, const Json& stored, const Json& updated);

}  // namespace library
