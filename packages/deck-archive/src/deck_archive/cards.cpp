/*
 * Checks a card's JSON against fixed limits and turns a first-schema page into the second schema
 * beforehand. The check runs from the title to the page to its nodes, gathering node ids and group
 * ids on the way, and takes the questions last because their contexts may refer to those names.
 * The helpers answer only yes or no, so a caller learns that a card is invalid but not which rule
 * it broke. Building the payload is a separate step that copies chosen keys and checks nothing.
 */
#include <algorithm>
#include <set>
#include <string_view>

#include "base/text.h"
#include "deck_archive/contents.h"

namespace deck_archive::contents {

namespace {

constexpr std::size_t max_nodes = 80;
constexpr std::size_t max_annotations = 40;
constexpr std::size_t max_recall_items = 3;
constexpr std::size_t max_quizzes = 2;
constexpr std::size_t max_strokes = 2'048;
constexpr std::size_t max_stroke_points = 24'000;
constexpr std::int64_t max_stroke_position = 4'096;

using Names = std::set<std::string_view>;

// An absent list is empty; anything but a list is none.
const Json::Array* list(const Json& value) {
    static const Json::Array empty;
    return value.is_null() ? &empty : value.items();
}

bool in_range(const Json& value, std::int64_t min, std::int64_t max) {
    const auto number = value.integer();
    return number && *number >= min && *number <= max;
}

bool valid_cell(const Json& cell) {
    // The html decides whenever it is not null, even if it is invalid and the text would pass. A
    // cell with neither fails.
    return valid_text(cell["html"].is_null() ? cell["text"] : cell["html"], 0, 20'000);
}

bool valid_table(const Json& content) {
    const Json::Array* columns = content["columns"].items();
    const Json::Array* rows = content["rows"].items();
    // A table needs at least one column, while its rows may be an empty list but not a missing
    // one.
    return columns && !columns->empty() && columns->size() <= 8 && rows && rows->size() <= 40 &&
           std::ranges::all_of(*rows, [](const Json& row) {
               const Json::Array* cells = row["cells"].items();
               return cells && cells->size() <= 8 && std::ranges::all_of(*cells, valid_cell);
           });
}

bool valid_drawing(const Json& node) {
    const Json::Array* strokes = node["strokes"].items();
    if (!strokes || strokes->size() > max_strokes) return false;
    std::size_t numbers = 0;
    for (const Json& stroke : *strokes) {
        const Json::Array* points = stroke["points"].items();
        if (!stroke["color"].is_string() || !stroke["width"].is_string() || !points || points->empty() ||
            points->size() % 2 != 0) {
            return false;
        }
        // Points are a flat list of coordinates, so a stroke of 3 points adds 6 here. The sum is
        // compared with twice max_stroke_points, 48,000, after the loop.
        numbers += points->size();
        if (!std::ranges::all_of(*points, [](const Json& point) { return in_range(point, 0, max_stroke_position); })) {
            return false;
        }
    }
    return numbers <= 2 * max_stroke_points;
}

bool valid_content(const Json& node) {
    const std::string_view type = node["type"].text();
    const Json& content = node["content"];
    if (type == "text") return content["format"].text() == "html" && valid_text(content["html"], 0, 20'000);
    if (type == "code") return valid_text(content["code"], 0, 20'000);
    if (type == "formula") return valid_text(content["latex"], 0, 5'000);
    if (type == "diagram") {
        return content["engine"].text() == "mermaid" && valid_text(content["source"], 1, 20'000) &&
               valid_text(content["description"], 0, 500);
    }
    if (type == "table") return valid_table(content);
    // Strokes sit on the node itself and not in its content, so the whole node is handed over.
    if (type == "drawing") return valid_drawing(node);
    if (type == "image") return !node["assetKey"].is_null() || node["placeholder"].is_object();
    // A shape passes without a look at its content. A type that matched none of the cases above
    // fails here.
    return type == "shape";
}

bool valid_geometry(const Json& node) {
    const auto at_least = [&](std::string_view key, double min) {
        const auto number = node[key].number();
        return number && *number >= min;
    };
    // Position and size may be fractional, but z only has to be a number and may be negative.
    return at_least("x", 0) && at_least("y", 0) && at_least("w", 1) && at_least("h", 1) && node["z"].is_number();
}

bool valid_page(const Json& document) {
    const Json& card = document["card"];
    const Json& grid = document["grid"];
    const std::string_view orientation = card["orientation"].text();
    const Json::Array* nodes = document["nodes"].items();
    const Json::Array* annotations = list(document["annotations"]);
    // Only version 2 passes, so a first-schema page must be converted before it gets here.
    // Annotations may be absent, nodes may not.
    return document["schemaVersion"] == Json(2) && (orientation == "landscape" || orientation == "portrait") &&
           card["background"].is_object() && in_range(card["width"], 1, 5'000) && in_range(card["height"], 1, 5'000) &&
           in_range(grid["columns"], 1, 5'000) && in_range(grid["rowHeight"], 1, 5'000) && nodes &&
           nodes->size() <= max_nodes && annotations && annotations->size() <= max_annotations;
}

bool valid_context(const Json& context, const Names& nodes, const Names& groups) {
    // A context without a textual kind is accepted as it is. Once a kind is given it must be a
    // known one, and a node or group it names must exist on this page.
    if (!context["kind"].is_string()) return true;
    const std::string_view kind = context["kind"].text();
    if (kind == "node") return context["nodeId"].is_string() && nodes.contains(context["nodeId"].text());
    if (kind == "group") return context["groupId"].is_string() && groups.contains(context["groupId"].text());
    return kind == "card";
}

bool valid_quiz_items(const Json& value) {
    const Json::Array* items = value.items();
    // Several answers may be correct, but at least one has to be.
    return items && items->size() >= 2 && items->size() <= 20 &&
           std::ranges::all_of(
               *items,
               [](const Json& item) { return item["isCorrect"].is_bool() && valid_text(item["text"], 1, 4'000); }) &&
           std::ranges::any_of(*items, [](const Json& item) { return item["isCorrect"] == Json(true); });
}

// The first schema kept questions as nodes on the page.
bool convert_first_schema(Json& card, Json& document) {
    const Json::Array* nodes = document["nodes"].items();
    const Json::Array* recall_items = list(card["recallItems"]);
    if (!nodes || !recall_items) return false;
    Json questions = Json::array();
    Json remaining = Json::array();
    for (const Json& node : *nodes) {
        if (node["type"].text() != "recall") {
            remaining.push_back(node);
            continue;
        }
        questions.push_back({{"prompt", node["content"]["prompt"]},
                             {"answer", node["content"]["answer"]},
                             {"context", Json{{"kind", "card"}}}});
    }
    // Questions already in recallItems win, and those from the nodes are then dropped. Otherwise
    // the converted ones take the empty place and meet the usual limits in normalize(): 4 recall
    // nodes become 4 items and fail, since max_recall_items is 3.
    if (recall_items->empty()) card.set("recallItems", std::move(questions));
    // This replaces the list that nodes points into, so nodes must not be used from here on.
    document.set("nodes", std::move(remaining));
    document.set("schemaVersion", 2);
    return true;
}

bool normalize(Json& card) {
    if (!valid_text(card["title"], 1, 180)) return false;
    if (card["document"]["schemaVersion"] == Json(1)) {
        // The conversion changes both the card and its document, so it works on a copy that is put
        // back afterwards. If a later check fails, the card stays converted.
        Json document = card["document"];
        if (!convert_first_schema(card, document)) return false;
        card.set("document", std::move(document));
    }
    const Json& document = card["document"];
    if (!valid_page(document)) return false;

    // Both sets hold views into the strings of the document, so the card must not change while
    // they are in use.
    Names ids;
    Names groups;
    for (const Json& node : *document["nodes"].items()) {
        const std::string_view id = node["id"].text();
        // The insertion fails for an id seen before, which refuses duplicates.
        if (id.empty() || !ids.insert(id).second || !valid_content(node) || !valid_geometry(node)) return false;
        if (node["groupId"].is_string()) groups.insert(node["groupId"].text());
    }

    const Json::Array* recall_items = list(card["recallItems"]);
    const Json::Array* quizzes = list(card["quizzes"]);
    const auto asked = [&](const Json& item) {
        return valid_context(item["context"], ids, groups) && valid_text(item["prompt"], 1, 4'000);
    };
    return recall_items && recall_items->size() <= max_recall_items && quizzes && quizzes->size() <= max_quizzes &&
           std::ranges::all_of(*recall_items,
                               [&](const Json& item) { return asked(item) && valid_text(item["answer"], 1, 8'000); }) &&
           std::ranges::all_of(*quizzes,
                               [&](const Json& quiz) { return asked(quiz) && valid_quiz_items(quiz["items"]); });
}

}  // namespace

bool valid_key(std::string_view text) {
    return !text.empty() && text.size() <= 120 && std::ranges::all_of(text, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '_';
    });
}

bool valid_text(const Json& value, std::size_t min, std::size_t max) {
    const std::string* text = value.string();
    // The minimum counts trimmed text and the maximum counts the text as given, so blanks alone
    // fail a minimum of 1 yet still use up the maximum. A value that is not a string fails even
    // with a minimum of 0.
    return text && !text->contains('\0') && text::length(text::trimmed(*text)) >= min && text::length(*text) <= max;
}

Json card_payload(const Json& card) {
    Json payload = Json::object();
    for (const char* key : {"key", "title", "description", "assignment", "tags", "isCoverCard", "assets", "document",
                            "recallItems", "quizzes", "links"}) {
        // A key the card lacks stays absent instead of becoming null, and keys outside the list
        // are left behind.
        if (const Json* value = card.find(key)) payload.set(key, *value);
    }
    return payload;
}

Result<void> normalize_card(Json& card) {
    if (!normalize(card)) return std::unexpected(Error::InvalidCard);
    return {};
}

}  // namespace deck_archive::contents
