/*
 * Checks a card bundle before it is accepted, and checks that an update leaves the protected parts
 * of a program note as they were. `validate_bundle` first collects the ids on the page, then holds
 * the images and the questions against them, so the page must be read first. `verify_program_note`
 * compares stored and updated JSON by question id and does not validate structure, which remains
 * the work of `validate_bundle`. Both stop at the first problem.
 */
#include "library/card_bundle.h"

#include <algorithm>
#include <functional>
#include <set>

#include "base/identifier.h"
#include "base/text.h"

namespace library {

namespace {

using Names = std::set<std::string, std::less<>>;

const LibraryError malformed = LibraryError::invalid("Неверная структура материала.");

// What the rest of a bundle may refer to: node and group ids for question contexts, and asset ids
// that the bundle must supply.
struct Page {
    Names nodes;
    Names groups;
    Names images;
};

// Changes the nodes as it reads them: image nodes lose `previewUrl`, which is why
// `validate_bundle` takes its bundle by mutable reference. An empty or repeated node id stops it.
Result<Page> read_page(Json::Array& nodes) {
    Page page;
    for (Json& node : nodes) {
        const std::string_view id = node["id"].text();
        if (id.empty() || !page.nodes.emplace(id).second) {
            return std::unexpected(LibraryError::invalid("Некорректный элемент карточки."));
        }
        // A group has no entry of its own; it exists as long as one node names it.
        if (const std::string* group = node["groupId"].string()) page.groups.insert(*group);
        if (node["type"].text() == "image") {
            if (const std::string* image = node["assetId"].string()) page.images.insert(*image);
            node.erase("previewUrl");
        }
    }
    return page;
}

bool in_page(const Json& context, const Page& page) {
    const std::string_view kind = context["kind"].text();
    if (kind == "group") return page.groups.contains(context["groupId"].text());
    if (kind == "node") return page.nodes.contains(context["nodeId"].text());
    // The card itself needs no id, so this kind always fits; an unknown or absent kind does not.
    return kind == "card";
}

Result<void> check_questions(const Json& questions, const Page& page, Names& ids, bool quizzes) {
    if (!questions.items()) return std::unexpected(malformed);
    // Claims the id as well as checking it. `ids` outlives the call and is shared by recall
    // questions, quizzes and their options, so an option with the id of a recall question is
    // refused.
    const auto new_id = [&](const Json& item) {
        const std::string_view id = item["id"].text();
        return valid_id(id) && ids.emplace(id).second;
    };
    for (const Json& question : *questions.items()) {
        if (!new_id(question)) return std::unexpected(LibraryError::invalid("Некорректный вопрос."));
        if (!in_page(question["context"], page)) {
            return std::unexpected(LibraryError::invalid("Контекст вопроса отсутствует в карточке."));
        }
        if (!quizzes) continue;
        const Json::Array* options = question["items"].items();
        if (!options) return std::unexpected(malformed);
        // An empty list of options passes, as there is no id to object to.
        if (!std::ranges::all_of(*options, new_id)) {
            return std::unexpected(LibraryError::invalid("Некорректный вариант ответа."));
        }
    }
    return {};
}

// Returns the first match, or null when there is none or `list` is no array. The pointer leads
// into `list` and is good only while that stays unchanged.
const Json* by_id(const Json& list, const Json& id) {
    if (!list.items()) return nullptr;
    const auto found = std::ranges::find(*list.items(), id, [](const Json& item) -> const Json& { return item["id"]; });
    return found == list.items()->end() ? nullptr : &*found;
}

bool same_members(const Json& left, const Json& right, std::initializer_list<std::string_view> keys) {
    return std::ranges::all_of(keys, [&](std::string_view key) {
        // Presence is compared apart from the value, so a key that is absent on one side and null
        // on the other counts as a change.
        return left.contains(key) == right.contains(key) && left[key] == right[key];
    });
}

bool same_option(const Json& left, const Json& right) {
    // The explanation is compared by its text alone, so the presence of the key does not decide by
    // itself as it does for the other three.
    return same_members(left, right, {"id", "text", "isCorrect"}) &&
           left["explanation"].text() == right["explanation"].text();
}

}  // namespace

Result<void> validate_bundle(Json& bundle) {
    const Json& document = bundle["document"];
    const std::string_view orientation = document["card"]["orientation"].text();
    if (document["schemaVersion"] != Json(2) || (orientation != "landscape" && orientation != "portrait")) {
        return std::unexpected(LibraryError::invalid("Формат карточки не поддерживается."));
    }
    if (!document["nodes"].items()) return std::unexpected(malformed);
    // Goes through `members()` to reach a mutable array. The check above has proved that
    // `document` and `nodes` exist, so neither `find` can miss.
    Json& nodes = bundle.members()->find("document")->second.members()->find("nodes")->second;
    TRY_LET(const Page page, read_page(*nodes.items()));

    const Json::Array* images = bundle["assets"].items();
    if (!images) return std::unexpected(malformed);
    Names handles;
    for (const Json& image : *images) {
        if (!handles.emplace(image["id"].text()).second) {
            return std::unexpected(LibraryError::invalid("Изображение повторяется."));
        }
    }
    // `includes` needs sorted ranges, which the sets provide. Spare images are allowed: nodes
    // using {a} with assets {a, b} pass, while {a, c} with {a, b} gives Missing.
    if (!std::ranges::includes(handles, page.images)) return std::unexpected(LibraryError::Missing);

    Names ids;
    TRY(check_questions(bundle["recallItems"], page, ids, false));
    return check_questions(bundle["quizzes"], page, ids, true);
}

std::string normalize_tag(std::string_view tag) { return text::lower(text::collapsed(tag)); }

Result<void> verify_program_note(const Json& protection, const Json& stored, const Json& updated) {
    const auto refused = std::unexpected(LibraryError::invalid("Исходные вопросы и задание конспекта защищены."));
    // Protection applies only when the flag is exactly `true`; an absent flag or another value
    // leaves the card free to change.
    if (protection["protectedCard"] == Json(true) && !same_members(stored, updated, {"description", "assignment"})) {
        return refused;
    }
    if (const Json::Array* ids = protection["protectedRecallIds"].items()) {
        for (const Json& id : *ids) {
            const Json* before = by_id(stored["recallItems"], id);
            const Json* after = by_id(updated["recallItems"], id);
            // A protected question must be found on both sides, so deleting it or changing its id
            // is refused. Its position may change, as may members not listed here.
            if (!before || !after || !same_members(*before, *after, {"prompt", "answer", "context"})) return refused;
        }
    }
    if (const Json::Array* ids = protection["protectedQuizIds"].items()) {
        for (const Json& id : *ids) {
            const Json* before = by_id(stored["quizzes"], id);
            const Json* after = by_id(updated["quizzes"], id);
            if (!before || !after || !same_members(*before, *after, {"prompt", "context"})) return refused;
            const Json::Array* old_options = (*before)["items"].items();
            const Json::Array* new_options = (*after)["items"].items();
            if (!old_options || !new_options) return std::unexpected(LibraryError::Storage);
            // Options are compared pair by pair, with equal counts: adding one, dropping one or
            // turning [A, B] into [B, A] is refused.
            if (!std::ranges::equal(*old_options, *new_options, same_option)) return refused;
        }
    }
    return {};
}

}  // namespace library
