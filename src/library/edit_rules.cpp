/*
 * Turns a received JSON change into an Edit and holds two checks for whoever applies it: one for
 * titles, one for revisions. Both checks answer a refusal as an error value and write to no table,
 * so they can run before the first write.
 */
#include "library/edit_rules.h"

#include "base/text.h"
#include "store/fingerprint.h"

namespace library {

// The hash needs the received text before the move into content empties it. Members are
// initialised in the order of their declaration, so content has to stay behind request_hash in the
// struct.
Edit::Edit(Json received)
    : kind(received["kind"].text()), action(received["action"].text()), id(received["id"].text()),
      expected_revision(received["expectedLocalRevision"].integer()), request_hash(store::fingerprint(received.dump())),
      content(std::move(received)) {
    if (const std::string* program = content["programParticipationId"].string()) participation = *program;
}

Result<std::string> title(const Json& value) {
    const std::string_view trimmed = text::trimmed(value.text());
    if (trimmed.empty() || text::length(trimmed) > 255) {
        return std::unexpected(LibraryError::invalid("Введите название длиной до 255 символов."));
    }
    return std::string(trimmed);
}

// A stored 4 becomes 5, for a deletion too.
Result<std::int64_t> next_revision(std::optional<std::int64_t> stored, std::string_view action) {
    if (action == "create") {
        if (stored) return std::unexpected(LibraryError::Conflict);
        return 1;
    }
    if (!stored) return std::unexpected(LibraryError::Missing);
    return *stored + 1;
}

}  // namespace library
