/*
 * Wraps SQLite connections, statements and transactions, and returns failures as values. prepare()
 * lends out a compiled statement, either an idle one or a new one, and the statement's destructor
 * gives it back to its connection for the next use of the same text. A connection must therefore
 * outlive its statements and stay where it is while they are out. SQLite's own failures pass
 * through Connection::error(), which also notes a damaged database for the whole process.
 */
#include "base/sqlite.h"

#include <atomic>

namespace sql {

namespace {

// The most statements one connection keeps for reuse; those given back beyond that are finalized.
constexpr std::size_t idle_statements = 256;

// Shared by all connections, whatever thread they work on, and set until forget_damage().
std::atomic_bool damaged = false;

Error mismatch(const char* message) { return {SQLITE_MISMATCH, message}; }

}  // namespace

bool damage_found() { return damaged; }
void forget_damage() { damaged = false; }

// The source is left with null, so only one of the two gives the statement back.
Statement::Statement(Statement&& other) noexcept
    : owner_(other.owner_), statement_(std::exchange(other.statement_, nullptr)), key_(std::move(other.key_)) {}

Statement::~Statement() {
    if (statement_) owner_->give_back(statement_, std::move(key_));
}

Result<bool> Statement::step() {
    switch (const int code = sqlite3_step(statement_)) {
    case SQLITE_ROW: return true;
    case SQLITE_DONE: return false;
    default: return std::unexpected(owner_->error(code));
    }
}

bool Statement::is_null(int column) const { return sqlite3_column_type(statement_, column) == SQLITE_NULL; }

Result<std::int64_t> Statement::integer(int column) const {
    // The type is checked first because SQLite would convert silently: the text 'abc' would read
    // as 0.
    if (sqlite3_column_type(statement_, column) != SQLITE_INTEGER) return std::unexpected(mismatch("not an integer"));
    return sqlite3_column_int64(statement_, column);
}

Result<double> Statement::real(int column) const {
    const int type = sqlite3_column_type(statement_, column);
    if (type != SQLITE_FLOAT && type != SQLITE_INTEGER) return std::unexpected(mismatch("not a number"));
    return sqlite3_column_double(statement_, column);
}

// The view points into SQLite's memory and holds only until the statement steps again or is given
// back. Whoever needs the text longer calls text().
Result<std::string_view> Statement::view(int column) const {
    if (sqlite3_column_type(statement_, column) != SQLITE_TEXT) return std::unexpected(mismatch("not a text"));
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
    // The column is known to be a text, so a null pointer here can only mean that memory ran out.
    if (!text) return std::unexpected(Error{SQLITE_NOMEM, "out of memory"});
    return std::string_view(text, static_cast<std::size_t>(sqlite3_column_bytes(statement_, column)));
}

Result<std::string> Statement::text(int column) const {
    TRY_LET(const std::string_view text, view(column));
    return std::string(text);
}

Result<std::optional<std::int64_t>> Statement::optional_integer(int column) const {
    if (is_null(column)) return std::nullopt;
    return integer(column);
}

Result<std::optional<std::string>> Statement::optional_text(int column) const {
    if (is_null(column)) return std::nullopt;
    return text(column);
}

Result<void> Statement::read_column(int column, std::int64_t& value) const {
    // Without a type in front, TRY_LET assigns to the parameter, which keeps its old value on
    // failure.
    TRY_LET(value, integer(column));
    return {};
}
Result<void> Statement::read_column(int column, bool& value) const {
    TRY_LET(const std::int64_t number, integer(column));
    value = number != 0;
    return {};
}
Result<void> Statement::read_column(int column, double& value) const {
    TRY_LET(value, real(column));
    return {};
}
Result<void> Statement::read_column(int column, std::string& value) const {
    TRY_LET(value, text(column));
    return {};
}
Result<void> Statement::read_column(int column, Json& value) const {
    // Cleared first, so that a NULL column or a failure leaves JSON null and not the value of an
    // earlier row.
    value = Json();
    if (is_null(column)) return {};
    TRY_LET(const std::string_view written, view(column));
    auto parsed = Json::parse(written);
    if (!parsed) return std::unexpected(mismatch("not JSON"));
    value = std::move(*parsed);
    return {};
}

// The static is initialised at the first open only, before SQLite starts up; after that
// sqlite3_config() would be refused. Without SQLite's mutex, one connection must not be used by
// two threads at once.
Result<Connection> Connection::open(const std::filesystem::path& path, int flags) {
    // SQLite counts its memory under one lock, at which connections that read side by side would queue. Nobody asks.
    [[maybe_unused]] static const int uncounted = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
    sqlite3* handle = nullptr;
    const int code = sqlite3_open_v2(path.c_str(), &handle, flags | SQLITE_OPEN_NOMUTEX, nullptr);
    // SQLite usually hands out a handle even when opening fails. Wrapped before the check, it gets
    // closed on either path and can still supply the message.
    Connection connection(handle);
    if (code != SQLITE_OK) return std::unexpected(connection.error(code));
    return connection;
}

Result<Connection> Connection::open_own(const std::filesystem::path& path, int flags) {
    TRY_LET(Connection connection, open(path, flags));
    // Opening hardly touches the file, so a first read is needed to bring such failures to light.
    const auto read = connection.first_integer("PRAGMA schema_version");
    if (read) return connection;
    // A read-only connection can't take back what a killed process left half written, and the write-ahead log's index
    // needs a file, for which a full disk has no room. With the database locked for itself, SQLite keeps it in memory.
    const int code = read.error().code;
    // Any other error is left for the caller, who meets it at the next statement.
    if (code != SQLITE_READONLY && code != SQLITE_IOERR && code != SQLITE_FULL) return connection;
    TRY_LET(Connection alone, open(path, SQLITE_OPEN_READWRITE));
    // This must come before the first read, or SQLite would already have tried to set up the log's
    // index in a file.
    TRY(alone.run("PRAGMA locking_mode=EXCLUSIVE"));
    return alone;
}

Connection::Connection(Connection&& other) noexcept
    : handle_(std::exchange(other.handle_, nullptr)), idle_(std::move(other.idle_)) {
    // A moved-from container may still hold entries, and close() would finalize them a second
    // time. Statements still lent out keep pointing at the old object, so move a connection only
    // when none are.
    other.idle_.clear();
}

Connection& Connection::operator=(Connection&& other) noexcept {
    if (this != &other) {
        close();
        handle_ = std::exchange(other.handle_, nullptr);
        idle_ = std::move(other.idle_);
        other.idle_.clear();
    }
    return *this;
}

Connection::~Connection() { close(); }

std::filesystem::path Connection::file() const {
    const char* name = sqlite3_db_filename(handle_, "main");
    return name ? name : "";
}

void Connection::close() {
    // Idle statements go first, as sqlite3_close_v2() puts off the real closing while any are
    // left.
    for (auto& [text, statement] : idle_) sqlite3_finalize(statement);
    idle_.clear();
    if (handle_) sqlite3_close_v2(handle_);
    handle_ = nullptr;
}

// Runs several statements in a row and stops at the first failure; outside a transaction, those
// before it stay done.
Result<void> Connection::script(const std::string& sql) {
    const int code = sqlite3_exec(handle_, sql.c_str(), nullptr, nullptr, nullptr);
    if (code != SQLITE_OK) return std::unexpected(error(code));
    return {};
}

// Reads the connection's latest error, so it must be called before anything else uses the handle.
// SQLITE_CORRUPT_VTAB is 267, and 267 & 0xff is 11, the same as SQLITE_CORRUPT; the extended code
// keeps a damaged virtual table from counting as a damaged database. The returned code is the
// primary one, so callers can compare it directly with SQLITE_FULL and the like.
Error Connection::error(int code) const {
    const int exact = handle_ ? sqlite3_extended_errcode(handle_) : code;
    if (((code & 0xff) == SQLITE_CORRUPT && exact != SQLITE_CORRUPT_VTAB) || (code & 0xff) == SQLITE_NOTADB)
        damaged = true;
    const char* message = handle_ ? sqlite3_errmsg(handle_) : sqlite3_errstr(code);
    return {code & 0xff, message ? message : ""};
}

Result<Statement> Connection::prepare(std::string_view sql) {
    std::string key(sql);
    if (const auto found = idle_.find(key); found != idle_.end()) {
        sqlite3_stmt* statement = found->second;
        // Taken out while in use, so a second user of the same text gets a statement of its own.
        idle_.erase(found);
        return Statement(*this, statement, std::move(key));
    }
    sqlite3_stmt* statement = nullptr;
    const int code = sqlite3_prepare_v3(handle_, key.data(), static_cast<int>(key.size()), SQLITE_PREPARE_PERSISTENT,
                                        &statement, nullptr);
    if (code != SQLITE_OK) return std::unexpected(error(code));
    // SQLite reports success without a statement when the text holds only white space or comments.
    if (!statement) return std::unexpected(mismatch("empty statement"));
    return Statement(*this, statement, std::move(key));
}

// The reset ends a read that was left before its last row, and cleared bindings can't leak into
// the next use. If two statements of the same text were out, the second to return finds the place
// taken and is finalized.
void Connection::give_back(sqlite3_stmt* statement, std::string key) {
    sqlite3_reset(statement);
    sqlite3_clear_bindings(statement);
    if (idle_.size() >= idle_statements || !idle_.emplace(std::move(key), statement).second) {
        sqlite3_finalize(statement);
    }
}

// `index` is the number of parameters filled so far. SQLite counts them from 1, hence the
// increment before each use.
int Connection::bind(sqlite3_stmt* statement, int& index, const Value& value) {
    return std::visit([&](const auto& held) { return bind(statement, index, held); }, value);
}

// A list fills one parameter for each element: three values after index 2 go to 3, 4 and 5, and an
// empty list takes none.
int Connection::bind(sqlite3_stmt* statement, int& index, const std::vector<Value>& values) {
    for (const auto& value : values) {
        if (const int code = bind(statement, index, value); code != SQLITE_OK) return code;
    }
    return SQLITE_OK;
}

int Connection::bind(sqlite3_stmt* statement, int& index, Null) { return sqlite3_bind_null(statement, ++index); }

// A null pointer would bind NULL instead of an empty blob. SQLITE_TRANSIENT makes SQLite copy the
// bytes, which may be gone before the statement runs.
int Connection::bind(sqlite3_stmt* statement, int& index, Blob blob) {
    return sqlite3_bind_blob64(statement, ++index, blob.bytes.data() ? blob.bytes.data() : "", blob.bytes.size(),
                               SQLITE_TRANSIENT);
}

int Connection::bind(sqlite3_stmt* statement, int& index, double value) {
    return sqlite3_bind_double(statement, ++index, value);
}

int Connection::bind(sqlite3_stmt* statement, int& index, std::string_view value) {
    return sqlite3_bind_text64(statement, ++index, value.data() ? value.data() : "", value.size(), SQLITE_TRANSIENT,
                               SQLITE_UTF8);
}

int Connection::bind_integer(sqlite3_stmt* statement, int& index, std::int64_t value) {
    return sqlite3_bind_int64(statement, ++index, value);
}

// IMMEDIATE takes the write lock now, so a competing writer shows up here and not halfway through
// the work.
Result<Transaction> Transaction::begin_immediate(Connection& connection) {
    TRY(connection.run("BEGIN IMMEDIATE"));
    return Transaction(connection);
}

Transaction::~Transaction() {
    // A failed statement may have ended the transaction already; a failed COMMIT has not.
    if (connection_ && connection_->in_transaction()) (void)connection_->run("ROLLBACK");
}

Result<void> Transaction::commit() {
    TRY(connection_->run("COMMIT"));
    // Cleared only after success, so that the destructor rolls back when COMMIT fails. A second
    // commit() would find no connection.
    connection_ = nullptr;
    return {};
}

}  // namespace sql
