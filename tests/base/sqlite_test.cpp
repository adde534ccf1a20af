/*
 * Runs queries on an in-memory database and checks how rows become structs, tuples and single
 * values, and which mismatches fail instead of being converted.
 */
#include "base/sqlite.h"

#include <gtest/gtest.h>

namespace {

// Columns fill the fields in this order. NULL needs an optional field or a Json, where it becomes
// null.
struct Book {
    std::string title;
    std::optional<std::int64_t> pages;
    std::optional<std::string> note;
    Json authors;
    bool lent = false;
    double weight = 0;
};

}  // namespace

TEST(Sqlite, ReadsRowsIntoTheirTypesAndRefusesOthers) {
    auto connection = sql::Connection::open(":memory:").value();
    const auto books = connection
                           .rows<Book>("SELECT 'Азбука',?,NULL,'[\"Л\"]',1,2"
                                       " UNION ALL SELECT 'Ноты',NULL,'','7',0,0.5 UNION ALL SELECT '',1,'',NULL,0,0",
                                       96)
                           .value();
    ASSERT_EQ(books.size(), 3u);
    EXPECT_EQ(books[0].title, "Азбука");
    EXPECT_EQ(books[0].pages, 96);
    EXPECT_EQ(books[0].note, std::nullopt);
    EXPECT_EQ(books[0].authors, Json::array({"Л"}));
    EXPECT_TRUE(books[0].lent);
    EXPECT_EQ(books[0].weight, 2);
    EXPECT_EQ(books[1].pages, std::nullopt);
    EXPECT_EQ(books[1].note, "");
    EXPECT_EQ(books[1].weight, 0.5);
    EXPECT_TRUE(books[2].authors.is_null());

    using Pair = std::tuple<std::string, std::int64_t>;
    EXPECT_EQ((connection.row<std::string, std::int64_t>("SELECT 'а',1").value()), Pair("а", 1));
    // No row is a success without a value, unlike a query that fails.
    EXPECT_EQ(connection.row<std::string>("SELECT 'а' WHERE 0").value(), std::nullopt);

    // In turn: a number for text, NULL for a plain string, text for a number, a column too few and
    // one too many.
    for (const char* sql : {"SELECT 1,1", "SELECT NULL,1", "SELECT 'а','1'", "SELECT 'а'", "SELECT 'а',1,1"}) {
        EXPECT_FALSE((connection.rows<std::string, std::int64_t>(sql))) << sql;
    }
    // Text read into a Json has to parse.
    EXPECT_FALSE(connection.row<Json>("SELECT '{'"));
}
