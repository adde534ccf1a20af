/*
 * Follows local edits on their way out and the server's answers on their way in. An edit lands in
 * local_outbox, prepare freezes it into an envelope and offers it, and ack settles it with a
 * receipt, after which the next one can be offered. Snapshots collected over several pages are
 * covered too, because an answer that arrives between two pages makes them unusable. Some outbox
 * rows are inserted directly to reach states that an edit alone wouldn't give.
 */
#include <gtest/gtest.h>

#include "exchange.h"

using test::Exchange, test::id, test::json;

namespace {
const std::string deck_id = id("D01");
const std::string card_id = id("C01");
const std::string route_id = id("R01");

// Gives the next offer, null when nothing is ready, or a string when the request is refused.
// Operations named in skipped are passed over.
Json next(Exchange& device, Json::Array skipped = {}) {
    return device.sync({{"type", "prepare"}, {"generation", "g1"}, {"skipped", Json::array(std::move(skipped))}});
}
// The envelope travels as text because the fingerprint is taken over its exact bytes. It is parsed
// only to look at single members.
Json envelope(const Json& offer) { return test::must(Json::parse(offer["envelope"].text())); }
Json ack(Exchange& device, const Json& receipt) { return device.sync({{"type", "ack"}, {"receipt", receipt}}); }
// Since sync returns a refusal as a string, comparing an answer with this value checks both that
// it was refused and why.
const Json conflict = "Локальные данные изменились. Откройте материал снова.";
}  // namespace

// One operation that waits for another: when is it offered?
TEST(Exchange, SendsWhatWaitsForNothing) {
    // The prerequisite must be applied or retired, and if something replaced it, that replacement
    // must be applied as well. So "applied, but replaced" still waits, because its replacement has
    // no receipt yet. A plain rating is more lenient and also follows a conflict, but not when its
    // payload has _signedRecallRevision or its action is "import".
    const struct {
        const char* name;
        const char* kind;  // of the waiting operation
        const char* action;
        const char* payload;
        const char* earlier;  // its prerequisite's receipt
        bool retired;
        const char* replacement;  // the receipt of what replaced it; null: nothing did
        bool offered;
    } cases[] = {
        {"unsent", "card", "update", "{}", nullptr, false, nullptr, false},
        {"applied", "card", "update", "{}", "applied", false, nullptr, true},
        {"in conflict", "card", "update", "{}", "conflict", false, nullptr, false},
        {"refused", "card", "update", "{}", "rejected", false, nullptr, false},
        {"retired", "card", "update", "{}", "conflict", true, nullptr, true},
        {"replaced by something unsent", "card", "update", "{}", "conflict", true, "", false},
        {"replaced by something refused", "card", "update", "{}", "conflict", true, "rejected", false},
        {"replaced and applied", "card", "update", "{}", "conflict", true, "applied", true},
        {"applied, but replaced", "card", "update", "{}", "applied", false, "", false},
        {"a rating after a conflict", "review_event", "rate", "{}", "conflict", false, nullptr, true},
        {"a rating after something unsent", "review_event", "rate", "{}", nullptr, false, nullptr, false},
        {"a signed rating after a conflict", "review_event", "rate", R"({"_signedRecallRevision":"r"})", "conflict",
         false, nullptr, false},
        {"a carried-over rating after a conflict", "review_event", "import", "{}", "conflict", false, nullptr, false},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.name);
        // Each case gets a new device, as the rows use fixed sequence numbers.
        Exchange device;
        const auto add = [&](int sequence, const char* kind, const char* action, const char* payload,
                             const char* status) {
            // Null and "" both mean that there is no receipt yet. For a replacement they differ:
            // "" still adds the row, while null adds none.
            const std::string receipt = status && *status ? Json{{"status", status}}.dump() : "";
            // The operation id is built from the sequence, so sequence 2 becomes "op2". An empty
            // receipt is stored as NULL, which is how an unanswered operation looks.
            device.run("INSERT INTO local_outbox(sequence,scope,operation_id,entity_kind,entity_id,action,"
                       "local_revision,request_hash,payload,receipt,sync_receipt) VALUES (?1,?2,'op'||?1,?3,'e'||?1,?4,"
                       "1,'',?5,'{}',nullif(?6,''))",
                       sequence, device.scope, kind, action, payload, receipt);
        };
        add(1, "deck", "update", "{}", expected.earlier);
        add(2, expected.kind, expected.action, expected.payload, nullptr);
        // The waiting operation comes first and its prerequisite second: 2 waits for 1.
        device.run("INSERT INTO local_outbox_dependencies VALUES (2,1)");
        device.run("UPDATE local_outbox SET sync_retired=? WHERE sequence=1", expected.retired);
        if (expected.replacement) {
            add(3, "deck", "update", "{}", expected.replacement);
            // The replaced operation comes first: 1 was replaced by 3.
            device.run("INSERT INTO local_sync_replacements VALUES (1,3)");
        }
        // The other two are skipped because an unsent op1 or op3 could be offered instead and hide
        // whether op2 is ready.
        EXPECT_EQ(next(device, {"op1", "op3"})["operationId"] == Json("op2"), expected.offered);
    }
}

