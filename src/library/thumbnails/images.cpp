#include "library/library.h"

namespace library {

Result<Json> Library::thumbnails(sql::Connection&, std::int64_t, std::uint64_t, const thumbnails::Command&) {
    return std::unexpected(LibraryError::Missing);
}

Result<std::vector<Json>> Library::pending_thumbnails(sql::Connection&, std::int64_t, const std::string&) const {
    return {};
}

}  // namespace library
