#pragma once

#include <atomic>
#include <chrono>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "session/error.h"
#include "session/records.h"

namespace session::vault {

// The account's secrets, kept by the desktop's Secret Service in one item of this profile. A copy works on the same
// item, from any thread.
class Vault {
public:
    // `api` is the account server's address: another server has an item of its own.
    [[nodiscard]] static LocalResult<Vault> create(const std::filesystem::path& directory, std::string api);

    // None: there is no item. Asks the user nothing.
    [[nodiscard]] LocalResult<std::optional<VaultData>> read() const;
    // What was read or written in the last seconds, for the many commands that come in between: asking the keyring
    // takes longer than most of them.
    [[nodiscard]] LocalResult<std::optional<VaultData>> recent() const;
    // The same, but the user may be asked to unlock the keyring, which takes as long as they like, or until `closing`
    // is set. An item that nobody can read is thrown away.
    [[nodiscard]] LocalResult<std::optional<VaultData>> read_for_login(const std::atomic_bool* closing) const;
    [[nodiscard]] LocalResult<void> write(const VaultData& data) const;

private:
    struct Recent {
        std::mutex mutex;
        std::optional<VaultData> data;
        std::chrono::steady_clock::time_point time;
    };

    Vault(std::string profile, std::string api) : profile_(std::move(profile)), api_(std::move(api)) {}
    void remember(std::optional<VaultData> data) const;

    std::string profile_;
    std::string api_;
    std::shared_ptr<Recent> recent_ = std::make_shared<Recent>();
};

}  // namespace session::vault
