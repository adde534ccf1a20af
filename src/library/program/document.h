#pragma once

#include <initializer_list>
#include <string_view>

#include "base/json.h"
#include "base/json_list.h"
#include "base/library_error.h"

// Programs are documents of the server. Only the members that the device works with are known here, and the rest is
// carried along, so they are changed in place.
namespace library::program {

// Sets a member deep inside; missing objects on the way are made. Storage when something else stands there: the
// document is damaged.
[[nodiscard]] Result<void> set(Json& document, std::initializer_list<std::string_view> path, Json value);

// The first element of a list that has this value under the key; an absent member counts as null. Null: there is none.
const Json* find(const Json& list, std::string_view key, const Json& value);
Json* find(Json* list, std::string_view key, const Json& value);

// The member to be changed; null when there is none.
Json* member(Json* object, std::string_view key);

}  // namespace library::program
