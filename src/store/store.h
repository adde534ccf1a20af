#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "base/sqlite.h"

namespace store {

// The profile's database: the one connection that writes "session.sqlite3", opened once per process. Statistics read
// the file beside it, on connections of their own (`library::Command::reads_for_long`).
// Nobody runs VACUUM on it: the card search is keyed by rowids that VACUUM may renumber.
class Store {
public:
    // Opens or creates the database and brings its schema up to date, in one transaction.
    [[nodiscard]] static sql::Result<Store> open(const std::filesystem::path& directory);

    // Lent to one command at a time; between commands it is in no transaction.
    sql::Connection& connection() { return connection_; }
    [[nodiscard]] sql::Result<std::int64_t> schema_version();
    [[nodiscard]] sql::Result<std::string> installation_id();
    // Moves what the write-ahead log holds into the database's one file. People copy that file alone, or put an older
    // one in its place, into which SQLite would replay the log.
    [[nodiscard]] sql::Result<void> gather();

private:
    explicit Store(sql::Connection connection) : connection_(std::move(connection)) {}
    sql::Connection connection_;
};

}  // namespace store
