#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

namespace library::sync {

// Lets a route update that was just queued take over the route's previous edit when the server refused that one for
// a field the user can correct. Otherwise the correction would wait behind the failed edit for ever.
// Answers whether it did.
Result<bool> replace_failed_route_edit(sql::Transaction& transaction, std::int64_t scope, const std::string& route_id,
                                       std::int64_t new_sequence);

// The first field of a rejected edit that the user can correct, or none.
std::optional<std::string> editable_failed_field(std::string_view kind, std::string_view action, const Json& receipt);

// Whether the failed edit was still based on what the server holds, so that a new edit may take its place.
bool repairable_route_revision(std::string_view action, std::optional<std::int64_t> base_revision,
                               std::optional<std::int64_t> server_revision);

// Hands every list of steps of a route's structure over, to be changed in place.
template <typename Visit>
void visit_steps(Json& route, Visit visit) {
    const auto visit_in = [&](Json& owner, std::string_view key) {
        Json items = owner[key];
        if (!items.items()) return;
        visit(*items.items());
        owner.set(key, std::move(items));
    };
    Json sections = route["sections"];
    if (sections.items()) {
        for (Json& section : *sections.items()) visit_in(section, "items");
        route.set("sections", std::move(sections));
    }
    visit_in(route, "unsectionedItems");
}

}  // namespace library::sync
