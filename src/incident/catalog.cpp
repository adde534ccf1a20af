/*
 * Answers whether a word belongs to one of the fixed lists of the incident catalogue, which is
 * compiled in as text and parsed once, on the first question.
 */
#include "incident/catalog.h"

#include <algorithm>

#include "base/fault.h"
#include "base/json.h"

namespace incident {
namespace {

constexpr const char* catalog_text =
#include "incident/catalog.inc"
    ;

const Json& catalog() {
    static const Json catalog = [] {
        auto parsed = Json::parse(catalog_text);
        if (!parsed) fault("the incident catalogue doesn't parse");
        return std::move(*parsed);
    }();
    return catalog;
}

}  // namespace

bool in_catalog(Words list, std::string_view word) {
    // In the order of the enumerators, which index it: Words::Codes is 3 and picks "codes".
    static constexpr std::string_view names[] = {"operations", "phases", "results", "codes", "screens"};
    const Json::Array* words = catalog()[names[static_cast<int>(list)]].items();
    return words && std::ranges::any_of(*words, [&](const Json& known) { return known.text() == word; });
}

}  // namespace incident
