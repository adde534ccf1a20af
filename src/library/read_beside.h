#pragma once

#include <future>
#include <utility>

#include "base/sqlite.h"

namespace library {

// Begins `read(connection)` in a thread of its own, for a command that reads for long; calling what this answers waits
// for the result. What somebody writes meanwhile may be in one reading and not yet in another: the interface hears of
// every change and asks again. `read` has to hold its values: it may outlive a caller that fails.
template <typename Read>
auto read_beside(sql::Connection& connection, Read read) {
    using Answer = decltype(read(connection));
    auto reading = std::async(std::launch::async, [file = connection.file(), read]() -> Answer {
        TRY_LET(auto beside, sql::Connection::open(file, SQLITE_OPEN_READONLY));
        return read(beside);
    });
    return [&connection, read = std::move(read), reading = std::move(reading)]() mutable -> Answer {
        Answer answer = reading.get();
        return answer ? std::move(answer) : read(connection);  // a full disk leaves the file to one connection
    };
}

}  // namespace library
