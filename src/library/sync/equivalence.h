#pragma once

#include <initializer_list>
#include <optional>
#include <string_view>

#include "base/json.h"

// Whether a card of this device and one of the server are the same, though each side names questions and images its own
// way and writes some defaults out.
namespace library::sync {

bool same_fields(const Json& left, const Json& right, std::initializer_list<std::string_view> keys);
bool equivalent_document(const Json& left, const Json& right);

// {local asset id: the server's reference}; none: they don't correspond.
std::optional<Json> asset_mapping(const Json& local_references, const Json& server_references);
// {client key: the server's id} for all questions and answers of a card; none: they don't correspond.
std::optional<Json> assessment_mapping(const Json& local_bundle, const Json& server_bundle);

}  // namespace library::sync
