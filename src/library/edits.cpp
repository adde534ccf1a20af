/*
 * Checks titles and works out the next revision of an entity. A title is trimmed, counted and cut
 * in one pass over its UTF-8 bytes; a refusal comes back as an error value, and no table is
 * touched.
 */
#include "library/edits.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

namespace library {

Result<std::string> title(const Json& value) {
    const std::string_view text = value.text();
    const auto size = static_cast<std::int32_t>(text.size());
    // A begin that equals size means that only white space was seen so far.
    std::int32_t begin = size;
    std::int32_t end = 0;
    int characters = 0;
    int characters_to_end = 0;
    for (std::int32_t next = 0; next < size;) {
        const std::int32_t start = next;
        UChar32 character;
        U8_NEXT(text.data(), next, size, character);
        // Malformed bytes give a negative character. It counts as one that is not white, so it
        // stays in the title.
        const bool white = character >= 0 && u_isUWhiteSpace(character);
        if (begin == size && white) continue;
        if (begin == size) begin = start;
        ++characters;
        // White space inside counts only once something follows it: " a b " ends with begin 1, end
        // 4 and 3 characters.
        if (!white) {
            end = next;
            characters_to_end = characters;
        }
    }
    // An empty or all-white text has 0 here and returns, before end - begin could be negative.
    if (characters_to_end < 1 || characters_to_end > 255) {
        return std::unexpected(LibraryError::invalid("Введите название длиной до 255 символов."));
    }
    return std::string(text.substr(begin, end - begin));
}

Result<std::int64_t> next_revision(std::optional<std::int64_t> stored, std::string_view action) {
    if (action == "create") {
        if (stored) return std::unexpected(LibraryError::Conflict);
        return 1;
    }
    if (!stored) return std::unexpected(LibraryError::Missing);
    return *stored + 1;
}

}  // namespace library
