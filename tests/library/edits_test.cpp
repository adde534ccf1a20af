/*
 * Checks what an edit does to the local library: its answer, the stored rows and images, and the
 * entry queued for the server. Each test builds its own Editor, so nothing carries over between
 * them. Tests of refusals take a digest with everything() first and compare it afterwards, which
 * shows that a failed edit was undone completely. Some tests write to the tables directly to set
 * up states that no edit makes, such as an entry already sent or refused by the server.
 */
#include <gtest/gtest.h>

#include <set>

#include "base/text.h"
#include "library/editor.h"
#include "store/fingerprint.h"

namespace {

using test::Editor;
using test::id;
using test::must;
using test::png_base64;

const std::string deck_id = id("D01");
const std::string card_id = id("C01");
// edit() returns a refusal as its presented message, so these texts have to match it to the
// letter.
const char* const conflict = "Локальные данные изменились. Откройте материал снова.";
const char* const missing = "Материал недоступен на этом устройстве.";
const char* const forbidden = "Нет разрешения на это действие с локальными материалами.";

// A digest of everything in the database and the image store, to see that a refused edit left no trace.
std::string everything(Editor& editor) {
    std::string all;
    // For a table with columns a and b the inner query yields quote('a')||','||quote('b'), an
    // expression that joins a row into one text. quote() turns a null into the word NULL. A bare
    // null would make the whole row null, and group_concat would skip it. The search index is left
    // out here and read separately below.
    auto tables = must(editor.connection().query(
        "SELECT name, (SELECT group_concat('quote('||quote(c.name)||')','||'',''||') FROM pragma_table_info(m.name) c)"
        " FROM sqlite_master m WHERE type='table' AND name NOT LIKE 'local_card_search%'"
        " AND name!='sqlite_sequence' ORDER BY name"));
    while (must(tables.step())) {
        std::string columns = must(tables.text(1));
        // In single quotes the names would be string literals, and the digest would hold column
        // names instead of values. All quotes become double first, giving
        // quote("a")||","||quote("b").
        for (char& c : columns) c = c == '\'' ? '"' : c;
        // The separators were turned as well, so each "," goes back to ',' to be a string again.
        // The result is quote("a")||','||quote("b").
        for (std::size_t at; (at = columns.find("\",\"")) != std::string::npos;) columns.replace(at, 3, "','");
        all += must(tables.text(0)) + ": " +
               editor.text("SELECT group_concat(" + columns + ",char(10)) FROM \"" + must(tables.text(0)) + "\"") +
               "\n";
    }
    all += editor.text("SELECT group_concat(rowid||title||body) FROM local_card_search");
    // Directory order is unspecified, so the paths are sorted to give equal digests for equal
    // stores. Only the paths count, not the contents of the files.
    std::set<std::string> files;
    for (const auto& file : std::filesystem::directory_iterator(editor.library.images())) files.insert(file.path());
    for (const std::string& file : files) all += file + "\n";
    return store::fingerprint(all);
}

// F02 lies in F01 and the deck in F02, so deleting F01 has to reach two levels down.
TEST(Edits, ArrangeFoldersDecksAndSelections) {
    Editor editor;
    EXPECT_EQ(editor.edit(Editor::folder(id("F01"))),
              (Json{{"id", id("F01")}, {"parentId", nullptr}, {"title", "Папка"}, {"revision", 1}}));
    editor.edit(Editor::folder(id("F02"), "create", id("F01")));
    const Json deck = editor.edit(Editor::deck(deck_id, "create", id("F02")));
    EXPECT_EQ(deck["folderId"], Json(id("F02")));
    EXPECT_EQ(deck["createdAt"], Json(editor.now));
    EXPECT_EQ(deck["cardIds"], Json::array());
    editor.edit(Editor::card(card_id, deck_id, 0));
    editor.edit(Editor::card(id("C02"), deck_id, 0));

    EXPECT_EQ(editor.edit(Editor::selection(id("S01"), "create", {card_id}))["cardIds"], Json::array({card_id}));
    // The cards are given as C02, C01, against the order of their ids and of their creation. The
    // answer has to keep that order.
    const Json members = editor.edit(Editor::selection(id("S01"), "membership", {id("C02"), card_id}));
    EXPECT_EQ(members["cardIds"], Json::array({id("C02"), card_id}));
    EXPECT_EQ(members["revision"], Json(2));

    // A folder goes with everything below it, but never with its decks.
    EXPECT_TRUE(editor.edit(Editor::removal("folder", id("F01"))).is_null());
    EXPECT_EQ(editor.integer("SELECT count(*) FROM local_folders"), 0);
    EXPECT_EQ(editor.text("SELECT folder_id||'' FROM local_decks WHERE id=?", deck_id), "");
    // It is sent after the latest edits of all it touched: two folders and the deck.
    EXPECT_EQ(editor.integer("SELECT count(*) FROM local_outbox_dependencies WHERE sequence=(SELECT max(sequence) FROM"
                             " local_outbox)"),
              3);

    // Unlike a folder, a deck takes its contents along: both cards go, with their reference and
    // search rows, although the selection S01 listed them.
    EXPECT_TRUE(editor.edit(Editor::removal("deck", deck_id)).is_null());
    EXPECT_EQ(editor.integer("SELECT count(*) FROM local_cards"), 0);
    EXPECT_EQ(editor.integer("SELECT count(*) FROM local_card_refs"), 0);
    EXPECT_EQ(editor.integer("SELECT count(*) FROM local_card_search"), 0);
}

// The change carries an image, so running it a second time would show in the image store as well
// as in the tables.
TEST(Edits, AnswerARepeatedOperationOnce) {
    Editor editor;
    editor.edit(Editor::deck(deck_id));
    const std::string operation = library::new_operation_id();
    const Json change =
        Editor::upload(Editor::card(card_id, deck_id, 0, "Вода", {"image"}), "image", id("A01"), png_base64('A'));
    const Json answer = editor.edit(change, operation);
    ASSERT_EQ(answer["localRevision"], Json(1));
    EXPECT_EQ(answer["bundle"]["assets"].items()->front()["url"], Json("data:image/png;base64," + png_base64('A')));

    // Taken before the library is reopened, so the repeated request has to be answered from what
    // is stored, not from memory.
    const std::string before = everything(editor);
    editor.reopen();
    EXPECT_EQ(editor.edit(change, operation), answer);
    // The operation id is bound to the content of its request. The same id with a different change
    // is a conflict, and neither the old answer nor a new edit comes of it.
    Json other = change;
    other.set("learningChanged", false);
    EXPECT_EQ(editor.edit(other, operation), Json(conflict));
    EXPECT_EQ(everything(editor), before);
}

// Creates a card with two images, then updates it to drop one, keep one and add one.
TEST(Edits, SaveCardsWithTheirImages) {
    Editor editor;
    editor.edit(Editor::deck(deck_id));
    Json change = Editor::card(card_id, deck_id, 0, "Вода", {"kept", "dropped"});
    change = Editor::upload(change, "kept", id("A01"), png_base64('A'));
    change = Editor::upload(change, "dropped", id("A02"), png_base64('B'));
    const Json created = editor.edit(change);
    ASSERT_EQ(created["assetRefs"].items()->size(), 2u) << created.dump();
    // An answer has `previous` only when there was an earlier version to describe.
    EXPECT_FALSE(created.contains("previous"));
    const Json payload = editor.queued(card_id);
    // The queued payload leaves out the image bytes: the asset keeps its handle and type, with an
    // empty URL, and the preview URL is gone from the document.
    EXPECT_FALSE(payload.contains("uploads"));
    EXPECT_EQ(payload["learningChanged"], Json(true));
    EXPECT_EQ(payload["bundle"]["assets"].items()->front().dump(),
              R"({"id":"kept","mimeType":"image/png","source":"api","url":""})");
    EXPECT_FALSE(payload["bundle"]["document"].dump().contains("previewUrl"));

    // Without this the update could be folded into the waiting create, and the checks below would
    // not see a payload of its own.
    editor.send_all();
    // The new image comes first and "kept" second, the reverse of the order they were stored in.
    // "kept" has no upload this time, so its picture has to come from the store.
    change =
        Editor::upload(Editor::card(card_id, deck_id, 1, "Лёд", {"new", "kept"}), "new", id("A03"), png_base64('C'));
    // The context's earliest time travels with the queued edit as _editNotBefore.
    editor.who.earliest_time = 77;
    const Json updated = editor.edit(change);
    // The title and tags from before the edit, with the tag's double space as it was typed.
    EXPECT_EQ(updated["previous"].dump(), R"({"tags":["Общий  Тег"],"title":"Вода"})");
    EXPECT_EQ(updated["bundle"]["assets"].items()->at(0)["url"], Json("data:image/png;base64," + png_base64('C')));
    EXPECT_EQ(updated["bundle"]["assets"].items()->at(1)["url"], Json("data:image/png;base64," + png_base64('A')));
    EXPECT_EQ(editor.queued(card_id)["_editNotBefore"], Json(77));
    EXPECT_FALSE(editor.queued(card_id).contains("learningChanged"));
    EXPECT_EQ(editor.text("SELECT group_concat(handle) FROM local_card_assets"), "kept,new");

    // A lost file must not give its picture to its neighbour.
    editor.run("DELETE FROM local_card_assets WHERE handle='new'");
    // The bundle still lists both assets, but only "kept" has a row. If rows were paired with
    // assets by position, the first asset would now show the picture of the second.
    const Json opened = *editor.run_command(Json{{"type", "card"}, {"id", card_id}});
    EXPECT_EQ(opened["bundle"]["assets"].items()->at(0)["url"], Json(""));
    EXPECT_EQ(opened["bundle"]["assets"].items()->at(1)["url"], Json("data:image/png;base64," + png_base64('A')));

    // The title is "Лёд". Every word of a query has to match, so "льдом" spoils the search even
    // though "лёд" would match. The next query finds the card with "лед": ё counts as е, and case
    // is ignored.
    const Json found = *editor.run_command(Json{{"type", "search"}, {"query", "льдом лёд"}});
    EXPECT_EQ(found["cards"].items()->size(), 0u);
    EXPECT_EQ((*editor.run_command(Json{{"type", "search"}, {"query", "лед"}}))["cards"].items()->size(), 1u);
}

// The card is used in two places outside itself, as the deck's cover and in a route, and its
// deletion has to deal with both.
TEST(Edits, TakeADeletedCardOutOfItsDeck) {
    Editor editor;
    editor.edit(Editor::deck(deck_id));
    editor.edit(Editor::card(card_id, deck_id, 0));
    ASSERT_EQ(editor.edit(Editor::route(id("R01"), deck_id, "create", card_id))["revision"], Json(1));
    Json rename = Editor::deck(deck_id, "update");
    rename.set("coverCardId", card_id);
    ASSERT_EQ(editor.edit(rename)["coverCardId"], Json(card_id));

    EXPECT_TRUE(editor.edit(Editor::removal("card", card_id)).is_null());
    // The removal names only the card. The library adds the deck from the stored card before that
    // is gone.
    EXPECT_EQ(editor.queued(card_id)["deckId"], Json(deck_id));
    const Json structure = must(Json::parse(editor.text("SELECT structure FROM local_routes")));
    EXPECT_EQ(structure["sections"].items()->front()["items"], Json::array());
    EXPECT_EQ(structure["unsectionedItems"].items()->size(), 1u);
    // The deck can still be saved as the editor sends it: with the cover it knows.
    rename.set("coverCardId", editor.text("SELECT cover_card_id FROM local_decks").empty() ? Json() : Json(card_id));
    // Creating the deck gave revision 1 and setting the cover 2. This save gives 3, so deleting
    // the card did not raise the deck's revision, and an editor that is still open can go on
    // saving.
    EXPECT_EQ(editor.edit(rename)["revision"], Json(3));
}

// C01 and C02 keep the shared tag, while C03 is given another one. The rename therefore has two
// cards to change and one name it may not take.
TEST(Edits, RenameATagInTheWholeDeck) {
    Editor editor;
    editor.edit(Editor::deck(deck_id));
    for (const char* end : {"C01", "C02", "C03"}) editor.edit(Editor::card(id(end), deck_id, 0));
    Json other = Editor::card(id("C03"), deck_id, 1);
    Json bundle = other["bundle"];
    bundle.set("meta", Json{{"tags", Json::array({"Занят"})}});
    other.set("bundle", bundle);
    editor.edit(other);
    // Freezes the entries queued so far, so that the rename gets entries of its own.
    editor.send_all();
    const std::int64_t revision = editor.revision();
    // Somebody is writing on the first card.
    Json unsaved = Editor::card(card_id, deck_id, 1, "Недописано");
    Json draft = unsaved["bundle"];
    draft.set("id", card_id);
    // The draft is stored as based on revision 1, with the old tag still in its bundle.
    editor.run("INSERT INTO profile_work VALUES(?,?,?,?)", editor.who.user_id, editor.who.workspace_id,
               "editor-draft:edit:" + card_id, Json{{"bundle", draft}, {"localRevision", 1}}.dump());

    // Tags are compared without regard to case or spacing, so "ОБЩИЙ тег" means "Общий  Тег", and
    // " занят" collides with the "Занят" of C03.
    Json rename{{"kind", "deck_tag"}, {"id", deck_id}, {"tag", "ОБЩИЙ тег"}, {"title", " занят"}};
    EXPECT_EQ(editor.edit(rename), Json("Тег с таким названием уже есть в колоде."));
    rename.set("title", " Новый   Тег ");
    EXPECT_TRUE(editor.edit(rename).is_null());
    // One step for each changed card, C01 and C02. C03 never had the tag and is left alone.
    EXPECT_EQ(editor.revision(), revision + 2);
    EXPECT_EQ(editor.text("SELECT group_concat(normalized_tags) FROM local_cards ORDER BY id"),
              R"(["новый тег"],["новый тег"],["занят"])");
    EXPECT_EQ(editor.queued(card_id)["deckTag"].dump(), R"({"tag":"общий тег","title":"Новый Тег"})");
    // This has a new operation id, so it is no repeated request. No card has the old tag any more,
    // and the rename succeeds without changing a thing.
    EXPECT_TRUE(editor.edit(rename).is_null());
    EXPECT_EQ(editor.revision(), revision + 2);

    const Json kept =
        must(Json::parse(editor.text("SELECT document FROM profile_work WHERE id LIKE 'editor-draft:%'")));
    EXPECT_EQ(kept["bundle"]["meta"]["tags"], Json::array({"Новый Тег"}));
    unsaved.set("bundle", kept["bundle"]);
    // The rename gave the card a new revision. The draft's revision has to move along with its
    // tags, or saving the draft would be refused as a conflict and the writing lost.
    unsaved.set("expectedLocalRevision", kept["localRevision"]);
    EXPECT_EQ(editor.edit(unsaved)["summary"]["title"], Json("Недописано"));
}

// Sets up one valid library, then sends changes that each break a rule, and compares the digest
// after each.
TEST(Edits, RefuseBadInputWithoutATrace) {
    Editor editor;
    // C01 and C02 use up this limit, so creating C09 is refused with "2 из 2".
    editor.who.limits = Json{{"personal_cards", 2}};
    editor.edit(Editor::folder(id("F01")));
    editor.edit(Editor::folder(id("F02"), "create", id("F01")));
    editor.edit(Editor::deck(deck_id));
    editor.edit(Editor::card(card_id, deck_id, 0));
    editor.edit(Editor::card(id("C02"), deck_id, 0));
    editor.edit(Editor::selection(id("S01"), "create", {card_id}));
    editor.edit(Editor::deck(id("D02")));
    // With an installer digest the deck counts as installed, and updating it is forbidden.
    editor.run("UPDATE local_decks SET installer_digest='x' WHERE id=?", id("D02"));
    Json default_route = Editor::route(id("R01"), deck_id, "create", card_id);
    Json structure = default_route["structure"];
    // A default route can be created, but the cases below expect both its update and its deletion
    // to be refused.
    structure.set("isDefault", true);
    default_route.set("structure", structure);
    editor.edit(default_route);

    const auto with = [](Json change, const char* key, Json value) {
        change.set(key, std::move(value));
        return change;
    };
    // A valid update of C01 at its current revision with one key of the bundle replaced, so that
    // the refusal can only come from that key.
    const auto bundle = [&](const char* key, Json value) {
        Json change = Editor::card(card_id, deck_id, 1);
        return with(change, "bundle", with(change["bundle"], key, std::move(value)));
    };
    // Names an image that is neither stored nor uploaded. As it stands the card is refused; the
    // upload cases add a flawed upload to it.
    const Json picture = Editor::card(card_id, deck_id, 1, "Вода", {"image"});
    const struct {
        Json change;
        std::string message;
    } cases[] = {
        {nullptr, "Некорректный идентификатор материала."},
        {Editor::deck("81ARZ3NDEKTSV4RRFFQ69G5D01"), "Некорректный идентификатор материала."},
        {Editor::removal("tag", card_id), "Неизвестное действие с материалом."},
        {Editor::deck(deck_id), conflict},
        {Editor::deck(id("D09"), "update"), missing},
        {Editor::deck(id("D09"), "create", id("F09")), missing},
        {with(Editor::deck(id("D09")), "title", " \u2003"), "Введите название длиной до 255 символов."},
        {with(Editor::deck(id("D09")), "lineId", "x"), "Некорректный идентификатор линии колоды."},
        {with(Editor::deck(id("D09")), "deckKind", "x"), "Неизвестный тип материала."},
        {Editor::deck(id("D02"), "update"), forbidden},
        {Editor::folder(id("F01"), "update", id("F02")), "Выберите доступную родительскую папку."},
        {Editor::selection(id("S01"), "membership", {id("C02"), id("C09")}), missing},
        {with(Editor::selection(id("S01"), "membership", {}), "cardIds", 1), "Выберите карточки для подборки."},
        {with(Editor::selection(id("S01"), "update", {}), "coverCardId", nullptr), forbidden},
        {Editor::card(card_id, deck_id, 2), conflict},
        {Editor::card(card_id, id("D09"), 1), missing},
        {Editor::card(card_id, id("S01"), 1), forbidden},
        {Editor::card(id("C09"), deck_id, 0),
         "Достигнут лимит рабочего пространства. Карточки: 2 из 2. Удалите ненужное или войдите в аккаунт."},
        {bundle("meta", nullptr), "Документ карточки не поддерживается или слишком большой."},
        {bundle("document", std::string(262'144, 'x')), "Документ карточки не поддерживается или слишком большой."},
        {bundle("meta", Json{{"tags", Json::array({1})}}), "Некорректные теги карточки."},
        {bundle("document", Json{{"schemaVersion", 1}}), "Формат карточки не поддерживается."},
        {picture, missing},
        {Editor::upload(picture, "image", "x", png_base64('A')), "Некорректный идентификатор изображения."},
        {Editor::upload(picture, "image", id("A01"), "?"), "Повреждённое изображение."},
        {Editor::upload(picture, "image", id("A01"), "R0lGODlh"),
         "Выберите изображение PNG, JPEG, GIF или WebP до 10 МБ."},
        {Editor::upload(picture, "image", id("A01"), std::string(13'981'017, 'A')),
         "Размер изображения превышает 10 МБ."},
        // The image is stored, and then a rule that comes later refuses the card.
        {Editor::upload(with(picture, "bundle",
                             with(picture["bundle"], "assets",
                                  Json::array({picture["bundle"]["assets"].items()->front(),
                                               Json{{"id", "lost"}, {"mimeType", "image/png"}}}))),
                        "image", id("A01"), png_base64('A')),
         missing},
        {Editor::removal("route", id("R01")), forbidden},
        {Editor::route(id("R01"), deck_id, "update", card_id), forbidden},
        {Editor::route(id("R02"), deck_id, "create", id("C09")), missing},
        {Editor::route(id("R02"), id("S01"), "create", card_id), missing},
        {with(Editor::removal("deck_tag", deck_id), "tag", "x"), "Некорректный тег колоды."},
    };
    const std::string before = everything(editor);
    for (const auto& [change, message] : cases) {
        // Cut short because one of the changes holds almost 14 million characters.
        EXPECT_EQ(editor.edit(change), Json(message)) << change.dump().substr(0, 300);
        // Compared after every case, so a trace is reported with the change that left it.
        EXPECT_EQ(everything(editor), before) << change.dump().substr(0, 300);
    }
    // The change itself is valid here, so it is the operation id "1" that is refused.
    EXPECT_EQ(editor.edit(Editor::deck(id("D09")), "1"), Json("Некорректный идентификатор операции."));
    // Comes last, because from here on every edit through this editor is forbidden.
    editor.who.can_edit = false;
    EXPECT_EQ(editor.edit(Editor::deck(id("D09"))), Json(forbidden));
    EXPECT_EQ(everything(editor), before);
}

TEST(Edits, SurviveAFullAndAReadOnlyDisk) {
    Editor editor;
    editor.edit(Editor::deck(deck_id));
    const std::string before = everything(editor);

    const std::int64_t pages = editor.integer("PRAGMA page_count");
    editor.integer("PRAGMA max_page_count=" + std::to_string(pages));
    Json large = Editor::card(card_id, deck_id, 0, "Вода");
    Json bundle = large["bundle"];
    // Long enough that free space in the existing pages cannot hold it.
    bundle.set("note", std::string(200'000, 'x'));
    large.set("bundle", bundle);
    EXPECT_EQ(editor.edit(large), Json("Недостаточно места. Освободите место и повторите сохранение."));
    EXPECT_EQ(everything(editor), before);
    // Lifts the limit again, or the last save of this test would fail too.
    editor.integer("PRAGMA max_page_count=1000000");

    editor.connection().script("PRAGMA query_only=ON").value();
    EXPECT_EQ(editor.edit(large), Json("Не удалось выполнить операцию с локальным хранилищем."));
    editor.connection().script("PRAGMA query_only=OFF").value();
    EXPECT_EQ(everything(editor), before);
    // The same card is accepted as new, at revision 1: the two failed attempts left neither a card
    // nor a revision behind.
    EXPECT_EQ(editor.edit(large)["localRevision"], Json(1));
}

// The server refused a route's title; the corrected route takes the place of the refused one.
TEST(Edits, CorrectARefusedRoute) {
    Editor editor;
    editor.edit(Editor::deck(deck_id));
    editor.edit(Editor::card(card_id, deck_id, 0));
    editor.edit(Editor::route(id("R01"), deck_id, "create", card_id));
    editor.run("UPDATE local_outbox SET sync_receipt='{\"status\":\"rejected\",\"code\":\"validation\","
               "\"fields\":{\"title\":[]}}' WHERE entity_id=?",
               id("R01"));
    Json corrected = Editor::route(id("R01"), deck_id, "update", card_id);
    Json structure = corrected["structure"];
    structure.set("title", "Лучше");
    corrected.set("structure", structure);
    // The text below joins each action with its retired flag. The refused create is retired, and
    // the correction is queued as a create although it was sent as an update, since the server has
    // no such route yet.
    ASSERT_EQ(editor.edit(corrected)["revision"], Json(2));
    EXPECT_EQ(editor.text("SELECT group_concat(action||sync_retired) FROM local_outbox WHERE entity_id=?", id("R01")),
              "create1,create0");
    EXPECT_EQ(editor.integer("SELECT count(*) FROM local_sync_replacements"), 1);
    // No entry waits for one of this route's entries. A correction that waited for the refused
    // create would be held up by it.
    EXPECT_EQ(editor.integer("SELECT count(*) FROM local_outbox_dependencies d JOIN local_outbox o"
                             " ON o.sequence=d.depends_on AND o.entity_id=?",
                             id("R01")),
              0);

    // Now the correction is being sent. The next edit must not take its place as well: the server would have the route
    // already, and the conflict would cost the edit.
    editor.run("UPDATE local_outbox SET frozen_envelope=x'7b7d' WHERE entity_id=? AND sync_retired=0", id("R01"));
    structure.set("title", "Ещё лучше");
    corrected.set("structure", structure);
    // The revision that the correction returned.
    corrected.set("expectedRevision", 2);
    // This time the entry being sent stays as it is, and the edit joins the queue behind it as an
    // update of its own.
    ASSERT_EQ(editor.edit(corrected)["revision"], Json(3));
    EXPECT_EQ(editor.text("SELECT group_concat(action||sync_retired) FROM local_outbox WHERE entity_id=?", id("R01")),
              "create1,create0,update0");
}

}  // namespace
