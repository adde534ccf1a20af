/*
 * Keeps the session's lasting records in one SQLite database: the state of the account connection,
 * receipts, billing snapshots and card drafts. Store::open() checks the schema version and
 * migrates before it hands out a Store, so the other methods can count on the current tables.
 * Connecting an account runs from begin_account_connection() to record_account_connection(), and
 * account_selected() stays false while a recorded receipt is pending. Receipts are stored under
 * the hash of their own text, and drafts under a key built from their kind and id. Changes that
 * span several statements run in one transaction.
 */
#include "session/store.h"

#include <sodium.h>

#include <array>

#include "library/identifier.h"
#include "session/migrations.h"

namespace session::store {

namespace {

// The version is the number of migrations already applied; a new database reports 0.
LocalResult<std::int64_t> user_version(sql::Connection& connection) {
    TRY_LET(const auto version, connection.first_integer("PRAGMA user_version"));
    return version.value_or(0);
}

// Needs a version between 0 and the number of steps, which open() has checked. With five steps and
// version 3, the steps at indexes 3 and 4 run and the version becomes 5. Since a step is known
// only by its position, new ones must go at the end: inserting or removing one shifts what
// existing databases would run.
LocalResult<void> migrate(sql::Connection& connection, std::int64_t version) {
    const auto steps = migrations();
    if (version == std::ssize(steps)) return {};
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    for (const Migration& step : steps.subspan(static_cast<std::size_t>(version))) TRY(connection.script(step.sql));
    TRY(connection.script("PRAGMA user_version=" + std::to_string(steps.size())));
    TRY(transaction.commit());
    return {};
}

// The prefix keeps the two kinds apart, since the id of a new card's draft is its deck's and that
// of an edit is the card's. For id "x" the keys are "editor-draft:create:x" and
// "editor-draft:edit:x", so a deck has at most one draft of a new card per user and workspace.
std::string draft_key(const std::string& id, bool creating) {
    return (creating ? "editor-draft:create:" : "editor-draft:edit:") + id;
}

library::Result<Json> stored_draft(sql::Connection& connection, const std::string& user, const std::string& workspace,
                                   const std::string& key) {
    TRY_LET(const auto document,
            connection.first_text("SELECT document FROM profile_work WHERE user_id=? AND workspace_id=? AND id=?", user,
                                  workspace, key));
    // No draft is a normal answer, given as null; text that doesn't parse is an error.
    if (!document) return Json();
    TRY_LET(Json draft, Json::parse(*document));
    return draft;
}

library::Result<void> write_draft(sql::Connection& connection, const std::string& user, const std::string& workspace,
                                  const std::string& key, const Json& document) {
    // Replaces the whole document when the key exists, so nothing of the earlier draft is merged
    // in.
    TRY(connection.run("INSERT INTO profile_work(user_id,workspace_id,id,document) VALUES(?,?,?,?)"
                       " ON CONFLICT(user_id,workspace_id,id) DO UPDATE SET document=excluded.document",
                       user, workspace, key, document.dump()));
    return {};
}

}  // namespace

std::string fingerprint(std::string_view bytes) {
    std::array<unsigned char, crypto_hash_sha256_BYTES> hash{};
    crypto_hash_sha256(hash.data(), reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
    // SHA-256 gives 32 bytes, which make 64 hex digits. sodium_bin2hex also writes a closing zero,
    // so the buffer has 65 characters and the last one is dropped afterwards.
    std::string text(hash.size() * 2 + 1, '\0');
    sodium_bin2hex(text.data(), text.size(), hash.data(), hash.size());
    text.pop_back();
    return text;
}

LocalResult<Store> Store::open(const std::filesystem::path& directory) {
    TRY_LET(auto connection, sql::Connection::open_own(directory / "session.sqlite3"));
    // Set before the first query, so that reading the version also waits up to five seconds for a
    // lock held by another connection.
    sqlite3_busy_timeout(connection.handle(), 5000);
    TRY_LET(const std::int64_t version, user_version(connection));
    // A newer program's database is left exactly as it is.
    if (version < 0 || version > std::ssize(migrations())) return std::unexpected(LocalError::Store);
    // These come after the version check because switching to WAL changes the file itself. They
    // come before the migration because SQLite ignores a change of foreign_keys inside a
    // transaction. A negative cache_size counts KiB, so -65536 is 64 MiB.
    TRY(connection.script("PRAGMA journal_mode=WAL;"
                          "PRAGMA synchronous=FULL;"
                          "PRAGMA foreign_keys=ON;"
                          "PRAGMA secure_delete=ON;"
                          "PRAGMA cache_size=-65536;"));
    TRY(migrate(connection, version));
    return Store(std::move(connection));
}

LocalResult<std::int64_t> Store::schema_version() { return user_version(connection_); }

LocalResult<std::string> Store::installation_id() {
    TRY_LET(const auto id,
            connection_.first_text("SELECT installation_id FROM installation_profile WHERE singleton=1"));
    // A missing row is reported as a broken store; no new id is made up here.
    if (!id) return std::unexpected(LocalError::Store);
    return *id;
}

LocalResult<bool> Store::account_selected() {
    // True only when the flag is set and no connection holds a receipt. With the flag at 1 and a
    // receipt recorded the answer is false, until that connection row is cleared.
    TRY_LET(const auto selected,
            connection_.first_integer("SELECT account_selected AND NOT EXISTS("
                                      "SELECT 1 FROM installation_account_connection WHERE receipt_id IS NOT NULL)"
                                      " FROM installation_profile WHERE singleton=1"));
    if (!selected) return std::unexpected(LocalError::Store);
    return *selected != 0;
}

// Reports a connection only once its receipt is recorded; one that has merely begun has a NULL
// receipt and counts as none.
LocalResult<std::optional<std::string>> Store::pending_account_connection() {
    TRY_LET(auto receipt, connection_.first_text("SELECT receipt_id FROM installation_account_connection"
                                                 " WHERE receipt_id IS NOT NULL"));
    return receipt;
}

// Starts over whether or not a row exists: an earlier attempt's receipt and both support flags are
// reset, so they can't be taken for those of the new attempt.
LocalResult<void> Store::begin_account_connection() {
    TRY(connection_.run("INSERT INTO installation_account_connection(singleton) VALUES (1)"
                        " ON CONFLICT(singleton) DO UPDATE SET"
                        " receipt_id=NULL,material_import_supported=0,test_import_supported=0"));
    return {};
}

// This only updates, so begin_account_connection() must have made the row; without it nothing
// matches and nothing is recorded.
LocalResult<void> Store::record_account_connection(const std::string& receipt, bool material_import, bool test_import) {
    TRY(connection_.run("UPDATE installation_account_connection"
                        " SET receipt_id=?,material_import_supported=?,test_import_supported=? WHERE singleton=1",
                        receipt, material_import, test_import));
    return {};
}

LocalResult<void> Store::clear_account_selection() {
    // Both changes must land together. If only the connection were deleted while the flag was
    // still 1, account_selected() would turn true.
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection_));
    TRY(transaction->run("DELETE FROM installation_account_connection"));
    TRY(transaction->run("UPDATE installation_profile SET account_selected=0 WHERE singleton=1"));
    TRY(transaction.commit());
    return {};
}

