#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

namespace library {

// Lists that go to the interface as they come from the database. Reading thousands of rows into values only to write
// them out again would take most of the time.
class WrittenList {
public:
    void add(std::string_view json) {
        text_ += text_.empty() ? '[' : ',';
        text_ += json;
    }
    template <typename... Values>
    [[nodiscard]] Result<void> add_rows(sql::Connection& connection, std::string_view sql, const Values&... values) {
        TRY_LET(auto statement, connection.query(sql, values...));
        while (true) {
            TRY_LET(const bool row, statement.step());
            if (!row) return {};
            TRY_LET(const std::string text, statement.text(0));
            add(text);
        }
    }
    bool empty() const { return text_.empty(); }
    std::string text() && { return text_.empty() ? "[]" : std::move(text_) + "]"; }
    Json json() && { return Json::verbatim(std::move(*this).text()); }

private:
    std::string text_;
};

}  // namespace library
