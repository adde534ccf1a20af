#pragma once

#include <span>
#include <string_view>

namespace store {

struct Migration {
    std::string_view name;
    const char* sql;
};

// Every step of the schema in order: the database's user version is the number of steps it has taken.
// A released step is never edited. To change the schema, add a file to src/store/migrations/.
std::span<const Migration> migrations();

}  // namespace store
