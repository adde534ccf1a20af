/*
 * Builds one small, complete deck archive in memory and turns archives into bytes, for tests and
 * the fuzzer to share. sample_archive joins two cards from sample_card, which lays out its
 * document with node, and gives each card an image from png. written and zip both go through a
 * temporary file and read_back: the first takes a whole archive, the second loose container files,
 * so that contents no archive would produce can be packed too. failure reduces a result to the
 * kind of its error for short comparisons.
 */
#pragma once

#include <cstdio>
#include <string>

#include "deck_archive/contents.h"

// An archive with everything that can be lost on the way: links in both directions, one image in two cards, a drawing,
// a formula and a table, questions of both kinds and two routes.
namespace deck_archive {

// Only the signature and an IHDR chunk for a 2 by 3 image, with zeros for the checksum and no
// pixels. The shade is one byte at the end: another shade gives other bytes of the same length.
inline std::string png(char shade = 0) {
    std::string bytes = "\x89PNG\r\n\x1a\n";
    // The length is explicit because the literal holds zero bytes and would otherwise end at the
    // first: 4 for the chunk length, 4 for its name and 13 of data make 21.
    bytes += std::string("\0\0\0\x0dIHDR\0\0\0\x02\0\0\0\x03\x08\x06\0\0\0", 21);
    return bytes + std::string("\0\0\0\0", 4) + shade;
}

inline Json node(const std::string& id, const std::string& type, Json content) {
    return {{"id", id}, {"type", type}, {"x", 1}, {"y", 1},
            {"w", 10},  {"h", 5},       {"z", 1}, {"content", std::move(content)}};
}

// The linked key goes into both the text's anchor and the links list, so the two agree.
inline Json sample_card(const std::string& title, const std::string& linked_key, const std::string& asset_key) {
    Json text =
        node("text", "text",
             {{"format", "html"},
              {"html", "<p>См. <a href=\"#" + linked_key + "\" data-card-id=\"" + linked_key + "\">там</a></p>"}});
    Json image = node("image", "image", {});
    // The key sits on the node itself, beside its content, and so do the strokes of the drawing.
    image.set("assetKey", asset_key);
    Json drawing = node("drawing", "drawing", {});
    drawing.set("strokes",
                Json::array({{{"color", "ink"}, {"width", "bold"}, {"points", Json::array({9, 9, 20, 40})}}}));
    Json table = node("table", "table",
                      {{"columns", Json::array({Json{{"width", 1}}})},
                       {"rows", Json::array({Json{{"cells", Json::array({Json{{"html", "<b>1</b>"}}})}}})}});
    // The quiz refers to the node with id "table", so that id must stay in the document.
    return {
        {"title", title},
        {"description", "О чём"},
        {"assignment", nullptr},
        {"tags", Json::array({"Начало"})},
        {"document",
         Json{{"schemaVersion", 2},
              {"card", Json{{"orientation", "landscape"},
                            {"width", 1340},
                            {"height", 900},
                            {"background", Json{{"color", "white"}}}}},
              {"grid", Json{{"columns", 67}, {"rowHeight", 20}, {"gap", 0}}},
              {"nodes", Json::array({text, image, drawing, table, node("formula", "formula", {{"latex", "x^2"}})})}}},
        {"recallItems", Json::array({{{"prompt", "Что?"}, {"answer", "Это"}, {"context", Json{{"kind", "card"}}}}})},
        {"quizzes", Json::array({{{"prompt", "Какой?"},
                                  {"context", Json{{"kind", "node"}, {"nodeId", "table"}}},
                                  {"items", Json::array({{{"text", "Да"}, {"isCorrect", true}},
                                                         {{"text", "Нет"}, {"isCorrect", false}}})}}})},
        {"links", Json::array({Json{{"target", linked_key}}})}};
}

// The keys "first" and "second" tie cards, links, asset owners, routes and preview together;
// rename one and all of these must follow.
inline contents::Archive sample_archive() {
    contents::Archive archive;
    archive.deck = {
        {"lineId", "01J00000000000000000000000"}, {"title", "Колода"}, {"versionLabel", "1.0"}, {"language", "ru"}};
    archive.cards = {{"first", "ready", sample_card("Первая", "second", "shared-1")},
                     {"second", std::nullopt, sample_card("Вторая", "first", "shared-2")}};
    // Equal bytes under two keys, because both calls use the same shade.
    archive.assets = {{"shared-1", "first", "", 0, 0, png()}, {"shared-2", "second", "", 0, 0, png()}};
    archive.routes = {
        {{"key", "default"},
         {"title", "Все карточки"},
         {"isDefault", true},
         {"cards", Json::array({"first", "second"})},
         {"sections", Json::array()}},
        {{"key", "short"},
         {"title", "Кратко"},
         {"quizPolicy", "required"},
         {"sections", Json::array({{{"key", "one"}, {"title", "Раздел"}, {"cards", Json::array({"second"})}}})}}};
    archive.publication = {{"seoTitle", "Колода"}, {"previewCardKeys", Json::array({"first"})}};
    archive.source = {{"appVersion", "0.3.10"}};
    return archive;
}

// The size is taken from the current position, so the file must stand at its end, as it does right
// after writing.
inline std::string read_back(const container::File& file) {
    std::string bytes(std::ftell(file.get()), '\0');
    std::rewind(file.get());
    bytes.resize(std::fread(bytes.data(), 1, bytes.size(), file.get()));
    return bytes;
}

inline Result<std::string> written(const contents::Archive& archive) {
    TRY_LET(const container::File file, archive.write(container::File(std::tmpfile()), "2026-01-01T00:00:00Z"));
    return read_back(file);
}

// Takes the value without looking for an error, so it suits only files the container accepts.
inline std::string zip(const container::Files& files) {
    return read_back(container::write(files, container::File(std::tmpfile())).value());
}

// The kind of a failure, none when all went well.
template <typename T>
std::optional<Error::Kind> failure(const Result<T>& result) {
    return result ? std::nullopt : std::optional(result.error().kind);
}

}  // namespace deck_archive