// The id is the hash of the text, so staging the same receipt again returns the same id and leaves
// the row alone. Older receipts of the profile stay until keep_receipt() removes them.
LocalResult<std::string> Store::stage(const Receipt& receipt) {
    const std::string document = receipt.text();
    std::string id = fingerprint(document);
    TRY(connection_.run("INSERT OR IGNORE INTO device_profile_receipts (id, user_id, workspace_id, document)"
                        " VALUES (?, ?, ?, ?)",
                        id, receipt.profile.user_id, receipt.profile.workspace_id, document));
    return id;
}

LocalResult<Receipt> Store::receipt(const std::string& id) {
    TRY_LET(const auto document,
            connection_.first_text("SELECT document FROM device_profile_receipts WHERE id = ?", id));
    // A missing document and one whose text no longer matches its id are both reported as a
    // changed profile. Text that matches but can't be read as a receipt is a store error instead.
    if (!document || fingerprint(*document) != id) return std::unexpected(LocalError::ProfileChanged);
    auto receipt = read_record<Receipt>(*document);
    if (!receipt) return std::unexpected(LocalError::Store);
    return std::move(*receipt);
}

// Deletes every receipt of this profile but the named one. It doesn't check that this one exists,
// so call it only with an id that is already staged.
LocalResult<void> Store::keep_receipt(const std::string& id, const Profile& profile) {
    TRY(connection_.run("DELETE FROM device_profile_receipts WHERE user_id = ? AND workspace_id = ? AND id != ?",
                        profile.user_id, profile.workspace_id, id));
    return {};
}

