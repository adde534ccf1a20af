/*
 * Copies the profile before its schema changes, and answers what start-up asks about the database
 * and its copies. checkpoint_before_migration compares the stored schema with the number of known
 * migrations; for an older one it makes a folder, which fill_checkpoint fills with the database,
 * the images and a manifest. The copy counts once the marker `latest` names it, after verify has
 * read everything back. lookup turns a marker into a path again, for compare as for a restore.
 * Between runs the state lies in these files alone.
 */
#include <sqlite3.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <fstream>
#include <functional>
#include <sstream>
#include <thread>

#include "base/identifier.h"
#include "files/staged_file.h"
#include "recovery/internal.h"
#include "store/migrations.h"

namespace recovery {
namespace {

namespace fs = std::filesystem;

constexpr const char* unverified_database = "Unverified SQLite checkpoint";

Result<sql::Connection> read_database(const fs::path& file) {
    TRY_LET(auto connection, sql::Connection::open_own(file, SQLITE_OPEN_READONLY));
    // A lock held by another connection is waited for, up to 5 seconds, before a statement fails.
    sqlite3_busy_timeout(connection.handle(), 5000);
    return connection;
}

Result<std::uint64_t> schema_version(sql::Connection& connection) {
    TRY_LET(const auto version, connection.first_integer("PRAGMA user_version"));
    // A negative number must not reach the cast: -1 would become 18446744073709551615 and pass for
    // a newer schema.
    if (!version || *version < 0) return std::unexpected("Invalid schema version");
    return static_cast<std::uint64_t>(*version);
}

Result<std::uint64_t> stored_schema(const fs::path& database) {
    TRY_LET(auto connection, read_database(database));
    return schema_version(connection);
}

Result<std::string> read_text(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) return std::unexpected(Error::system());
    std::ostringstream text;
    text << file.rdbuf();
    return text.str();
}

// Through SQLite and not as a file: the newest changes may still be in the write-ahead log.
Result<void> back_up(sql::Connection& source, const fs::path& target) {
    TRY_LET(auto copy, sql::Connection::open(target));
    sqlite3_backup* backup = sqlite3_backup_init(copy.handle(), "main", source.handle(), "main");
    // SQLite records a backup's failure in the target's connection, so the error is read there.
    if (!backup) return std::unexpected(copy.error(sqlite3_errcode(copy.handle())));
    int code = SQLITE_OK;
    // Busy and locked pass by themselves, so the step is repeated; any other code ends the loop. A
    // step takes 128 pages, 512 KiB with pages of 4096 bytes, and the pause lets other connections
    // reach the source.
    while (code == SQLITE_OK || code == SQLITE_BUSY || code == SQLITE_LOCKED) {
        code = sqlite3_backup_step(backup, 128);
        if (code != SQLITE_DONE) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    // Frees the backup whatever came of it, hence before either code is looked at.
    const int finished = sqlite3_backup_finish(backup);
    if (code != SQLITE_DONE) return std::unexpected(copy.error(code));
    if (finished != SQLITE_OK) return std::unexpected(copy.error(finished));
    // So that no log file belongs to the copy.
    TRY(copy.script("PRAGMA journal_mode = DELETE"));
    return {};
}

// The order matters: the manifest is written when all it lists is there, and the markers follow
// when verify has agreed. An interruption before that leaves `latest` on the former copy.
Result<void> fill_checkpoint(const fs::path& data, const fs::path& checkpoint, sql::Connection& source,
                             std::uint64_t schema) {
    const fs::path database = checkpoint / "session.sqlite3";
    TRY(back_up(source, database));
    TRY(sync_file(database));
    Manifest manifest{schema, {}, {}};
    // Taken after back_up has closed the copy, since its change of the journal mode may still
    // rewrite the file.
    TRY_LET(manifest.database_hash, hash(database));
    TRY_LET(manifest.assets, copy_assets(data, checkpoint, Assets::Verified));
    TRY(atomic_write(checkpoint / "manifest.json", manifest.text()));
    TRY(verify(checkpoint));
    const std::string name = checkpoint.filename();
    TRY(atomic_write(marker(data, "latest"), name));
    return atomic_write(marker(data, "awaiting-start"), name);
}

// A young profile lies in its write-ahead log alone: without that file, what is left looks like a new one.
bool blank(const fs::path& database) {
    // Just long enough for the version, bytes 60 to 63. A file that is shorter or can't be read is
    // not blank.
    std::array<char, 64> header{};
    std::ifstream file(database, std::ios::binary);
    // The last four bytes are the schema's version, unless the log has a newer one.
    if (!file.read(header.data(), header.size()) || std::any_of(header.begin() + 60, header.end(), std::identity()))
        return false;
    // Asked through SQLite, which reads the log too: with the log in place a migrated profile
    // answers more than 0. If the question fails, the file doesn't count as blank.
    const auto schema = stored_schema(database);
    return schema && *schema == 0;
}

}  // namespace

std::string Manifest::text() const {
    Json::Array names(assets.begin(), assets.end());
    return JsonRecord().add("schema", schema).add("database_hash", database_hash).add("assets", names).text();
}

// Checks the form alone; whether the names may become paths and the hashes are right is for verify
// to find out. A key given twice is refused, as it would leave open which value holds.
Result<Manifest> Manifest::parse(std::string_view text) {
    const auto value = Json::parse(text, Json::RepeatedKeys::Refuse);
    if (!value) return std::unexpected(value.error().message);
    const auto schema = (*value)["schema"].unsigned_integer();
    const std::string* database_hash = (*value)["database_hash"].string();
    const Json::Array* assets = (*value)["assets"].items();
    if (!schema || !database_hash || !assets) return std::unexpected("invalid struct Manifest");
    Manifest manifest{*schema, *database_hash, {}};
    for (const Json& name : *assets) {
        if (!name.is_string()) return std::unexpected("invalid struct Manifest");
        manifest.assets.push_back(*name.string());
    }
    return manifest;
}

Result<fs::path> snapshot_directory(const fs::path& data, std::string_view prefix) {
    const fs::path root = data / "migration-recovery-v1";
    std::error_code error;
    fs::create_directories(root, error);
    if (error) return std::unexpected(Error::system(error.value()));
    // Each new folder's entry is flushed in its parent, or a power cut could take the folder along
    // with the copy in it.
    TRY(files::sync_directory(data));
    fs::path directory = root / (std::string(prefix) + "-" + library::new_operation_id());
    // Unlike create_directories, mkdir fails on a folder that exists, so two copies never mix.
    if (::mkdir(directory.c_str(), 0777) != 0) return std::unexpected(Error::system());
    TRY(files::sync_directory(root));
    return directory;
}

Result<fs::path> lookup(const fs::path& data, std::string_view marker_name) {
    TRY_LET(const std::string name, read_text(marker(data, marker_name)));
    constexpr std::string_view prefix = "before-";
    // substr throws when it starts beyond the end, hence the minimum: the name `abc` gives an
    // empty id, which is refused below. A valid name has 7 + 36 = 43 characters, without a line
    // break.
    const std::string_view id = std::string_view(name).substr(std::min(prefix.size(), name.size()));
    // Only the exact form that was written: the name becomes a path.
    const bool canonical = name.starts_with(prefix) && id.size() == 36 && library::valid_operation_id(id) &&
                           id.find_first_of("ABCDEF") == std::string_view::npos;
    if (!canonical) return std::unexpected("Invalid checkpoint identifier");
    return data / "migration-recovery-v1" / name;
}

// Trusts the manifest only as far as the files bear it out: schema, integrity and hash of the
// database, then each image against its own name. One image that fails refuses the whole copy.
Result<Manifest> verify(const fs::path& checkpoint) {
    TRY_LET(const std::string text, read_text(checkpoint / "manifest.json"));
    TRY_LET(Manifest manifest, Manifest::parse(text));
    const fs::path database = checkpoint / "session.sqlite3";
    {
        // The block closes the connection before the file is hashed.
        TRY_LET(auto connection, read_database(database));
        TRY_LET(const std::uint64_t schema, schema_version(connection));
        TRY_LET(const auto integrity, connection.first_text("PRAGMA integrity_check"));
        if (integrity != "ok" || schema != manifest.schema) return std::unexpected(unverified_database);
    }
    TRY_LET(const std::string database_hash, hash(database));
    if (database_hash != manifest.database_hash) return std::unexpected(unverified_database);
    for (const std::string& name : manifest.assets) {
        // Checked before it becomes a path.
        if (name.size() != 64 || name.find_first_not_of("0123456789abcdef") != std::string::npos) {
            return std::unexpected("Unverified checkpoint asset");
        }
        TRY_LET(const std::string asset_hash, hash(checkpoint / "assets-v1" / name));
        if (asset_hash != name) return std::unexpected("Unverified checkpoint asset");
    }
    return manifest;
}

// Two questions: is the database without content, and did a profile exist here? A missing, empty
// or blank database alone is a new profile and answers false.
bool database_missing(const fs::path& data) {
    const fs::path database = data / "session.sqlite3";
    std::error_code error;
    const bool gone = !fs::exists(database, error) && !error;
    // Any doubt means that the database is there: if its size can't be read, blank can't read it
    // either and answers false.
    if (!gone && (fs::file_size(database, error) != 0 || error) && !blank(database)) return false;
    const auto filled = [](const fs::path& folder) {
        std::error_code absent;
        return !fs::is_empty(folder, absent) && !absent;
    };
    return filled(data / "assets-v1") || has_checkpoint(data);
}

bool database_damaged(const fs::path& data) {
    auto connection = sql::Connection::open(data / "session.sqlite3", SQLITE_OPEN_READONLY);
    // A database that can't be opened is not called damaged; the reason may lie elsewhere, such as
    // in its permissions.
    if (!connection) return false;
    const auto findings = connection->rows<std::string>("PRAGMA quick_check");
    if (!findings) {
        // SQLITE_ERROR: the check itself fails on a text that an index computes with.
        const int code = findings.error().code;
        return code == SQLITE_ERROR || code == SQLITE_CORRUPT || code == SQLITE_NOTADB || code == SQLITE_IOERR;
    }
    // A sound database gives the single row `ok`. Findings that name FTS5 are passed over, so one
    // about the search index alone answers false.
    return std::any_of(findings->begin(), findings->end(), [](const std::string& finding) {
        return finding != "ok" && finding.find("FTS5") == std::string::npos;
    });
}

bool database_newer(const fs::path& data) {
    const auto schema = stored_schema(data / "session.sqlite3");
    // The schema's version is the number of migrations applied: with 5 known, 6 is newer and 5 is
    // not. An unreadable version answers false.
    return schema && *schema > store::migrations().size();
}

std::optional<Comparison> compare(const fs::path& data) {
    const auto checkpoint = lookup(data, "latest");
    if (!checkpoint) return std::nullopt;
    std::error_code error;
    // The manifest is written last of the copy's contents, so its time stands for the copy's.
    const auto written = fs::last_write_time(*checkpoint / "manifest.json", error);
    if (error) return std::nullopt;
    const auto count = [](const fs::path& file) -> std::optional<Comparison::Contents> {
        std::error_code absent;
        if (!fs::exists(file, absent)) return std::nullopt;
        auto connection = read_database(file);
        if (!connection) return std::nullopt;
        // Both counts share this condition. With own decks of 3 and 4 cards and a deck of 10 that
        // has an installer_digest, they give 2 decks and 7 cards.
        const std::string own = " FROM local_decks WHERE installer_digest IS NULL AND kind='deck'";
        const auto decks = connection->first_integer("SELECT count(*)" + own);
        const auto cards = connection->first_integer(
            "SELECT count(*) FROM local_cards WHERE (scope,deck_id) IN (SELECT scope,id" + own + ")");
        if (!decks || !cards) return std::nullopt;
        return Comparison::Contents{decks->value_or(0), cards->value_or(0)};
    };
    return Comparison{std::chrono::file_clock::to_sys(written), count(*checkpoint / "session.sqlite3"),
                      count(data / "session.sqlite3")};
}

Result<void> checkpoint_before_migration(const fs::path& data) {
    const fs::path database = data / "session.sqlite3";
    std::error_code error;
    // Comes before the test for existence, which would take a lost database for a new profile and
    // let an empty one be created.
    if (database_missing(data)) return std::unexpected("No database beside images or copies");
    const bool exists = fs::exists(database, error);
    if (error) return std::unexpected(Error::system(error.value()));
    if (!exists) return {};

    TRY_LET(auto source, read_database(database));
    TRY_LET(const std::uint64_t schema, schema_version(source));
    const std::uint64_t current = store::migrations().size();
    // With 5 known migrations, schema 6 is refused here, 5 needs no copy, and 3 is copied.
    if (schema > current) return std::unexpected("Схема профиля создана более новой версией приложения.");
    if (schema == current) return {};

    TRY_LET(const fs::path checkpoint, snapshot_directory(data, "before"));
    auto filled = fill_checkpoint(data, checkpoint, source, schema);
    // Without a manifest the folder is a fragment and goes. With one it stays, even if verify or a
    // marker failed, and the error is still returned.
    if (!filled && !fs::is_regular_file(checkpoint / "manifest.json", error)) fs::remove_all(checkpoint, error);
    return filled;
}

// Looks for the marker alone; whether the copy behind it is intact, verify tells.
bool has_checkpoint(const fs::path& data) {
    std::error_code error;
    return fs::is_regular_file(marker(data, "latest"), error);
}

bool awaiting_start(const fs::path& data) {
    std::error_code error;
    return fs::is_regular_file(marker(data, "awaiting-start"), error);
}

// May be called again without harm, as a marker that is already gone counts as success; a repeated
// restore relies on this.
Result<void> mark_started(const fs::path& data) { return remove_if_present(marker(data, "awaiting-start")); }

}  // namespace recovery
