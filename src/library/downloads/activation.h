#pragma once

#include <cstdint>
#include <string>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

namespace library::downloads {

// Makes the collected snapshot the library's material, if it is exactly what the manifest says. The download is then
// 'checking': its material shows once the small images are there and the server has confirmed it (see delivery.h).
[[nodiscard]] Result<void> activate(sql::Transaction& transaction, std::int64_t scope, const std::string& root,
                                    const Json& manifest, const std::string& cursor);

// What the server said of learning with a deck's cards and routes: [{"kind", "id", "data"}]. Empty unless it is ready.
[[nodiscard]] Result<Json> learning(sql::Connection& connection, std::int64_t scope, const std::string& root);

}  // namespace library::downloads