LocalResult<std::optional<BillingSnapshot>> Store::billing_snapshot(const std::string& user,
                                                                    const std::string& workspace) {
    TRY_LET(const auto document,
            connection_.first_text("SELECT document FROM billing_snapshots WHERE user_id = ? AND workspace_id = ?",
                                   user, workspace));
    // No bill yet is a valid empty answer; a stored one that can't be read is an error.
    if (!document) return std::nullopt;
    auto snapshot = read_record<BillingSnapshot>(*document);
    if (!snapshot) return std::unexpected(LocalError::Store);
    return std::move(*snapshot);
}

LocalResult<void> Store::save_billing_snapshot(const BillingSnapshot& snapshot) {
    // No columns are named, so the values must stay in the order of the table's columns.
    TRY(connection_.run("INSERT INTO billing_snapshots VALUES (?, ?, ?)"
                        " ON CONFLICT(user_id, workspace_id) DO UPDATE SET document = excluded.document",
                        snapshot.user_id, snapshot.workspace_id, snapshot.text()));
    return {};
}

// Filters by user alone and so covers all of that user's workspaces. The installation tables
// aren't touched; the account selection is cleared by clear_account_selection().
LocalResult<void> Store::purge_user(const std::string& user) {
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection_));
    TRY(transaction->run("DELETE FROM local_workspaces WHERE user_id=?", user));
    TRY(transaction->run("DELETE FROM profile_work WHERE user_id=?", user));
    TRY(transaction->run("DELETE FROM billing_snapshots WHERE user_id=?", user));
    TRY(transaction->run("DELETE FROM device_profile_receipts WHERE user_id=?", user));
    TRY(transaction.commit());
    return {};
}

library::Result<void> Store::save_draft(const std::string& user, const std::string& workspace, const std::string& id,
                                        bool creating, const Json& document) {
    if (!library::valid_id(id)) return std::unexpected(library::LibraryError::Missing);
    // The id must agree with the document: for a new card it is compared with bundle.deckId, for
    // an edit with bundle.id. Otherwise a draft could be filed under another card's key.
    const Json& owner = document["bundle"][creating ? "deckId" : "id"];
    // A localRevision that is missing or not an integer counts as -1 and is refused like any
    // negative one; 0 is the lowest accepted.
    if (owner != Json(id) || document["localRevision"].integer().value_or(-1) < 0) {
        return std::unexpected(library::LibraryError::invalid("Некорректный черновик карточки."));
    }
    return write_draft(connection_, user, workspace, draft_key(id, creating), document);
}

library::Result<Json> Store::read_draft(const std::string& user, const std::string& workspace, const std::string& id,
                                        bool creating) {
    if (!library::valid_id(id)) return std::unexpected(library::LibraryError::Missing);
    return stored_draft(connection_, user, workspace, draft_key(id, creating));
}

// Discarding a draft that doesn't exist succeeds, so it can be repeated.
library::Result<void> discard_draft(sql::Connection& connection, const std::string& user, const std::string& workspace,
                                    const std::string& id, bool creating) {
    if (!library::valid_id(id)) return std::unexpected(library::LibraryError::Missing);
    TRY(connection.run("DELETE FROM profile_work WHERE user_id=? AND workspace_id=? AND id=?", user, workspace,
                       draft_key(id, creating)));
    return {};
}

// Works on the draft of an edited card, never on that of a new one. Without a draft `change` isn't
// called and nothing is written. What `change` leaves is stored without the checks of
// save_draft(), so it must keep bundle.id and localRevision valid itself.
library::Result<void> change_draft(sql::Connection& connection, const std::string& user, const std::string& workspace,
                                   const std::string& card, const std::function<void(Json& draft)>& change) {
    const std::string key = draft_key(card, false);
    TRY_LET(Json draft, stored_draft(connection, user, workspace, key));
    if (draft.is_null()) return {};
    change(draft);
    return write_draft(connection, user, workspace, key, draft);
}

}  // namespace session::store