// The first prepare fixes the envelope, and only a valid receipt releases it. Were it built anew
// for each request, a later edit would change the bytes under an operation id that the server may
// already have seen.
TEST(Exchange, OffersTheSameBytesUntilTheyAreAnswered) {
    Exchange device;
    // An empty outbox is no error.
    EXPECT_TRUE(next(device).is_null());
    device.edit(Exchange::deck(deck_id));
    const std::string operation = device.text("SELECT operation_id FROM local_outbox");
    const Json offer = next(device);
    // The whole text is compared, with its keys in alphabetical order, because any other order
    // would give another fingerprint. baseRevision is null, as the server has no revision of this
    // deck yet.
    EXPECT_EQ(offer["envelope"].text(),
              R"({"action":"create","baseRevision":null,"dependsOn":[],"generation":"g1","id":")" + deck_id +
                  R"(","kind":"deck","operationId":")" + operation + R"(","payload":)" +
                  envelope(offer)["payload"].dump() + R"(,"protocolVersion":1})");
    EXPECT_EQ(offer["fingerprint"], Json(store::fingerprint(offer["envelope"].text())));
    // An edit that came meanwhile changes nothing of it, nor does a restart.
    Json renamed = Exchange::deck(deck_id, "update");
    renamed.set("title", "Другая");
    // The rename becomes a second operation and waits behind the first. It is the one offered at
    // the end of this test.
    device.edit(renamed);
    device.reopen();
    EXPECT_EQ(next(device), offer);
    // The database itself refuses to clear a frozen envelope, so even a direct UPDATE can't thaw
    // it. The call goes to the connection because the failure is the expected result.
    EXPECT_FALSE(device.connection().run("UPDATE local_outbox SET frozen_envelope=NULL").has_value());

    Json receipt = Exchange::receipt(offer, "applied", 4);
    Json wrong = receipt;
    // A receipt for other bytes than those offered settles nothing.
    wrong.set("fingerprint", store::fingerprint("other"));
    EXPECT_EQ(ack(device, wrong), conflict);
    wrong = receipt;
    // A revision must be a whole number. The fingerprint is right this time, so only the revision
    // can be the reason for the refusal.
    wrong.set("revision", 4.5);
    EXPECT_EQ(ack(device, wrong), conflict);
    // "Not now" isn't an answer.
    Json blocked = Exchange::receipt(offer, "blocked");
    blocked.set("code", "assets_required");
    EXPECT_TRUE(ack(device, blocked).is_null());
    // The code is kept for the state request to show, while the operation remains unanswered and
    // is offered again unchanged.
    EXPECT_EQ(device.sync({{"type", "state"}})["blocked"], Json("assets_required"));
    EXPECT_EQ(next(device), offer);

    EXPECT_TRUE(ack(device, receipt).is_null());
    EXPECT_TRUE(ack(device, receipt).is_null()) << "the answer was lost on its way and is given again";
    // Repeating the same answer is harmless, but a different one for a settled operation is
    // refused.
    EXPECT_EQ(ack(device, Exchange::receipt(offer, "rejected")), conflict);
    const Json second = next(device);
    // The revision 4 from the receipt becomes the base of the rename, although the rename was made
    // before that answer came.
    EXPECT_EQ(envelope(second)["baseRevision"], Json(4));
    // Only the rename is left; the answered operation no longer counts.
    EXPECT_EQ(device.sync({{"type", "state"}})["pending"], Json(1));
}

