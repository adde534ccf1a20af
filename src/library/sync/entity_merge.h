#pragma once

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"
#include "library/sync/resolution_rows.h"

// A folder, deck or route that was changed here and, meanwhile, on another device: every field and every item of a list
// is taken from the side that changed it.
namespace library::sync::entity_merge {

enum class Prefer { Neither, Local, Server };

struct Merged {
    Json data;
    // What both changed in different ways: [{"field", "local", "server"}]. The preferred side's is in `data`.
    Json::Array disputed;
};
[[nodiscard]] Merged merge(const Json& base, const Json& local, const Json& server, Prefer prefer);

// Whether a listed conflict is of this kind: both versions are there to be merged.
bool applies(const Json& conflict);

// What the user has to decide about it, as in Merged::disputed.
[[nodiscard]] Result<Json::Array> disputed(sql::Connection& connection, std::int64_t scope, const Json& conflict);

// Makes the merged version the local one, and queues what the server lacks of it. False: it is for the user to decide,
// and nothing was changed.
[[nodiscard]] Result<bool> settle(sql::Transaction& transaction, std::int64_t scope, const Json& conflict,
                                  Prefer prefer);

}  // namespace library::sync::entity_merge
