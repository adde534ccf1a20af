/*
 * Turns the text of one snapshot entry into a checked SnapshotEntry. read() has to come first,
 * since it fills the kind, id and record that the other two methods work on. read_packages() then
 * verifies the learning packages and keeps a card's quizzes, and count_images() collects image
 * sizes across entries.
 */
#include "library/downloads/snapshot_entry.h"

#include <set>

#include "base/identifier.h"
#include "store/fingerprint.h"

namespace library::downloads {

namespace {
constexpr auto malformed = LibraryError(LibraryError::Storage);

// A kind not named here, such as a deck, may carry no package, so one that does is refused.
bool may_carry(std::string_view kind, std::string_view purpose) {
    if (kind == "card") return purpose == "card_quiz";
    return kind == "route" && (purpose == "route_test" || purpose == "diagnostic");
}
}  // namespace

Result<SnapshotEntry> SnapshotEntry::read(std::string_view text) {
    SnapshotEntry entry;
    TRY_LET(entry.record, Json::parse(text));
    entry.kind = entry.record["kind"].text();
    entry.id = entry.record["id"].text();
    entry.deck = entry.record["deckId"].text();
    const auto revision = entry.record["revision"].integer();
    // Revision 0 is valid; a missing or negative one is not. The kind isn't checked here.
    if (!valid_id(entry.id) || entry.record["projectionVersion"] != Json(1) ||
        entry.record["action"].text() != "upsert" || !revision || *revision < 0) {
        return std::unexpected(malformed);
    }
    entry.revision = *revision;
    return entry;
}

Result<std::int64_t> SnapshotEntry::read_packages() {
    std::set<std::string, std::less<>> purposes;
    const Json::Array none;
    const Json::Array* packages = data()["packages"].items();
    // An entry without a package list is treated like one with an empty list.
    for (const Json& package : packages ? *packages : none) {
        const std::string_view text = package["payload"].text();
        const std::string_view purpose = package["purpose"].text();
        TRY_LET(const Json payload, Json::parse(text));
        // The checksum is taken over the payload text as it came, because writing the parsed JSON
        // out again could give other bytes. The last condition records the purpose and refuses a
        // second package with the same one.
        if (package["schemaVersion"] != Json(1) || payload["schema_version"] != Json(1) ||
            payload["purpose"] != Json(purpose) || package["checksum"] != Json(store::fingerprint(text)) ||
            !may_carry(kind, purpose) || !purposes.emplace(purpose).second) {
            return std::unexpected(malformed);
        }
        if (kind == "card") {
            if (payload["cardId"] != Json(id)) return std::unexpected(malformed);
            quizzes = payload["quizzes"];
        }
    }
    // A card must have its quiz package, so its answer is 1. A route may come without any and
    // answers 0, 1 or 2.
    if (kind == "card" && purposes.empty()) return std::unexpected(malformed);
    return static_cast<std::int64_t>(purposes.size());
}

Result<void> SnapshotEntry::count_images(std::map<std::string, std::uint64_t>& images) const {
    const Json::Array* references = data()["assetRefs"].items();
    if (!references) return {};
    for (const Json& reference : *references) {
        const auto bytes = reference["byteCount"].unsigned_integer();
        if (!bytes) return std::unexpected(malformed);
        // Keyed by hash, so an image that several entries share counts once in a total; the size
        // read last stands.
        images[std::string(reference["bytesHash"].text())] = *bytes;
    }
    return {};
}

}  // namespace library::downloads
