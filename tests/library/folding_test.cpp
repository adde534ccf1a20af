/*
 * Checks how the queue of unsent edits is kept short: later saves are folded into an entry still
 * waiting, and things created and deleted before sending disappear from it. The tests make edits
 * through Editor and compare queued(), the entries not retired, in order of sequence. Folding has
 * to stop where another entry depends on the order or on the earlier wording, and several tests
 * build just such a case.
 */
#include <gtest/gtest.h>

#include "library/editor.h"

namespace {

using test::Editor;
using test::id;

const std::string deck_id = id("D01");
const std::string card_id = id("C01");

// The queue without what was folded away: "card create, deck update".
std::string queued(Editor& editor) {
    // The inner query sets the order in which the entries are joined. An empty queue would give
    // null, which coalesce turns into an empty text.
    return editor.text("SELECT coalesce(group_concat(entity_kind||' '||action,', '),'') FROM"
                       " (SELECT * FROM local_outbox WHERE sync_retired=0 ORDER BY sequence)");
}
std::int64_t images(Editor& editor) { return editor.integer("SELECT count(*) FROM local_assets"); }

Json with_image(std::int64_t revision, char shade) {
    Json change = Editor::card(card_id, deck_id, revision, "Карточка " + std::to_string(revision), {"picture"});
    // Every shade gets its own asset id: 'A' gives P10, 'B' gives P11 and 'T', the last one used,
    // P29. Each save therefore brings a new image instead of reusing the one before.
    change.set("uploads", Json{{"picture", Json{{"assetId", id("P" + std::to_string(10 + shade - 'A'))},
                                                {"base64", test::png_base64(shade)}}}});
    return change;
}
Json linking(const std::string& card, std::int64_t revision, const std::string& target) {
    // card() sets the title inside the paragraph of its text node, so the link becomes part of the
    // document.
    return Editor::card(card, deck_id, revision, "<a data-card-id=\"" + target + "\">связь</a>");
}
// The ids of the quiz and its answers stay the same between saves, so two versions differ only in
// the wording of the prompt.
Json asking(std::int64_t revision, const char* prompt) {
    Json change = Editor::card(card_id, deck_id, revision);
    Json bundle = change["bundle"];
    const Json answer{{"id", id("A01")}, {"text", "да"}, {"correct", true}};
    const Json other{{"id", id("A02")}, {"text", "нет"}, {"correct", false}};
    bundle.set("quizzes", Json::array({Json{{"id", id("Q01")},
                                            {"context", Json{{"kind", "card"}}},
                                            {"prompt", prompt},
                                            {"items", Json::array({answer, other})}}}));
    change.set("bundle", std::move(bundle));
    return change;
}

TEST(Folding, KeepsOneOperationOfACardThatNobodyWasSent) {
    Editor editor;
    editor.edit(Editor::deck(deck_id));
    // Kept so that the first request can be sent again after later saves have been folded into its
    // entry.
    const std::string first = library::new_operation_id();
    editor.edit(with_image(0, 'A'), first);
    editor.edit(Editor::selection(id("S01"), "create", {card_id}));  // waits for the card
    // Nineteen updates take the card from revision 1 to 20, each with a new title and image.
    for (std::int64_t revision = 1; revision < 20; ++revision) {
        const Json saved = editor.edit(with_image(revision, static_cast<char>('A' + revision)));
        ASSERT_EQ(saved["localRevision"], Json(revision + 1)) << saved.dump();
    }
    // The card keeps its first place, ahead of the selection that needs it, and is still a create,
    // now with the content of the last save. The last "deck create" is the selection, which is
    // queued as a deck.
    EXPECT_EQ(queued(editor), "deck create, card create, deck create");
    EXPECT_EQ(editor.text("SELECT json_extract(payload,'$.bundle.title') FROM local_outbox WHERE entity_kind='card'"),
              "Карточка 19");
    // The images of the nineteen earlier versions are gone, because neither the card nor the queue
    // uses them any more.
    EXPECT_EQ(images(editor), 1);
    EXPECT_EQ(editor.integer("SELECT count(*) FROM pragma_foreign_key_check"), 0);

    // Repeated late, the first request is refused and changes nothing.
    EXPECT_EQ(editor.edit(with_image(0, 'A'), first).text(), "Локальные данные изменились. Откройте материал снова.");
    EXPECT_EQ(queued(editor), "deck create, card create, deck create");
}

TEST(Folding, GivesTheRoomOfForgottenSavesBack) {
    Editor editor;
    const auto pages = [&] {
        // Counts the pages in use. Pages that SQLite frees stay in the file, so the file size
        // alone would not show that room was given back.
        return editor.integer("SELECT page_count-freelist_count FROM pragma_page_count,pragma_freelist_count");
    };
    const std::int64_t before = pages();
    int made = 100;
    const auto next_id = [&] { return id(std::to_string(made++)); };
    for (int round = 0; round < 20; ++round) {
        const std::string deck = next_id();
        editor.edit(Editor::deck(deck));
        for (int number = 0; number < 10; ++number) {
            Json change = Editor::card(next_id(), deck, 0);
            Json bundle = change["bundle"];
            // Twenty rounds of ten cards write about 600,000 characters in descriptions alone, far
            // more than fifty pages hold at SQLite's default size of 4,096 bytes.
            bundle.set("description", std::string(3000, 'x'));
            change.set("bundle", std::move(bundle));
            editor.edit(change);
        }
        editor.edit(Editor::removal("deck", deck));
    }
    EXPECT_EQ(queued(editor), "");
    EXPECT_LT(pages() - before, 50);
}

TEST(Folding, KeepsTheOrderThatLinksNeed) {
    Editor editor;
    editor.edit(Editor::deck(deck_id));
    editor.edit(Editor::card(card_id, deck_id, 0));
    editor.edit(linking(id("C02"), 0, card_id));
    // C02 links to C01, and now C01 links back. Folded into its create, that link would be sent
    // before C02 exists. The first of these four saves therefore gets an entry after C02, and the
    // other three fold into it.
    for (std::int64_t revision = 1; revision < 5; ++revision) editor.edit(linking(card_id, revision, id("C02")));
    EXPECT_EQ(queued(editor), "deck create, card create, card create, card update");
}

TEST(Folding, KeepsTheWordingThatWasLearned) {
    Editor editor;
    editor.edit(Editor::deck(deck_id));
    ASSERT_TRUE(editor.edit(asking(0, "Да?")).members());
    // Writes a study run that mentions the card straight into the tables, and then its queue
    // entry, which stands after the card's create.
    editor.run("INSERT INTO local_learning_study_work(scope,id,deck_id,route_id,revision,run) VALUES (?,'R',?,?,1,?)",
               editor.scope, deck_id, deck_id, Json{{"cardId", card_id}}.dump());
    editor.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,"
               "payload,receipt) VALUES (?,'O','study_run','R','create',1,'','{}','{}')",
               editor.scope);
    // The prompt is unchanged, so this save can still fold into the create ahead of the study run.
    editor.edit(asking(1, "Да?"));
    EXPECT_EQ(queued(editor), "deck create, card create, study_run create");
    // The run was made with the old wording. The new one has to come after it, as a separate
    // update.
    editor.edit(asking(2, "Разве?"));
    EXPECT_EQ(queued(editor), "deck create, card create, study_run create, card update");
    // Nothing stands behind that update yet, so the third wording replaces the second in it.
    editor.edit(asking(3, "Неужели?"));
    EXPECT_EQ(queued(editor), "deck create, card create, study_run create, card update");
    // The study run still needs the card, so the deletion is queued after the other entries
    // instead of cancelling them.
    editor.edit(Editor::removal("card", card_id));
    EXPECT_EQ(queued(editor), "deck create, card create, study_run create, card update, card delete");
}

