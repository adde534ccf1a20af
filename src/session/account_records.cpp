/*
 * Keeps the database's side of a sign-in, along with the receipts and bills of accounts. A
 * connection is a single row: it is reset at the start, given a receipt id once the receipt is
 * stored, and deleted when the account is selected or the selection is cleared. A receipt's id is
 * the fingerprint of its text, and the vault's active account has the same id, so the two stores
 * can be compared after an interruption. Changes that span several tables run in one immediate
 * transaction.
 */
#include "session/account_records.h"

#include "store/fingerprint.h"

namespace session::account_records {

LocalResult<bool> account_selected(sql::Connection& connection) {
    // A connection that already has a receipt makes the selection read as 0, so no account counts
    // as selected in the middle of a hand-over. A row fresh from begin_account_connection has a
    // NULL receipt and changes nothing. A missing profile row is an error, not false.
    TRY_LET(const auto selected,
            connection.first_integer("SELECT account_selected AND NOT EXISTS("
                                     "SELECT 1 FROM installation_account_connection WHERE receipt_id IS NOT NULL)"
                                     " FROM installation_profile WHERE singleton=1"));
    if (!selected) return std::unexpected(LocalError::Store);
    return *selected != 0;
}

LocalResult<std::optional<std::string>> pending_account_connection(sql::Connection& connection) {
    TRY_LET(auto receipt, connection.first_text("SELECT receipt_id FROM installation_account_connection"
                                                " WHERE receipt_id IS NOT NULL"));
    return receipt;
}

LocalResult<void> begin_account_connection(sql::Connection& connection) {
    // The fixed key 1 keeps this to one row, and a repeated start wipes the receipt and flags of
    // the attempt before.
    TRY(connection.run("INSERT INTO installation_account_connection(singleton) VALUES (1)"
                       " ON CONFLICT(singleton) DO UPDATE SET"
                       " receipt_id=NULL,material_import_supported=0,test_import_supported=0"));
    return {};
}

LocalResult<void> record_account_connection(sql::Connection& connection, const std::string& receipt,
                                            bool material_import, bool test_import) {
    // Needs the row from begin_account_connection: without it no row is changed, and
    // finish_account_connection then answers Forbidden.
    TRY(connection.run("UPDATE installation_account_connection"
                       " SET receipt_id=?,material_import_supported=?,test_import_supported=? WHERE singleton=1",
                       receipt, material_import, test_import));
    return {};
}

library::Result<void> check_transfer(library::installation::TransferWork work, bool material_import, bool test_import,
                                     bool can_create) {
    using library::LibraryError;
    using enum library::installation::TransferWork;
    // Tests need both flags: with test_import set but material_import unset they pass here and are
    // refused by the next check. Nothing to move passes whatever the flags are.
    if (work == Tests && !test_import) {
        return std::unexpected(LibraryError::invalid(
            "Перенос результатов тестов пока недоступен. Колоды и прогресс сохранены на устройстве."));
    }
    if (work != Nothing && !(material_import && can_create)) {
        return std::unexpected(
            LibraryError::invalid("Перенос в этот аккаунт пока недоступен. Материалы сохранены на устройстве."));
    }
    return {};
}

library::Result<void> finish_account_connection(sql::Connection& connection, const std::string& installation_id,
                                                const Profile& profile, const std::string& receipt, bool can_create) {
    using library::installation::TransferWork;
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    // The receipt must be the pending one and belong to this very user and workspace; otherwise no
    // row is found and the answer is Forbidden.
    TRY_LET(const auto supported,
            transaction->row<bool, bool>("SELECT c.material_import_supported,c.test_import_supported"
                                         " FROM installation_account_connection c"
                                         " JOIN device_profile_receipts r ON r.id=c.receipt_id"
                                         " WHERE c.receipt_id=? AND r.user_id=? AND r.workspace_id=?",
                                         receipt, profile.user_id, profile.workspace_id));
    if (!supported) return std::unexpected(library::LibraryError::Forbidden);
    const auto& [material_import, test_import] = *supported;
    // Looked up again inside the transaction, as the device may have gained work since the sign-in
    // was accepted.
    TRY_LET(const TransferWork work, library::installation::transfer_work(connection, installation_id));
    TRY(check_transfer(work, material_import, test_import, can_create));
    if (work != TransferWork::Nothing) {
        TRY(library::installation::bind_materials(transaction, installation_id, profile.user_id, profile.workspace_id));
    }
    // Committed together with the move, so the account doesn't show as selected while the
    // materials are still unbound.
    TRY(transaction->run("UPDATE installation_profile SET account_selected=1 WHERE singleton=1"));
    TRY(transaction->run("DELETE FROM installation_account_connection"));
    TRY(transaction.commit());
    return {};
}

LocalResult<void> clear_account_selection(sql::Connection& connection) {
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    // A pending connection goes too, or finish_connection would go on finding it after the
    // sign-out.
    TRY(transaction->run("DELETE FROM installation_account_connection"));
    TRY(transaction->run("UPDATE installation_profile SET account_selected=0 WHERE singleton=1"));
    TRY(transaction.commit());
    return {};
}

LocalResult<std::string> stage(sql::Connection& connection, const Receipt& receipt) {
    const std::string document = receipt.text();
    // The id follows from the text, so storing the same receipt twice gives the same id and leaves
    // the row as it was.
    std::string id = store::fingerprint(document);
    TRY(connection.run("INSERT OR IGNORE INTO device_profile_receipts (id, user_id, workspace_id, document)"
                       " VALUES (?, ?, ?, ?)",
                       id, receipt.profile.user_id, receipt.profile.workspace_id, document));
    return id;
}

LocalResult<Receipt> receipt(sql::Connection& connection, const std::string& id) {
    TRY_LET(const auto document,
            connection.first_text("SELECT document FROM device_profile_receipts WHERE id = ?", id));
    // The text must still give the id it was stored under, so an edited document is refused with
    // ProfileChanged, like a missing one. Text that matches but can't be read as a Receipt is a
    // Store error.
    if (!document || store::fingerprint(*document) != id) return std::unexpected(LocalError::ProfileChanged);
    auto receipt = read_record<Receipt>(*document);
    if (!receipt) return std::unexpected(LocalError::Store);
    return std::move(*receipt);
}

LocalResult<void> keep_receipt(sql::Connection& connection, const std::string& id, const Profile& profile) {
    // Limited to one user and workspace, so the receipts of other accounts stay.
    TRY(connection.run("DELETE FROM device_profile_receipts WHERE user_id = ? AND workspace_id = ? AND id != ?",
                       profile.user_id, profile.workspace_id, id));
    return {};
}

LocalResult<std::optional<BillingSnapshot>> billing_snapshot(sql::Connection& connection, const std::string& user,
                                                             const std::string& workspace) {
    TRY_LET(const auto document,
            connection.first_text("SELECT document FROM billing_snapshots WHERE user_id = ? AND workspace_id = ?", user,
                                  workspace));
    // Having no bill is an ordinary answer, unlike having one that can't be read.
    if (!document) return std::nullopt;
    auto snapshot = read_record<BillingSnapshot>(*document);
    if (!snapshot) return std::unexpected(LocalError::Store);
    return std::move(*snapshot);
}

LocalResult<void> save_billing_snapshot(sql::Connection& connection, const BillingSnapshot& snapshot) {
    // The values go in by position, so they depend on the order of the table's columns. A later
    // bill replaces the one for the same user and workspace.
    TRY(connection.run("INSERT INTO billing_snapshots VALUES (?, ?, ?)"
                       " ON CONFLICT(user_id, workspace_id) DO UPDATE SET document = excluded.document",
                       snapshot.user_id, snapshot.workspace_id, snapshot.text()));
    return {};
}

LocalResult<void> purge_user(sql::Connection& connection, const std::string& user) {
    // One transaction covers the four tables, so a failure doesn't leave the user half removed.
    // Matching user_id alone takes in all of the user's workspaces.
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    TRY(transaction->run("DELETE FROM local_workspaces WHERE user_id=?", user));
    TRY(transaction->run("DELETE FROM profile_work WHERE user_id=?", user));
    TRY(transaction->run("DELETE FROM billing_snapshots WHERE user_id=?", user));
    TRY(transaction->run("DELETE FROM device_profile_receipts WHERE user_id=?", user));
    TRY(transaction.commit());
    return {};
}

}  // namespace session::account_records