TEST(Exchange, OffersTheNextEditWithTheAnswerToTheLast) {
    Exchange device;
    device.edit(Exchange::deck(deck_id));
    device.edit(Exchange::deck(id("D02")));
    // An ack that carries a "next" member returns the following offer, so one request both settles
    // an operation and asks for another.
    const auto ack_and_ask = [&](const Json& offer) {
        return device.sync({{"type", "ack"},
                            {"receipt", Exchange::receipt(offer, "applied")},
                            {"next", {{"generation", "g1"}, {"skipped", Json::array()}}}});
    };
    // Offers follow the order of the edits, so settling D01 brings D02.
    const Json second = ack_and_ask(next(device));
    EXPECT_EQ(envelope(second)["id"], Json(id("D02")));
    // The server gave its answer, whatever comes next.
    device.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,"
               "payload,receipt) VALUES (?,'damaged','study_open',?,'import',1,'','[]','{}')",
               device.scope, card_id);
    // The answer is the refusal of the damaged operation, yet the receipt for D02 has been stored:
    // only the damaged one is still pending. If both steps were undone together, D02 would be sent
    // again and again.
    EXPECT_TRUE(ack_and_ask(second).is_string());
    EXPECT_EQ(device.sync({{"type", "state"}})["pending"], Json(1));
}

// A restored backup sends again what the server has long had, and what others have changed since.
TEST(Exchange, ShowsWhatOthersMadeOfAnEditThatIsSentAgain) {
    // The record pulled below has revision 9. An edit applied at 4 is older than it, so the other
    // title wins. An edit applied at 10 came after it, so the local title stays.
    for (const auto& [receipt, title] : {std::pair(4, "Чужая"), std::pair(10, "Колода")}) {
        Exchange device;
        device.edit(Exchange::deck(deck_id));
        const Json offer = next(device);
        // The edit has no answer yet, so the record is kept but not shown. The ack then decides
        // between the two without another pull.
        device.pull({Exchange::server_deck(deck_id, 9, nullptr, "Чужая")});
        EXPECT_EQ(device.titles("local_decks"), "Колода");
        ack(device, Exchange::receipt(offer, "applied", receipt));
        EXPECT_EQ(device.titles("local_decks"), title);
    }
}

// A test session names its result route locally, and the server may choose another id. The receipt
// joins the two, after which the local row and a waiting edit must both go by the server's id.
TEST(Exchange, SendsEditsOfATestsRouteUnderTheServersName) {
    Exchange device;
    device.edit(Exchange::deck(deck_id));
    // The deck and the card are settled first, so that the next offer below is the test session.
    ack(device, Exchange::receipt(next(device), "applied"));
    device.edit(Exchange::card(card_id, deck_id, 0));
    ack(device, Exchange::receipt(next(device), "applied", 2));
    const std::string own = id("R01"), theirs = id("R02");
    Json route = Exchange::route(own, deck_id, "update", card_id);
    // The route is written directly, under the id that the session's payload gives as its
    // resultRoute.
    device.run("INSERT INTO local_routes VALUES (?,?,?,1,?)", device.scope, own, deck_id, route["structure"].dump());
    device.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,"
               "payload,receipt) VALUES (?,?,'test_session',?,'result_route',1,'',?,'{}')",
               device.scope, library::new_operation_id(), id("AT1"),
               Json{{"deckId", deck_id}, {"resultRoute", Json{{"id", own}}}}.dump());
    Json structure = route["structure"];
    structure.set("title", "Мои ошибки");
    route.set("structure", structure);
    // This edit queues behind the session, so the server's id arrives while it is still unsent and
    // names the old one.
    ASSERT_TRUE(device.edit(route).is_object());

    Json receipt = Exchange::receipt(next(device), "applied", 3);
    receipt.set("resultRoute", {{"route_id", theirs}});
    receipt.set("resultRouteRevision", 4);
    ASSERT_TRUE(ack(device, receipt).is_null());
    // The row has moved to the server's id and kept the edited title. A receipt that overwrote the
    // structure would lose the edit.
    EXPECT_EQ(device.text("SELECT id||(structure->>'$.title') FROM local_routes"), theirs + "Мои ошибки");
    const Json sent = envelope(next(device));
    EXPECT_EQ(sent["id"], Json(theirs));
    EXPECT_EQ(sent["payload"]["structure"]["title"], Json("Мои ошибки"));
}

