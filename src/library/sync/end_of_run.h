#pragma once

#include "base/json.h"
#include "base/library_error.h"
#include "library/sync/command.h"
#include "library/workspace.h"

namespace library::sync {

// Ends a run: after a successful one settles what needs no user. Answers the state, with "rebased" when there is
// something new to send, "automaticallyResolved", the number of conflicts that ended with the server's version,
// "rescued", how much of that goes on under a new id because it was deleted elsewhere, "rescuedUnseen", how many cards
// of other devices do so because their deck was deleted here, "ratingsDropped", the number of ratings whose questions
// have changed or are gone, and "learningLeftOnDevice", that of other results that can't go into the account.
[[nodiscard]] Result<Json> record_run(const Workspace& workspace, const RecordRun& request);

}  // namespace library::sync
