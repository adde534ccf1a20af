#pragma once

#include <optional>
#include <string>

#include "base/sqlite.h"
#include "library/installation.h"
#include "session/error.h"
#include "session/records.h"

// What the profile's database keeps of accounts: the one that is chosen, the connection of a new one, and the accounts'
// receipts and bills.
namespace session::account_records {

[[nodiscard]] LocalResult<bool> account_selected(sql::Connection& connection);

// An account connection is the time between a sign-in's request and the hand-over of this device's work.
[[nodiscard]] LocalResult<std::optional<std::string>> pending_account_connection(sql::Connection& connection);
[[nodiscard]] LocalResult<void> begin_account_connection(sql::Connection& connection);
[[nodiscard]] LocalResult<void> record_account_connection(sql::Connection& connection, const std::string& receipt,
                                                          bool material_import, bool test_import);
// Whether the account can take over the work that this device would carry into it.
[[nodiscard]] library::Result<void> check_transfer(library::installation::TransferWork work, bool material_import,
                                                   bool test_import, bool can_create);
// Moves this device's work into the account and selects it, or changes nothing.
[[nodiscard]] library::Result<void> finish_account_connection(sql::Connection& connection,
                                                              const std::string& installation_id,
                                                              const Profile& profile, const std::string& receipt,
                                                              bool can_create);
[[nodiscard]] LocalResult<void> clear_account_selection(sql::Connection& connection);

// Keeps the receipt and answers its id.
[[nodiscard]] LocalResult<std::string> stage(sql::Connection& connection, const Receipt& receipt);
[[nodiscard]] LocalResult<Receipt> receipt(sql::Connection& connection, const std::string& id);
// Removes the account's older receipts.
[[nodiscard]] LocalResult<void> keep_receipt(sql::Connection& connection, const std::string& id,
                                             const Profile& profile);

[[nodiscard]] LocalResult<std::optional<BillingSnapshot>>
billing_snapshot(sql::Connection& connection, const std::string& user, const std::string& workspace);
[[nodiscard]] LocalResult<void> save_billing_snapshot(sql::Connection& connection, const BillingSnapshot& snapshot);

// Removes everything this device keeps for a user.
[[nodiscard]] LocalResult<void> purge_user(sql::Connection& connection, const std::string& user);

}  // namespace session::account_records
