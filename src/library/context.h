#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json.h"

namespace library {

inline constexpr const char* installation_user = "@installation";
inline constexpr const char* installer_deck_id = "01M49THV00HM52H949E3WZE96Y";  // the built-in deck

// For whom one library command runs, with which right, at which time and within which limits.
// Built anew for each command and only read by it.
struct Context {
    struct Account {
        std::string device_id;
        Json lease;  // the signed lease for review and program commands, else null
        std::int64_t issued_at = 0;
    };

    std::optional<std::int64_t> earliest_time;   // Unix seconds: it can't be earlier than this
    std::optional<std::int64_t> quota_revision;  // server revision at which `limits` were counted
    std::string user_id;
    std::string workspace_id;
    Json limits;  // null: no limits
    std::int64_t current_time = 0;
    std::uint64_t download_quota = 0;
    std::optional<Account> account;  // none for the installation profile
    bool can_edit = false;
};

}  // namespace library
