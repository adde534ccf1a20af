/*
 * Decides whether a local card and a server card hold the same content although their ids differ,
 * and pairs up those ids. Documents are compared as they stand and then with some defaults written
 * out. Assets, questions and answers are paired by content, and the first missing or ambiguous
 * counterpart ends the whole comparison with nullopt, never with a partial mapping. The arguments
 * are only read; what comes back is a new mapping.
 */
#include "library/sync/equivalence.h"

#include <algorithm>
#include <set>
#include <string>
#include <vector>

#include "base/identifier.h"
#include "base/json_list.h"

namespace library::sync {

namespace {

// "#FFFFFF" and "#FfFfFf" count as white, since ASCII letters are lowered before the second
// comparison. The name is compared before that, so "White" does not count.
bool white(const Json& fill) {
    std::string text(fill.text());
    if (text == "white") return true;
    std::ranges::transform(text, text.begin(), [](char c) { return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c; });
    return text == "#ffffff";
}

// Writes out what an older document left to its defaults.
Json normalized(Json document) {
    // Documents of another schema version come back unchanged and so have to be equal as they are.
    if (document["schemaVersion"] != Json(2)) return document;
    if (document["meta"].is_object() && !document["meta"].contains("visualTokenSet")) {
        Json meta = document["meta"];
        meta.set("visualTokenSet", "sorvela-editor-v2");
        document.set("meta", std::move(meta));
    }
    Json card = document["card"];
    Json background = card["background"];
    // Refers into background, so it has to be read before the set calls below change that object.
    const Json& opacity = background["opacity"];
    // Only a white background with no opacity or a solid one is rewritten: {"fill":"#FFFFFF"}
    // becomes {"fill":"white","opacity":"solid"}. In other cases the background stays, but a token
    // set written above is kept.
    if (!background.is_object() || !white(background["fill"]) || (!opacity.is_null() && opacity != Json("solid"))) {
        return document;
    }
    background.set("fill", "white");
    background.set("opacity", "solid");
    card.set("background", std::move(background));
    document.set("card", std::move(card));
    return document;
}

using Project = Json (*)(const Json& item);
using Matches = std::vector<const Json*>;  // for each local item the server's

// Each local item must have exactly one counterpart, and no two the same.
std::optional<Matches> match(const std::vector<const Json*>& local, const Json::Array& server, Project project,
                             Json& mapping) {
    // With equal sizes and no server item used twice, no server item can be left over at the end.
    if (local.size() != server.size()) return std::nullopt;
    std::vector<Json> projected;
    for (const Json& item : server) projected.push_back(project(item));
    Matches matches;
    std::set<std::string_view> used;
    for (const Json* item : local) {
        const Json wanted = project(*item);
        // A local item that already knows its server id may pair only with that one, which also
        // decides between two server items of equal content.
        const Json& known_id = (*item)["serverId"];
        const Json* found = nullptr;
        for (std::size_t i = 0; i < server.size(); ++i) {
            if (projected[i] != wanted || (known_id.is_string() && server[i]["id"] != known_id)) continue;
            // A second candidate makes the choice ambiguous, so the search goes on after the first
            // hit instead of stopping there.
            if (found) return std::nullopt;
            found = &server[i];
        }
        if (!found || !valid_id((*found)["id"].text()) || !used.insert((*found)["id"].text()).second) {
            return std::nullopt;
        }
        // An item with a client key is entered in the mapping; one without must already bear the
        // server's id. The mapping is shared by successive calls, so a key repeated among recall
        // items, quizzes or answers fails here.
        if (const std::string* key = (*item)["clientKey"].string()) {
            if (mapping.contains(*key)) return std::nullopt;
            mapping.set(*key, (*found)["id"]);
        } else if ((*item)["id"] != (*found)["id"]) {
            return std::nullopt;
        }
        matches.push_back(found);
    }
    return matches;
}

enum class Which { Active, All };

// The pointers refer into items, which must outlive the result. An item without isActive counts as
// active; only an explicit false leaves it out.
std::vector<const Json*> pointers(const Json& items, Which which) {
    std::vector<const Json*> result;
    for (const Json& item : elements(items)) {
        if (which == Which::All || item["isActive"] != Json(false)) result.push_back(&item);
    }
    return result;
}

}  // namespace

bool same_fields(const Json& left, const Json& right, std::initializer_list<std::string_view> keys) {
    return std::ranges::all_of(keys, [&](std::string_view key) { return left[key] == right[key]; });
}

bool equivalent_document(const Json& left, const Json& right) {
    return left == right || normalized(left) == normalized(right);
}

std::optional<Json> asset_mapping(const Json& local_references, const Json& server_references) {
    const Json::Array& server = elements(server_references);
    if (elements(local_references).size() != server.size()) return std::nullopt;
    Json mapping = Json::object();
    for (const Json& local : elements(local_references)) {
        const auto same = [&](const Json& reference) {
            return same_fields(local, reference, {"handle", "bytesHash", "mimeType", "byteCount"});
        };
        const auto found = std::ranges::find_if(server, same);
        // Looks on behind the first hit, because two server references with the same four fields
        // leave open which one is meant.
        if (found == server.end() || std::any_of(found + 1, server.end(), same)) return std::nullopt;
        const std::string_view id = local["assetId"].text();
        if (!valid_id(id) || !valid_id((*found)["assetId"].text()) || mapping.contains(id)) return std::nullopt;
        Json reference = *found;
        reference.set("originalHash", local["bytesHash"]);
        mapping.set(id, std::move(reference));
    }
    return mapping;
}

// One mapping is filled by all the match calls. Position counts for quizzes but not for recall
// items, so reordered recall items still correspond.
std::optional<Json> assessment_mapping(const Json& local_bundle, const Json& server_bundle) {
    Json mapping = Json::object();
    const auto recall = [](const Json& item) { return Json::array({item["prompt"], item["answer"], item["context"]}); };
    const auto quiz = [](const Json& item) { return Json::array({item["prompt"], item["context"], item["position"]}); };
    const auto answer = [](const Json& item) {
        return Json::array({item["text"], item["isCorrect"], item["explanation"].text()});
    };
    if (!match(pointers(local_bundle["recallItems"], Which::Active), elements(server_bundle["recallItems"]), recall,
               mapping)) {
        return std::nullopt;
    }
    // Kept in a variable because the server quiz at index i of matched belongs to the local quiz
    // at index i here.
    const std::vector<const Json*> quizzes = pointers(local_bundle["quizzes"], Which::Active);
    const auto matched = match(quizzes, elements(server_bundle["quizzes"]), quiz, mapping);
    if (!matched) return std::nullopt;
    for (std::size_t i = 0; i < quizzes.size(); ++i) {
        // Answers are compared only within a pair of quizzes already matched, so the same answer
        // text in two quizzes is not ambiguous.
        if (!match(pointers((*quizzes[i])["items"], Which::All), elements((*(*matched)[i])["items"]), answer,
                   mapping)) {
            return std::nullopt;
        }
    }
    return mapping;
}

}  // namespace library::sync
