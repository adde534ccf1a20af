#pragma once

#include <sqlite3.h>

#include <cstdint>
#include <expected>
#include <filesystem>
#include <list>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <unordered_map>
#include <utility>
#include <variant>
#include <vector>

#include "base/json.h"
#include "base/members.h"
#include "base/result.h"

namespace sql {

// What SQLite answered. Layers turn it into their own error; the message is for the diagnostics log only.
struct Error {
    int code = SQLITE_ERROR;  // primary result code; SQLITE_MISMATCH also stands for an unexpected column or parameter
    std::string message;
};

template <typename T>
using Result = std::expected<T, Error>;

// Whether any statement of this process met a damaged database file. A damaged search index doesn't count: it is built
// anew from the rest.
bool damage_found();
void forget_damage();  // the file was replaced by a sound one

struct Null {};
struct Blob {
    std::string_view bytes;
};

// A value bound at run time, for statements whose parameters are put together in a list.
using Value = std::variant<Null, std::int64_t, double, std::string>;

// One prepared statement, borrowed from the connection's cache and given back when it goes out of scope.
// Column reads are strict: a column of another storage class is an error, never a silent 0 or "".
class Statement {
public:
    Statement(Statement&&) noexcept;
    Statement& operator=(Statement&&) = delete;
    ~Statement();

    [[nodiscard]] Result<bool> step();  // true: a row is there
    bool is_null(int column) const;
    [[nodiscard]] Result<std::int64_t> integer(int column) const;
    [[nodiscard]] Result<double> real(int column) const;  // also reads an integer
    [[nodiscard]] Result<std::string> text(int column) const;
    [[nodiscard]] Result<std::string_view> view(int column) const;  // a text that is gone after the next step
    [[nodiscard]] Result<std::optional<std::int64_t>> optional_integer(int column) const;
    [[nodiscard]] Result<std::optional<std::string>> optional_text(int column) const;
    // All columns of the row in order, as integers, bools, doubles, texts, Json (null for NULL) or optionals of them.
    template <typename... Columns>
    [[nodiscard]] Result<void> read(Columns&... columns) const {
        if (sqlite3_column_count(statement_) != sizeof...(Columns)) {
            return std::unexpected(Error{SQLITE_MISMATCH, "wrong number of columns"});
        }
        Result<void> result;
        int index = 0;
        ((result = result ? read_column(index++, columns) : std::move(result)), ...);
        return result;
    }
    // All columns of the row as one value: see Connection::rows.
    template <typename Row>
    [[nodiscard]] Result<void> read_row(Row& row) const {
        const auto read_all = [this](auto&... columns) { return read(columns...); };
        if constexpr (std::is_aggregate_v<Row>) {
            return std::apply(read_all, members::of(row));
        } else if constexpr (requires { std::tuple_size<Row>::value; }) {
            return std::apply(read_all, row);
        } else {
            return read(row);
        }
    }
    sqlite3_stmt* handle() const { return statement_; }

private:
    friend class Connection;
    Result<void> read_column(int column, std::int64_t& value) const;
    Result<void> read_column(int column, bool& value) const;
    Result<void> read_column(int column, double& value) const;
    Result<void> read_column(int column, std::string& value) const;
    Result<void> read_column(int column, Json& value) const;
    template <typename T>
    Result<void> read_column(int column, std::optional<T>& value) const {
        value.reset();
        if (is_null(column)) return {};
        return read_column(column, value.emplace());
    }
    Statement(class Connection& owner, sqlite3_stmt* statement, std::string key)
        : owner_(&owner), statement_(statement), key_(std::move(key)) {}
    class Connection* owner_;
    sqlite3_stmt* statement_;
    std::string key_;
};

template <typename... Columns>
using Row = std::conditional_t<sizeof...(Columns) == 1, std::tuple_element_t<0, std::tuple<Columns...>>,
                               std::tuple<Columns...>>;

// A database connection. Not thread-safe: whoever uses it holds the mutex that guards it, or has opened it for one
// thread alone.
class Connection {
public:
    [[nodiscard]] static Result<Connection> open(const std::filesystem::path& path,
                                                 int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE);
    // For the profile's own database, which no other process writes: it opens on a full disk and after any crash.
    [[nodiscard]] static Result<Connection> open_own(const std::filesystem::path& path,
                                                     int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE);
    Connection(Connection&&) noexcept;
    Connection& operator=(Connection&&) noexcept;
    ~Connection();

    std::filesystem::path file() const;  // empty for a database in memory

    // Runs every statement of a script.
    [[nodiscard]] Result<void> script(const std::string& sql);

    // Prepares (or takes from the cache) and binds ?1, ?2, … in order. Their number must match the statement's.
    // Bindable: integers, bool, double, text, Null, nullopt, optional, Blob, Value and one std::vector<Value>.
    template <typename... Values>
    [[nodiscard]] Result<Statement> query(std::string_view sql, const Values&... values) {
        TRY_LET(Statement statement, prepare(sql));
        int index = 0;
        int code = SQLITE_OK;
        ((code = code == SQLITE_OK ? bind(statement.handle(), index, values) : code), ...);
        if (code != SQLITE_OK) return std::unexpected(error(code));
        if (index != sqlite3_bind_parameter_count(statement.handle())) {
            return std::unexpected(Error{SQLITE_MISMATCH, "wrong number of parameters"});
        }
        return statement;
    }

