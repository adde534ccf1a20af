#include "library/library.h"

namespace library {

// The built-in deck is a deck archive: installing it needs the archive import, which is still to come.
Result<void> Library::install_onboarding(sql::Connection&, const Context&) { return {}; }

Result<void> Library::exclude_installer_deck(sql::Connection&, const Context&, std::int64_t, const std::string&) {
    return std::unexpected(LibraryError::Missing);
}

}  // namespace library