TEST(Folding, ForgetsWhatWasMadeAndDeletedHere) {
    Editor editor;
    editor.edit(Editor::deck(deck_id));
    editor.edit(with_image(0, 'A'));
    editor.edit(Editor::route(id("R01"), deck_id, "create", card_id));
    const std::string removal = library::new_operation_id();
    // The deck, its card, the image and the route were all made here and not sent, so deleting the
    // deck leaves nothing for the server to hear about.
    const Json removed = editor.edit(Editor::removal("deck", deck_id), removal);
    EXPECT_EQ(queued(editor), "");
    EXPECT_EQ(images(editor), 0);
    EXPECT_EQ(editor.edit(Editor::removal("deck", deck_id), removal), removed);  // repeated, it gets its receipt

    // A card that another one still links to, or links to in an earlier version, has to be known.
    editor.edit(Editor::deck(id("D02")));
    // The builders used here put cards into deck_id, which was just deleted, so this moves them to
    // D02.
    const auto of = [](Json change) {
        Json bundle = change["bundle"];
        bundle.set("deckId", id("D02"));
        change.set("bundle", std::move(bundle));
        return change;
    };
    editor.edit(of(Editor::card(id("C03"), deck_id, 0)));
    editor.edit(of(linking(id("C04"), 0, id("C03"))));
    // C04 still links to C03, so both the create and the delete of C03 stay in the queue.
    editor.edit(Editor::removal("card", id("C03")));
    EXPECT_EQ(queued(editor), "deck create, card create, card create, card delete");
    // Nothing links to C04, so its create vanishes and no delete is queued. The card entries that
    // remain are those of C03.
    editor.edit(Editor::removal("card", id("C04")));
    EXPECT_EQ(queued(editor), "deck create, card create, card delete");
}

}  // namespace