    // Runs one writing statement to its end; answers the number of rows it changed.
    template <typename... Values>
    [[nodiscard]] Result<std::int64_t> run(std::string_view sql, const Values&... values) {
        TRY_LET(Statement statement, query(sql, values...));
        while (true) {
            TRY_LET(const bool row, statement.step());
            if (!row) return changes();
        }
    }

    // Every row, as a struct whose members are the columns in order, as a tuple, or as the value of the only column:
    // rows<Folder>(…), rows<std::string, std::int64_t>(…), rows<std::string>(…).
    template <typename... Columns, typename... Values>
    [[nodiscard]] Result<std::vector<Row<Columns...>>> rows(std::string_view sql, const Values&... values) {
        TRY_LET(Statement statement, query(sql, values...));
        std::vector<Row<Columns...>> result;
        while (true) {
            TRY_LET(const bool found, statement.step());
            if (!found) return result;
            TRY(statement.read_row(result.emplace_back()));
        }
    }
    // The first row, if there is one.
    template <typename... Columns, typename... Values>
    [[nodiscard]] Result<std::optional<Row<Columns...>>> row(std::string_view sql, const Values&... values) {
        TRY_LET(Statement statement, query(sql, values...));
        TRY_LET(const bool found, statement.step());
        std::optional<Row<Columns...>> result;
        if (found) TRY(statement.read_row(result.emplace()));
        return result;
    }

    // First column of the first row: none without a row.
    template <typename... Values>
    [[nodiscard]] Result<std::optional<std::int64_t>> first_integer(std::string_view sql, const Values&... values) {
        TRY_LET(Statement statement, query(sql, values...));
        TRY_LET(const bool row, statement.step());
        if (!row) return std::nullopt;
        return statement.optional_integer(0);
    }
    template <typename... Values>
    [[nodiscard]] Result<std::optional<std::string>> first_text(std::string_view sql, const Values&... values) {
        TRY_LET(Statement statement, query(sql, values...));
        TRY_LET(const bool row, statement.step());
        if (!row) return std::nullopt;
        return statement.optional_text(0);
    }

    std::int64_t changes() const { return sqlite3_changes64(handle_); }
    // By all statements so far: while it stays the same, so does what was read.
    std::int64_t total_changes() const { return sqlite3_total_changes64(handle_); }
    bool in_transaction() const { return sqlite3_get_autocommit(handle_) == 0; }
    sqlite3* handle() const { return handle_; }
    Error error(int code) const;

private:
    friend class Statement;
    explicit Connection(sqlite3* handle) : handle_(handle) {}
    [[nodiscard]] Result<Statement> prepare(std::string_view sql);
    void give_back(sqlite3_stmt* statement, std::string key);
    void close();

    static int bind(sqlite3_stmt* statement, int& index, const Value& value);
    static int bind(sqlite3_stmt* statement, int& index, const std::vector<Value>& values);
    static int bind(sqlite3_stmt* statement, int& index, Null);
    static int bind(sqlite3_stmt* statement, int& index, std::nullopt_t) { return bind(statement, index, Null{}); }
    static int bind(sqlite3_stmt* statement, int& index, Blob blob);
    static int bind(sqlite3_stmt* statement, int& index, double value);
    static int bind(sqlite3_stmt* statement, int& index, std::string_view value);
    static int bind(sqlite3_stmt* statement, int& index, const std::string& value) {
        return bind(statement, index, std::string_view(value));
    }
    static int bind(sqlite3_stmt* statement, int& index, const char* value) {
        return bind(statement, index, std::string_view(value));
    }
    static int bind_integer(sqlite3_stmt* statement, int& index, std::int64_t value);
    template <typename T>
    requires std::is_integral_v<T>
    static int bind(sqlite3_stmt* statement, int& index, T value) {
        return bind_integer(statement, index, static_cast<std::int64_t>(value));
    }
    template <typename T>
    static int bind(sqlite3_stmt* statement, int& index, const std::optional<T>& value) {
        return value ? bind(statement, index, *value) : bind(statement, index, Null{});
    }

    sqlite3* handle_ = nullptr;
    // Idle statements by their text. A statement in use is taken out, so the same text can run twice at once.
    std::unordered_map<std::string, sqlite3_stmt*> idle_;
};

// BEGIN IMMEDIATE, so the write lock is held before the first read. Leaving the scope without commit() rolls back.
// Functions that write take a Transaction&: forgetting one does not compile.
class Transaction {
public:
    [[nodiscard]] static Result<Transaction> begin_immediate(Connection& connection);
    Transaction(Transaction&& other) noexcept : connection_(std::exchange(other.connection_, nullptr)) {}
    Transaction& operator=(Transaction&&) = delete;
    ~Transaction();

    [[nodiscard]] Result<void> commit();

    Connection& connection() const { return *connection_; }
    Connection* operator->() const { return connection_; }

private:
    explicit Transaction(Connection& connection) : connection_(&connection) {}
    Connection* connection_;
};

}  // namespace sql
