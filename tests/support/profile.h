#pragma once

#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <ostream>
#include <stdexcept>
#include <string>

#include "library/context.h"
#include "library/library.h"
#include "store/store.h"

// How a failed expectation shows a value.
inline void PrintTo(const Json& value, std::ostream* out) { *out << value.dump(); }

namespace test {

// An empty directory that goes with the test.
class TemporaryDirectory {
public:
    explicit TemporaryDirectory(const std::filesystem::path& parent = std::filesystem::temp_directory_path()) {
        std::string name = (parent / "sorvela-test-XXXXXX").string();
        if (!mkdtemp(name.data())) throw std::runtime_error("no temporary directory");
        path_ = name;
    }
    ~TemporaryDirectory() {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }
    TemporaryDirectory(const TemporaryDirectory&) = delete;
    TemporaryDirectory& operator=(const TemporaryDirectory&) = delete;

    const std::filesystem::path& path() const { return path_; }
    operator const std::filesystem::path&() const { return path_; }

private:
    std::filesystem::path path_;
};

// The value of a result that must not fail.
template <typename Value, typename Error>
Value must(std::expected<Value, Error> result) {
    if (!result) {
        if constexpr (requires { result.error().debug_text(); }) {
            throw std::runtime_error("unexpected failure: " + result.error().debug_text());
        } else if constexpr (requires { result.error().message; }) {
            throw std::runtime_error("unexpected failure: " + result.error().message);
        } else {
            throw std::runtime_error("unexpected failure");
        }
    }
    if constexpr (!std::is_void_v<Value>) return std::move(*result);
}

// JSON written with ' in place of ", so that test data stays readable.
inline Json json(std::string text) {
    for (char& c : text) {
        if (c == '\'') c = '"';
    }
    return must(Json::parse(text));
}

// "01ARZ3NDEKTSV4RRFFQ69G5" and three characters: ids that can be told apart at a glance.
inline std::string id(const std::string& end) { return "01ARZ3NDEKTSV4RRFFQ69G5" + end; }

// A fresh profile on disk, opened as the application opens it, with the installation's workspace.
struct Profile {
    TemporaryDirectory directory;
    store::Store store = must(store::Store::open(directory));
    std::string installation_id = must(store.installation_id());
    std::int64_t scope =
        must(library::ensure_workspace(store.connection(), library::installation_user, installation_id));
    std::int64_t now = 1'750'000'000;  // move it freely

    sql::Connection& connection() { return store.connection(); }

    // What a command of the installation profile runs with, but without limits.
    library::Context context() const {
        library::Context context;
        context.user_id = library::installation_user;
        context.workspace_id = installation_id;
        context.current_time = now;
        context.can_edit = true;
        return context;
    }
    // Another workspace, like that of a signed-in account.
    library::Context account(const std::string& user = "user", const std::string& workspace = "workspace") const {
        library::Context context = this->context();
        context.user_id = user;
        context.workspace_id = workspace;
        context.account = library::Context::Account{"device", {}, now};
        return context;
    }

    // Closes the database and opens it again, as a restart of the program does.
    void reopen() {
        { const store::Store closed = std::move(store); }
        store = must(store::Store::open(directory));
    }

    template <typename... Values>
    void run(std::string_view sql, const Values&... values) {
        must(connection().run(sql, values...));
    }
    template <typename... Values>
    std::int64_t integer(std::string_view sql, const Values&... values) {
        return must(connection().first_integer(sql, values...)).value_or(0);
    }
    template <typename... Values>
    std::string text(std::string_view sql, const Values&... values) {
        return must(connection().first_text(sql, values...)).value_or("");
    }
};

}  // namespace test