// The server gives questions and images ids of its own and may store an image as different bytes.
// The receipt maps the local names to these, the new image is then fetched, and later edits are
// translated as they go out.
TEST(Exchange, NamesQuestionsAndImagesAsTheServerDoes) {
    Exchange device;
    device.edit(Exchange::deck(deck_id));
    ack(device, Exchange::receipt(next(device), "applied"));
    const std::string own = id("A01"), theirs = id("A02");
    Json change =
        Exchange::upload(Exchange::card(card_id, deck_id, 0, "Вода", {"image"}), "image", own, test::png_base64('A'));
    ASSERT_TRUE(device.edit(change).is_object());
    const Json offer = next(device);
    const Json reference = offer["assetRefs"].items()->front();
    // The bytes can be read back by the reference in the offer, which is what an upload needs.
    EXPECT_EQ(device.sync({{"type", "read_asset"}, {"reference", reference}}), Json(test::png_base64('A')));

    // These bytes differ from the uploaded ones, so the hash differs too and the local copy can't
    // stand in for them.
    const std::string bytes = "\x89PNG\r\n\x1a\n"
                              "theirs";
    const Json canonical{{"assetId", theirs},
                         {"bytesHash", store::fingerprint(bytes)},
                         {"mimeType", "image/png"},
                         {"byteCount", bytes.size()}};
    Json mapped = canonical;
    mapped.set("handle", "image");
    // The hash of the bytes that were sent ties the server's image to the upload it was made from.
    mapped.set("originalHash", reference["bytesHash"]);
    Json receipt = Exchange::receipt(offer, "applied", 2);
    receipt.set("assessmentMapping", {{"question", "server-question"}});
    // The map is keyed by the local asset id. A03 was not in the offer, so the whole receipt is
    // refused, and the corrected one can still be accepted afterwards.
    receipt.set("assetMapping", {{id("A03"), mapped}});
    EXPECT_EQ(ack(device, receipt), conflict) << "an image that was never sent";
    receipt.set("assetMapping", {{own, mapped}});
    ASSERT_TRUE(ack(device, receipt).is_null());

    // The server's image is fetched, and only the very one.
    Json awaited = canonical;
    // The list also says which upload an image replaces. The handle is left out, since it belongs
    // to the card's reference and not to the image.
    Json original = reference;
    original.erase("handle");
    awaited.set("original", original);
    EXPECT_EQ(device.sync({{"type", "pending_assets"}}), Json::array({awaited}));
    const auto write = [&](const std::string& content) {
        return device.sync({{"type", "write_asset"}, {"reference", canonical}, {"base64", base64::encode(content)}});
    };
    // One extra byte changes the checksum, and the image stays on the list until the right bytes
    // are written.
    EXPECT_EQ(write(bytes + "!"), Json("Контрольная сумма изображения не совпала."));
    EXPECT_TRUE(write(bytes).is_null());
    EXPECT_EQ(device.sync({{"type", "pending_assets"}}), Json::array());

    // An edit made before the answer still names the upload and gets the server's names when it is sent.
    const Json payload{{"bundle", {{"recallItems", Json::array({{{"clientKey", "question"}}, {{"id", "known"}}})}}},
                       {"assetRefs", Json::array({{{"handle", "image"}, {"assetId", own}}})},
                       {"_editNotBefore", 5}};
    device.run("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,"
               "payload,receipt) VALUES (?,'later','card',?,'update',2,'',?,'{}')",
               device.scope, card_id, payload.dump());
    // The clientKey is looked up in the mapping from the earlier receipt, while a question with an
    // id gets that same id as its serverId.
    const Json sent = envelope(next(device))["payload"];
    EXPECT_EQ(sent["bundle"]["recallItems"], json("[{'clientKey':'question','serverId':'server-question'},"
                                                  "{'id':'known','serverId':'known'}]"));
    EXPECT_EQ(sent["assetRefs"].items()->front()["assetId"], Json(theirs));
    // A member meant for the device alone is taken out before sending.
    EXPECT_FALSE(sent.contains("_editNotBefore"));
    // The translation happens in the envelope only. The stored payload keeps the local names.
    EXPECT_EQ(device.text("SELECT payload FROM local_outbox WHERE operation_id='later'"), payload.dump());
}

