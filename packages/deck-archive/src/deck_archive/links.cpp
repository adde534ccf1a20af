/*
 * Collects and rewrites the card anchors in the HTML of a card document. `html_fields` finds the
 * HTML values, `next_opening` and `next_closing` find the tags in them, and `target` reads the
 * card id from the attributes. `card_links` only looks at opening tags. The two rewriting
 * functions hand a callback to `replace_anchors`, which needs the closing tag as well and builds
 * the new text from the answers.
 */
#include "deck_archive/links.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>

#include "base/text.h"
#include "deck_archive/contents.h"

// The anchors are found by scanning, not with regular expressions: on a text full of unclosed anchors a backtracking
// matcher needs quadratic time or gives up, and the texts of an archive come from strangers.
namespace deck_archive::links {

namespace {

// Calls `visit` with every HTML value of the document; both Json and const Json will do.
template <typename Value, typename Visit>
void html_fields(Value& document, const Visit& visit) {
    // The pointer is const when `value` is. It is null when `value` isn't an object or lacks the
    // key.
    const auto member = [](auto& value, std::string_view key) -> decltype(&value) {
        auto* members = value.members();
        if (!members) return nullptr;
        const auto found = members->find(key);
        return found == members->end() ? nullptr : &found->second;
    };
    // Takes a null `value`, so a node without content is passed over quietly, as is a member that
    // isn't an array.
    const auto elements = [&](auto* value, std::string_view key, const auto& each) {
        auto* list = value ? member(*value, key) : nullptr;
        if (!list || !list->items()) return;
        for (auto& element : *list->items()) each(element);
    };
    const auto visit_html = [&](auto* owner) {
        auto* html = owner ? member(*owner, "html") : nullptr;
        if (html && html->string()) visit(*html);
    };

    elements(&document, "nodes", [&](auto& node) {
        const std::string_view type = node["type"].text();
        auto* content = member(node, "content");
        if (type == "text") visit_html(content);
        if (type == "table") {
            // The cells lie two arrays deep, and each cell owns its `html` just as the content of
            // a text node does.
            elements(content, "rows",
                     [&](auto& row) { elements(&row, "cells", [&](auto& cell) { visit_html(&cell); }); });
        }
    });
}

// `lower` must be in lower case already: only `text` is folded, and only A to Z.
bool starts_with_ignoring_case(std::string_view text, std::string_view lower) {
    return text.size() >= lower.size() && std::ranges::equal(text.substr(0, lower.size()), lower, [](char a, char b) {
               return (a >= 'A' && a <= 'Z' ? a - 'A' + 'a' : a) == b;
           });
}

// Sets `next` behind the character. Malformed UTF-8 gives a negative value, which callers must
// test before they ask ICU about it.
UChar32 character_at(std::string_view text, std::size_t position, std::size_t& next) {
    auto index = static_cast<std::int32_t>(position);
    UChar32 character;
    U8_NEXT(text.data(), index, static_cast<std::int32_t>(text.size()), character);
    next = index;
    return character;
}

std::size_t skip_white(std::string_view text, std::size_t position) {
    while (position < text.size()) {
        std::size_t next;
        const UChar32 character = character_at(text, position, next);
        // Unicode white space counts as well, such as the no-break space U+00A0.
        if (character < 0 || !u_isUWhiteSpace(character)) break;
        position = next;
    }
    return position;
}

bool white_before(std::string_view text, std::size_t position) {
    // Needs a position above 0. Steps back over continuation bytes to the start of the character
    // before: for a no-break space (C2 A0) from A0 to C2. Skipping from there reaches `position`
    // only if that character is white space.
    std::size_t start = position - 1;
    while (start > 0 && (text[start] & 0xC0) == 0x80) --start;
    return skip_white(text, start) >= position;
}

// Letters, marks, numbers and connectors such as "_" continue a word; the end of the text doesn't.
bool word_at(std::string_view text, std::size_t position) {
    if (position >= text.size()) return false;
    std::size_t next;
    const UChar32 character = character_at(text, position, next);
    return character >= 0 && (U_MASK(u_charType(character)) & (U_GC_L_MASK | U_GC_M_MASK | U_GC_N_MASK | U_GC_PC_MASK));
}

struct Tag {
    std::size_t begin = 0;
    std::size_t end = 0;
    std::string_view attributes;
};

std::optional<Tag> next_opening(std::string_view html, std::size_t position) {
    for (position = html.find('<', position); position != std::string_view::npos;
         position = html.find('<', position + 1)) {
        // The word test tells an anchor from longer tag names such as "abbr".
        if (!starts_with_ignoring_case(html.substr(position), "<a") || word_at(html, position + 2)) continue;
        const std::size_t end = html.find('>', position + 2);
        // With no ">" after this tag, none follows a later one either. Stopping here spares a
        // fruitless search to the end for each further tag.
        if (end == std::string_view::npos) return std::nullopt;
        return Tag{position, end + 1, html.substr(position + 2, end - position - 2)};
    }
    return std::nullopt;
}

std::optional<Tag> next_closing(std::string_view html, std::size_t position) {
    for (position = html.find("</", position); position != std::string_view::npos;
         position = html.find("</", position + 1)) {
        if (!starts_with_ignoring_case(html.substr(position), "</a")) continue;
        // White space may stand before the ">". Anything else there, as in the closing tag of
        // "abbr", means another tag.
        const std::size_t end = skip_white(html, position + 3);
        if (end < html.size() && html[end] == '>') return Tag{position, end + 1, {}};
    }
    return std::nullopt;
}

// Where the attribute's name ends and its "=" has been passed, from `position` on.
std::optional<std::size_t> attribute_value(std::string_view attributes, std::string_view name, std::size_t position) {
    for (; position + name.size() < attributes.size(); ++position) {
        // Jumps from one "d" to the next, so `name` must begin with that letter, in lower case.
        position = attributes.find_first_of("dD", position);
        if (position == std::string_view::npos) return std::nullopt;
        if (!starts_with_ignoring_case(attributes.substr(position), name)) continue;
        // The name has to open the attributes or follow white space, so "x-data-card-id" doesn't
        // count.
        if (position > 0 && !white_before(attributes, position)) continue;
        const std::size_t equals = skip_white(attributes, position + name.size());
        // Without "=" it may be a longer name, such as "data-card-id-old", and the search goes on.
        if (equals < attributes.size() && attributes[equals] == '=') return equals + 1;
    }
    return std::nullopt;
}

// The first quoted value of `data-card-id`.
std::optional<std::string> target(std::string_view attributes) {
    std::size_t position = 0;
    while (const auto value = attribute_value(attributes, "data-card-id", position)) {
        const std::size_t quote = skip_white(attributes, *value);
        if (quote < attributes.size() && (attributes[quote] == '"' || attributes[quote] == '\'')) {
            const std::size_t end = attributes.find(attributes[quote], quote + 1);
            if (end != std::string_view::npos) {
                return std::string(text::trimmed(attributes.substr(quote + 1, end - quote - 1)));
            }
        }
        // An unquoted value or an unclosed quote is no target. The search resumes behind its "=",
        // so each round moves forward.
        position = *value;
    }
    return std::nullopt;
}

bool has_card_reference(std::string_view attributes) {
    return attribute_value(attributes, "data-card-ref", 0).has_value();
}

// Replaces each anchor by what `replacement` makes of its attributes and inner HTML; none keeps it as it is.
template <typename Replacement>
void replace_anchors(Json& document, const Replacement& replacement) {
    html_fields(document, [&](Json& field) {
        const std::string& html = *field.string();
        std::string changed;
        // All of `html` before `copied` is dealt with. The next search starts there, behind the
        // closing tag, so an opening tag inside an anchor is part of its inner HTML and isn't
        // replaced by itself.
        std::size_t copied = 0;
        while (const auto opening = next_opening(html, copied)) {
            const auto closing = next_closing(html, opening->end);
            // No closing tag ahead means none for later anchors either; the rest is copied
            // unchanged below.
            if (!closing) break;
            const std::string_view inner = std::string_view(html).substr(opening->end, closing->begin - opening->end);
            const std::optional<std::string> anchor = replacement(opening->attributes, inner);
            changed.append(html, copied, opening->begin - copied);
            if (anchor) {
                changed += *anchor;
            } else {
                changed.append(html, opening->begin, closing->end - opening->begin);
            }
            copied = closing->end;
        }
        // No complete anchor was found, so the field isn't touched.
        if (copied == 0) return;
        changed.append(html, copied);
        // Comes last, because `html` and the views given to `replacement` point into the old value
        // of the field.
        field = Json(std::move(changed));
    });
}

// `id` goes in unescaped, so callers first test it with `valid_key`, which allows no quotes or
// brackets. Other attributes of the old anchor are lost.
std::string anchor_to(const std::string& id, std::string_view inner) {
    return "<a href=\"#" + id + "\" data-card-id=\"" + id + "\">" + std::string(inner) + "</a>";
}

}  // namespace

CardLinks card_links(const Json& document) {
    CardLinks links;
    html_fields(document, [&](const Json& field) {
        std::size_t position = 0;
        while (const auto opening = next_opening(*field.string(), position)) {
            if (auto id = target(opening->attributes)) links.targets.insert(std::move(*id));
            links.unresolved |= has_card_reference(opening->attributes);
            // Goes on behind the opening tag, so unclosed and nested anchors are counted too.
            position = opening->end;
        }
    });
    return links;
}

Ids rewrite_card_links(Json& document, const Resolve& resolve) {
    Ids written;
    replace_anchors(document, [&](std::string_view attributes, std::string_view inner) -> std::optional<std::string> {
        const auto old_target = target(attributes);
        if (!old_target) {
            // A reference that never got an id can't be pointed anywhere and shrinks to its text.
            // An anchor with neither attribute is an ordinary link and stays.
            if (has_card_reference(attributes)) return std::string(inner);
            return std::nullopt;
        }
        const auto id = resolve(*old_target);
        // An answer that isn't a valid key is treated like no answer: the link goes, the text
        // stays.
        if (!id || !contents::valid_key(*id)) return std::string(inner);
        written.insert(*id);
        return anchor_to(*id, inner);
    });
    if (document["meta"].contains("cardReferences")) {
        // The member is erased from a copy of `meta`, which then replaces the old one.
        Json meta = document["meta"];
        meta.erase("cardReferences");
        document.set("meta", std::move(meta));
    }
    return written;
}

void update_direct_card_links(Json& document, const Decide& decide) {
    replace_anchors(document, [&](std::string_view attributes, std::string_view inner) -> std::optional<std::string> {
        const auto old_target = target(attributes);
        const auto decision = old_target ? decide(*old_target) : std::nullopt;
        // No decision and a decision without an id differ: the first keeps the anchor, the second
        // leaves only its text.
        if (!decision) return std::nullopt;
        if (!decision->id) return std::string(inner);
        // Unlike in `rewrite_card_links`, an invalid id leaves the old link standing.
        if (!contents::valid_key(*decision->id)) return std::nullopt;
        return anchor_to(*decision->id, inner);
    });
}

}  // namespace deck_archive::links
