/*
 * Checks three rules for the contents of a card: its structure and inner references, the
 * comparison of tags, and the protection of what a program put into a note. The structure and
 * protection tests start from a sound value, change one place through set, and compare the outcome
 * with the expected one. Validation also edits the bundle it is given, so each case works on a
 * fresh copy.
 */
#include "library/card_bundle.h"

#include <gtest/gtest.h>

#include "support/shelf.h"

namespace {

// Turns a result into text, empty for success, so that a table can list messages alone.
std::string refusal(const std::expected<void, library::LibraryError>& result) {
    return result ? "" : std::string(result.error().presentation().message);
}

// A sound card with everything that can refer to something.
Json card() {
    // The group, the node and the whole card each serve as the context of a question, and one
    // asset isn't used by any node, which is allowed.
    return test::json("{'document': {'schemaVersion': 2, 'card': {'orientation': 'landscape'}, 'nodes': ["
                      "{'id': 'n', 'type': 'text', 'groupId': 'g'}, {'id': 'i', 'type': 'image', 'assetId': 'a', "
                      "'previewUrl': 'x'}]},"
                      "'assets': [{'id': 'a'}, {'id': 'unused'}],"
                      "'recallItems': [{'id': '" +
                      test::ulid("R") +
                      "', 'context': {'kind': 'group', 'groupId': 'g'}},"
                      "{'id': '" +
                      test::ulid("S") +
                      "', 'context': {'kind': 'node', 'nodeId': 'n'}}],"
                      "'quizzes': [{'id': '" +
                      test::ulid("Q") + "', 'context': {'kind': 'card'}, 'items': [{'id': '" + test::ulid("P") +
                      "'}]}]}");
}

// Sets the value under a path like "document/nodes/0/id".
void set(Json& value, std::string_view path, const Json& part) {
    // Takes the first part of the path as a key or an array index and recurses with the rest;
    // without a slash the part is the last one.
    const std::size_t end = path.find('/');
    const std::string key(path.substr(0, end));
    if (Json::Array* items = value.items()) {
        // Neither the index nor the keys on the way are checked, so all but the last part of a
        // path must exist already.
        Json& item = (*items)[std::stoul(key)];
        // Both branches must have the same type, hence the cast of the assignment to void.
        end == std::string_view::npos ? void(item = part) : set(item, path.substr(end + 1), part);
        return;
    }
    if (end == std::string_view::npos) {
        // The last key may be new: some cases add a field that the card didn't have.
        value.set(key, part);
        return;
    }
    set(value.members()->find(key)->second, path.substr(end + 1), part);
}

}  // namespace

TEST(CardBundle, AcceptsASoundCardAndDropsThePreview) {
    Json bundle = card();
    test::must(library::validate_bundle(bundle));
    EXPECT_EQ(bundle.dump().find("previewUrl"), std::string::npos);
    Json expected = card();
    // Only the preview address goes; everything else, the unused asset included, comes through
    // unchanged.
    expected.members()->find("document")->second.members()->find("nodes")->second.items()->at(1).erase("previewUrl");
    EXPECT_EQ(bundle, expected);
}

TEST(CardBundle, NamesTheFirstThingWrong) {
    // Each case breaks one thing. A schema version of 2.0 is refused although it equals 2.
    // Renaming a node's group takes the context away from the question that refers to it. Ids of
    // questions, quizzes and answers share one space, so a quiz can't reuse the id of a question.
    const struct {
        const char* path;
        Json value;
        const char* message;
    } cases[] = {
        {"document", nullptr, "Формат карточки не поддерживается."},
        {"document/schemaVersion", 2.0, "Формат карточки не поддерживается."},
        {"document/card/orientation", "square", "Формат карточки не поддерживается."},
        {"document/nodes", nullptr, "Неверная структура материала."},
        {"document/nodes/0/id", "", "Некорректный элемент карточки."},
        {"document/nodes/0", 5, "Некорректный элемент карточки."},
        {"document/nodes/0/id", "i", "Некорректный элемент карточки."},
        {"document/nodes/0/groupId", "other", "Контекст вопроса отсутствует в карточке."},
        {"document/nodes/1/assetId", "missing", "Материал недоступен на этом устройстве."},
        {"assets/1/id", "a", "Изображение повторяется."},
        {"recallItems", Json::object(), "Неверная структура материала."},
        {"recallItems/0/id", "short", "Некорректный вопрос."},
        {"recallItems/0/context", nullptr, "Контекст вопроса отсутствует в карточке."},
        {"recallItems/1/context/nodeId", "x", "Контекст вопроса отсутствует в карточке."},
        {"quizzes/0/id", test::ulid("R"), "Некорректный вопрос."},
        {"quizzes/0/items", nullptr, "Неверная структура материала."},
        {"quizzes/0/items/0/id", test::ulid("S"), "Некорректный вариант ответа."},
    };
    for (const auto& [path, value, message] : cases) {
        Json bundle = card();
        set(bundle, path, value);
        EXPECT_EQ(refusal(library::validate_bundle(bundle)), message) << path;
    }
}

TEST(CardBundle, ComparesTagsWithoutCaseAndSpacing) {
    // Tabs and no-break spaces count as spacing too: a run becomes one space, the ends are
    // trimmed, and Cyrillic letters are lowered like Latin ones.
    EXPECT_EQ(library::normalize_tag("  Общая\t\u00A0 БИОЛОГИЯ "), "общая биология");
    EXPECT_EQ(library::normalize_tag(" \n"), "");
}

TEST(CardBundle, KeepsWhatAProgramProtectsInItsNotes) {
    // The question "own" isn't in the protected list below and so stays the learner's to change,
    // while "r" and both quizzes are protected.
    const Json stored = test::json(
        "{'description': 'd', 'recallItems': [{'id': 'r', 'prompt': 'p', 'answer': 'a'}, {'id': 'own', 'prompt': 'x'}],"
        "'quizzes': [{'id': 'q', 'prompt': 'p', 'items': [{'id': '1', 'text': 'a', 'isCorrect': true},"
        "{'id': '2', 'text': 'b'}]}, {'id': 'z', 'items': []}]}");
    const Json protection =
        test::json("{'protectedCard': true, 'protectedRecallIds': ['r'], 'protectedQuizIds': ['q', 'z']}");
    // The title stays free even on a protected card; the description doesn't. Adding a null
    // assignment counts as a change, but a null explanation in an answer equals an absent one.
    // Quizzes may change places, while the answers within a protected quiz may not.
    const struct {
        const char* path;
        Json value;
        bool allowed;
    } cases[] = {
        {"title", "new", true},
        {"description", "new", false},
        {"assignment", nullptr, false},  // absent before
        {"recallItems/1/prompt", "new", true},
        {"recallItems/0/answer", "new", false},
        {"recallItems/0/id", "gone", false},
        {"quizzes/0/items/0/explanation", "new", false},
        {"quizzes/0/items/1/explanation", nullptr, true},
        {"quizzes", Json::array({stored["quizzes"].items()->at(1), stored["quizzes"].items()->at(0)}), true},
        {"quizzes/0/items",
         Json::array({Json{{"id", "2"}, {"text", "b"}}, Json{{"id", "1"}, {"text", "a"}, {"isCorrect", true}}}), false},
    };
    for (const auto& [path, value, allowed] : cases) {
        Json updated = stored;
        set(updated, path, value);
        EXPECT_EQ(refusal(library::verify_program_note(protection, stored, updated)).empty(), allowed) << path;
    }
    // Without any protection even the loss of the whole contents is allowed.
    EXPECT_EQ(refusal(library::verify_program_note(nullptr, stored, Json::object())), "");
}