// Pages are staged until the last one and then replace the visible library in one step. The staged
// pages survive a restart, so the download can go on from the offset that snapshot_state reports.
TEST(Exchange, CollectsASnapshotAcrossRestarts) {
    Exchange device;
    device.pull({Exchange::server_deck(deck_id, 1), Exchange::server_card(card_id, deck_id, 1),
                 Exchange::server_card(id("C02"), deck_id, 1, "Старая")});
    device.edit(Exchange::card(id("C03"), deck_id, 0, "Только здесь"));
    // The offset counts the records staged so far: after a first page with one record, the next
    // must start at 1. While more is true, after has to move forward from page to page.
    const auto page = [&](int offset, int after, bool more, Json::Array changes, const char* token = "s1") {
        return device.sync({{"type", "stage_snapshot"},
                            {"token", token},
                            {"cursor", "g1:9"},
                            {"offset", offset},
                            {"after", after},
                            {"more", more},
                            {"changes", std::move(changes)},
                            {"versions", Exchange::versions()},
                            {"scoped", false}});
    };
    ASSERT_TRUE(page(0, 1, true, {Exchange::server_deck(deck_id, 1)}).is_null());
    EXPECT_EQ(page(1, 1, true, {}), conflict) << "it would never end";
    device.reopen();
    EXPECT_EQ(
        device.sync({{"type", "snapshot_state"}}),
        (Json{{"token", "s1"}, {"offset", 1}, {"scope", {{"scoped", false}, {"versions", Exchange::versions()}}}}));
    EXPECT_TRUE(page(1, 2, true, {}, "s2").is_string()) << "another snapshot's page";
    ASSERT_TRUE(page(1, 2, true, {Exchange::server_card(card_id, deck_id, 2, "Новая")}).is_null());
    // Nothing shows before the last page: C01 keeps its old title, and C02, which the snapshot
    // lacks, is still there.
    EXPECT_EQ(device.titles("local_cards"), "Карточка,Старая,Только здесь");
    ASSERT_TRUE(page(2, 0, false, {Exchange::server_card(id("C04"), deck_id, 2, "Ещё")}).is_null());
    // C02 is gone because no page had it. C03 is missing from the pages too but survives, since it
    // hasn't been sent yet.
    EXPECT_EQ(device.titles("local_cards"), "Новая,Только здесь,Ещё");
    const Json state = device.sync({{"type", "state"}});
    // The cursor moves with the last page, so later changes are asked for from the snapshot's own
    // point on.
    EXPECT_EQ(state["cursor"], Json("g1:9"));
    EXPECT_EQ(state["projections"], Exchange::versions());
    EXPECT_TRUE(device.sync({{"type", "snapshot_state"}}).is_null());

    // What is created while a snapshot is on its way isn't in it, and must not be taken for deleted.
    ASSERT_TRUE(page(0, 1, true, {Exchange::server_deck(deck_id, 1)}).is_null());
    // This settles the creation of C03 between two pages. It no longer counts as unsent, so
    // applying the snapshot now would delete it.
    ack(device, Exchange::receipt(next(device), "applied", 7));
    EXPECT_TRUE(page(1, 0, false, {}).is_string());
    EXPECT_TRUE(device.sync({{"type", "snapshot_state"}}).is_null()) << "it starts afresh";
    EXPECT_EQ(device.titles("local_cards"), "Новая,Только здесь,Ещё");
}

// Preparing and acknowledging both need the right to edit. Receiving doesn't, so someone who may
// only read still gets the server's changes.
TEST(Exchange, NeedsTheRightToWriteForWhatGoesOut) {
    Exchange device;
    device.who.can_edit = false;
    const Json forbidden = "Нет разрешения на это действие с локальными материалами.";
    EXPECT_EQ(next(device), forbidden);
    // The receipt is null, yet the refusal is about the missing right, so that is checked before
    // the receipt is looked at.
    EXPECT_EQ(ack(device, nullptr), forbidden);
    EXPECT_TRUE(device.pull({Exchange::server_deck(deck_id, 1)}).is_object());
}
