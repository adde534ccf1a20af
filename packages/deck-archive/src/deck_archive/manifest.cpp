/*
 * Checks the deck, route, publication and source data of an archive. The deck and publication
 * functions refuse bad values and build a new object from a fixed list of members, so that unknown
 * ones are left behind; `source_metadata` drops what doesn't fit instead of refusing.
 * `validate_routes` changes nothing. Routes and preview cards are checked against the set of card
 * keys, so the caller must have gathered that set first.
 */
#include "deck_archive/manifest.h"

#include <algorithm>

#include "base/text.h"
#include "deck_archive/contents.h"

namespace deck_archive::contents {

namespace {

// The minimum of 0 lets an empty or blank text pass, as null does.
bool optional_text(const Json& value, std::size_t max) { return value.is_null() || valid_text(value, 0, max); }

// A missing member stays missing in the copy, but one that is present is copied whatever its
// value, null included.
Json keep(const Json& value, std::initializer_list<const char*> keys) {
    Json kept = Json::object();
    for (const char* key : keys) {
        if (const Json* member = value.find(key)) kept.set(key, *member);
    }
    return kept;
}

// The deck line's identifier, which travels in either letter case; none when it isn't one.
std::string line_id(const Json& value) {
    std::string id(text::trimmed(value.text()));
    for (char& c : id) {
        if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
    }
    // 26 digits of 5 bits hold 130 bits, two more than an identifier of 128, so the first digit
    // can't be above 7. The alphabet leaves out I, L, O and U.
    const bool valid = id.size() == 26 && id[0] >= '0' && id[0] <= '7' &&
                       id.find_first_not_of("0123456789ABCDEFGHJKMNPQRSTVWXYZ") == std::string::npos;
    // `normalize_deck` takes the empty text as a refusal.
    return valid ? id : "";
}

// Null passes, so a caller that needs a value must test for it separately.
bool one_of(const Json& value, std::initializer_list<std::string_view> choices) {
    return value.is_null() || (value.is_string() && std::ranges::find(choices, value.text()) != choices.end());
}

// A card may stand in one section of the route only.
bool valid_section(const Json& section, const Keys& cards, std::set<std::string_view>& used) {
    const Json& listed = section["cards"];
    if (!valid_text(section["title"], 1, 160) || !optional_text(section["description"], 1'000)) return false;
    if (listed.is_null()) return true;
    return listed.items() && std::ranges::all_of(*listed.items(), [&](const Json& card) {
               // `insert` reports false for a card seen before. The caller shares `used` among the
               // sections of one route, so a repeat in another section fails as well.
               return card.is_string() && cards.contains(card.text()) && used.insert(card.text()).second;
           });
}

bool valid_route(const Json& route, const Keys& cards) {
    if (!valid_text(route["title"], 1, 160) || !one_of(route["quizPolicy"], {"optional", "disabled", "required"})) {
        return false;
    }
    // Cards outside the sections, as default routes list them.
    const Json& unsectioned = route["cards"];
    // These cards must exist but don't enter `used`, so one of them may also stand in a section.
    if (!unsectioned.is_null() &&
        (!unsectioned.items() || !std::ranges::all_of(*unsectioned.items(), [&](const Json& card) {
            return card.is_string() && cards.contains(card.text());
        }))) {
        return false;
    }

    const Json& sections = route["sections"];
    if (sections.is_null()) return true;
    // Made anew for each route: section keys must differ within a route, while two routes may
    // share one.
    std::set<std::string_view> keys;
    std::set<std::string_view> used;
    return sections.items() && sections.items()->size() <= 200 &&
           std::ranges::all_of(*sections.items(), [&](const Json& section) {
               return valid_key(section["key"].text()) && keys.insert(section["key"].text()).second &&
                      valid_section(section, cards, used);
           });
}

}  // namespace

Result<Json> normalize_deck(const Json& deck) {
    const std::string line = line_id(deck["lineId"]);
    const Json& outcomes = deck["learningOutcomes"];
    const bool valid_outcomes =
        outcomes.is_null() ||
        (outcomes.items() && outcomes.items()->size() <= 10 &&
         std::ranges::all_of(*outcomes.items(), [](const Json& outcome) { return valid_text(outcome, 1, 240); }));
    // The title needs two characters besides white space around it, where routes and sections need
    // one.
    if (line.empty() || !valid_text(deck["title"], 2, 160) ||
        !(deck["versionLabel"].is_null() || valid_text(deck["versionLabel"], 1, 64)) ||
        !optional_text(deck["description"], 2'000) || !optional_text(deck["fullDescription"], 12'000) ||
        !optional_text(deck["aiDescription"], 2'000) || !(deck["key"].is_null() || valid_key(deck["key"].text())) ||
        !valid_outcomes ||
        !one_of(deck["materialMaturityStatus"], {"draft", "editor_reviewed", "user_approved", "expert_reviewed"})) {
        return std::unexpected(Error::InvalidMetadata);
    }

    Json normal = keep(deck, {"title", "versionLabel", "description", "fullDescription", "key", "learningOutcomes",
                              "materialMaturityStatus", "requirements", "language"});
    // Stores the trimmed, upper-case form, so both letter cases of an identifier end up equal.
    normal.set("lineId", line);
    // `one_of` accepts null and `keep` may have copied it; this makes null and missing the same.
    if (normal["materialMaturityStatus"].is_null()) normal.erase("materialMaturityStatus");
    // Left out of the list above because a blank text is valid but isn't carried over.
    if (!text::trimmed(deck["aiDescription"].text()).empty()) normal.set("aiDescription", deck["aiDescription"]);
    return normal;
}

Json source_metadata(const Json& source) {
    Json kept = Json::object();
    for (const char* key : {"app", "appVersion"}) {
        if (valid_text(source[key], 1, 255)) kept.set(key, source[key]);
    }
    // With nothing usable left the answer is null, which stands for no source.
    return kept.members()->empty() ? Json() : kept;
}

Result<Json> publication_metadata(const Json& publication, const Keys& cards) {
    if (publication.is_null()) return Json();
    bool valid = publication.is_object() && optional_text(publication["seoTitle"], 70) &&
                 optional_text(publication["seoDescription"], 160);
    if (const Json* preview = publication.find("previewCardKeys")) {
        std::set<std::string_view> used;
        // The list may be missing, but when present it needs 1 to 6 different cards of the
        // archive. `items()` is tested first because the later checks dereference it.
        valid = valid && preview->items() && !preview->items()->empty() && preview->items()->size() <= 6 &&
                std::ranges::all_of(*preview->items(), [&](const Json& card) {
                    return card.is_string() && cards.contains(card.text()) && used.insert(card.text()).second;
                });
    }
    if (!valid) return std::unexpected(Error::InvalidMetadata);
    return keep(publication, {"seoTitle", "seoDescription", "previewCardKeys", "catalogCategories"});
}

Result<void> validate_routes(const Json::Array& routes, const Keys& cards) {
    std::set<std::string_view> keys;
    int defaults = 0;
    for (const Json& route : routes) {
        const std::string_view key = route["key"].text();
        if (!valid_key(key) || !keys.insert(key).second || !valid_route(route, cards)) {
            return std::unexpected(Error::InvalidRoute);
        }
        // A route counts once even if it has both the flag and the key. A route "default" beside
        // another with `isDefault` true makes two and is refused below; having no default is
        // allowed.
        if (route["isDefault"] == Json(true) || key == "default") ++defaults;
    }
    if (defaults > 1) return std::unexpected(Error::InvalidRoute);
    return {};
}

}  // namespace deck_archive::contents
