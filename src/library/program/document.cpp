/*
 * Looks up and changes members of JSON documents in place. The mutable find() and member() reuse
 * the const lookup and cast its result back, which is sound because they were given a mutable
 * document.
 */
#include "library/program/document.h"

#include <algorithm>

namespace library::program {

Result<void> set(Json& document, std::initializer_list<std::string_view> path, Json value) {
    Json* place = &document;
    for (const std::string_view key : path) {
        // Once one object has been made here, everything below it is new, so Storage can only be
        // returned before the document has changed.
        if (place->is_null()) *place = Json::object();
        Json::Object* members = place->members();
        if (!members) return std::unexpected(LibraryError::Storage);
        place = &members->try_emplace(std::string(key)).first->second;
    }
    *place = std::move(value);
    return {};
}

const Json* find(const Json& list, std::string_view key, const Json& value) {
    const Json::Array& items = elements(list);
    const auto found = std::ranges::find_if(items, [&](const Json& item) { return item[key] == value; });
    return found == items.end() ? nullptr : &*found;
}

Json* find(Json* list, std::string_view key, const Json& value) {
    return list ? const_cast<Json*>(find(std::as_const(*list), key, value)) : nullptr;
}

Json* member(Json* object, std::string_view key) {
    return object ? const_cast<Json*>(std::as_const(*object).find(key)) : nullptr;
}

}  // namespace library::program
