#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/sqlite.h"
#include "library/error.h"
#include "session/error.h"
#include "session/records.h"

namespace session::store {

// SHA-256 as 64 lower-case hexadecimal characters. Receipts and image files are named by it.
std::string fingerprint(std::string_view bytes);

// The profile's database: the one connection to "session.sqlite3", opened once per process.
// Nobody runs VACUUM on it: the card search is keyed by rowids that VACUUM may renumber.
class Store {
public:
    // Opens or creates the database and brings its schema up to date, in one transaction.
    [[nodiscard]] static LocalResult<Store> open(const std::filesystem::path& directory);

    // Lent to one command at a time; between commands it is in no transaction.
    sql::Connection& connection() { return connection_; }
    [[nodiscard]] LocalResult<std::int64_t> schema_version();

    [[nodiscard]] LocalResult<std::string> installation_id();
    [[nodiscard]] LocalResult<bool> account_selected();

    // An account connection is the time between a sign-in's request and the hand-over of this device's work.
    [[nodiscard]] LocalResult<std::optional<std::string>> pending_account_connection();
    [[nodiscard]] LocalResult<void> begin_account_connection();
    [[nodiscard]] LocalResult<void> record_account_connection(const std::string& receipt, bool material_import,
                                                              bool test_import);
    [[nodiscard]] LocalResult<void> clear_account_selection();

    // Keeps the receipt and answers its id.
    [[nodiscard]] LocalResult<std::string> stage(const Receipt& receipt);
    [[nodiscard]] LocalResult<Receipt> receipt(const std::string& id);
    // Removes the account's older receipts.
    [[nodiscard]] LocalResult<void> keep_receipt(const std::string& id, const Profile& profile);

    [[nodiscard]] LocalResult<std::optional<BillingSnapshot>> billing_snapshot(const std::string& user,
                                                                               const std::string& workspace);
    [[nodiscard]] LocalResult<void> save_billing_snapshot(const BillingSnapshot& snapshot);

    // Everything this device keeps for a user.
    [[nodiscard]] LocalResult<void> purge_user(const std::string& user);

    // The card editor's unsaved text. `id` is the deck of a card being created, or the card being edited.
    [[nodiscard]] library::Result<void> save_draft(const std::string& user, const std::string& workspace,
                                                   const std::string& id, bool creating, const Json& document);
    [[nodiscard]] library::Result<Json> read_draft(const std::string& user, const std::string& workspace,
                                                   const std::string& id, bool creating);

private:
    explicit Store(sql::Connection connection) : connection_(std::move(connection)) {}
    sql::Connection connection_;
};

// Opens no transaction: saving a card drops its draft in its own.
[[nodiscard]] library::Result<void> discard_draft(sql::Connection& connection, const std::string& user,
                                                  const std::string& workspace, const std::string& id, bool creating);
// Changes the unsaved text of a card in the caller's transaction, if there is any.
[[nodiscard]] library::Result<void> change_draft(sql::Connection& connection, const std::string& user,
                                                 const std::string& workspace, const std::string& card,
                                                 const std::function<void(Json& draft)>& change);

}  // namespace session::store
