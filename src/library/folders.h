#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/sqlite.h"
#include "library/edit_rules.h"

namespace library {

Result<EditOutcome> folder_mutation(sql::Transaction& transaction, std::int64_t scope, const Edit& edit,
                                    RelatedEntities& related);

// What the removal of a folder, deck or card affects. Its queued edits have to be sent before the removal.
Result<RelatedEntities> removal_dependencies(sql::Connection& connection, std::int64_t scope, std::string_view kind,
                                             const std::string& id);

}  // namespace library
