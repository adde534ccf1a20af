#pragma once

#include <cstdint>
#include <optional>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// A card that was changed here and, meanwhile, on another device: where the changes don't overlap, both are kept.
namespace library::sync::card_merge {

// Who wins where both changed the same: nobody, the local edit because it was surely made later, or the local edit
// because its author says so.
enum class Prefer { Neither, Local, Author };

// The server's record with the local changes in it. `base` is the record that the local edit was made on, and `local`
// the edit's payload. None: the same part was changed in two ways. Where that can be decided by time, `prefer` says so.
std::optional<Json> merge(const Json& base, const Json& local, const Json& server, Prefer prefer);

// What overlaps in three versions of a bundle, for the user to see: [{"kind", "position"?, "type"?}].
Json conflict_parts(const Json& base, const Json& local, const Json& server);

struct Proposal {
    Json bundle;  // without regard to its list of images
    Json parts;   // as of `conflict_parts`; with none the bundle is what synchronisation would make
};

// For an author who is there to be asked: the merged bundle with the local side of whatever overlaps, and what that is.
// None: these aren't bundles.
std::optional<Proposal> propose(const Json& base, const Json& local, const Json& server);

// Merges every card whose edit met a newer version, and queues the results. True: there were some.
[[nodiscard]] Result<bool> reconcile(sql::Transaction& transaction, std::int64_t scope);

}  // namespace library::sync::card_merge
