#include "store/store.h"

#include "store/migrations.h"

namespace store {

namespace {

sql::Result<std::int64_t> user_version(sql::Connection& connection) {
    TRY_LET(const auto version, connection.first_integer("PRAGMA user_version"));
    return version.value_or(0);
}

sql::Result<void> migrate(sql::Connection& connection, std::int64_t version) {
    const auto steps = migrations();
    if (version == std::ssize(steps)) return {};
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(connection));
    for (const Migration& step : steps.subspan(static_cast<std::size_t>(version))) TRY(connection.script(step.sql));
    TRY(connection.script("PRAGMA user_version=" + std::to_string(steps.size())));
    TRY(transaction.commit());
    return {};
}

}  // namespace

sql::Result<Store> Store::open(const std::filesystem::path& directory) {
    TRY_LET(auto connection, sql::Connection::open_own(directory / "session.sqlite3"));
    sqlite3_busy_timeout(connection.handle(), 5000);
    TRY_LET(const std::int64_t version, user_version(connection));
    // A newer program's database is left exactly as it is.
    if (version < 0 || version > std::ssize(migrations())) {
        return std::unexpected(sql::Error{SQLITE_CANTOPEN, "schema of a newer program"});
    }
    // SQLite settles for reading where a file may not be written, and each edit would fail later.
    if (sqlite3_db_readonly(connection.handle(), "main") == 1) {
        return std::unexpected(sql::Error{SQLITE_READONLY, "the database can't be written"});
    }
    // In files, the temporary copies of pages that a long transaction makes would take half of its time.
    TRY(connection.script("PRAGMA journal_mode=WAL;"
                          "PRAGMA synchronous=FULL;"
                          "PRAGMA foreign_keys=ON;"
                          "PRAGMA secure_delete=ON;"
                          "PRAGMA temp_store=MEMORY;"
                          "PRAGMA cache_size=-8192;"));
    TRY(migrate(connection, version));
    return Store(std::move(connection));
}

sql::Result<std::int64_t> Store::schema_version() { return user_version(connection_); }

sql::Result<std::string> Store::installation_id() {
    TRY_LET(const auto id,
            connection_.first_text("SELECT installation_id FROM installation_profile WHERE singleton=1"));
    if (!id) return std::unexpected(sql::Error{SQLITE_CORRUPT, "no installation profile"});
    return *id;
}

sql::Result<void> Store::gather() {
    sqlite3_busy_timeout(connection_.handle(), 200);  // a search for damage may still be reading
    return connection_.script("PRAGMA wal_checkpoint(TRUNCATE)");
}

}  // namespace store
