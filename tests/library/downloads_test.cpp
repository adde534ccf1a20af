/*
 * Takes decks through a download on a device whose server is played by the test. Device builds the
 * entries, pages and manifests a server would send, passes requests through run_command and reads
 * the outcome from answers and tables. A download goes in a fixed order: queue, stage the pages,
 * write the images, activate, draw the thumbnails, record the verification. The tests disturb one
 * part of that chain at a time and check both the answer and what is left on the device.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "base/base64.h"
#include "library/assets.h"
#include "library/downloads/capacity.h"
#include "library/downloads/command.h"
#include "library/downloads/roots.h"
#include "support/card_table.h"
#include "sync/exchange.h"

using library::LibraryError;
using test::Exchange, test::id, test::json, test::must;

namespace {

const std::string deck_id = id("D01");
const std::string card_id = id("C01");
const std::string other_card = id("C02");
const std::string route_id = id("R01");
const std::string folder_id = id("F01");
const std::string digest(64, '0');

// The signature marks the bytes as PNG; plain text after it is enough here, and other text gives
// another hash.
std::string picture(const std::string& content) { return "\x89PNG\r\n\x1a\n" + content; }

// Hash and size come from the same bytes, so the reference fits them. The asset id is separate:
// two assets may name the same bytes.
Json reference(const std::string& bytes, const std::string& asset = id("A01")) {
    return {{"assetId", asset},
            {"bytesHash", store::fingerprint(bytes)},
            {"byteCount", bytes.size()},
            {"mimeType", "image/png"}};
}

// A device and the snapshots that a server would send it.
struct Device : Exchange {
    // Copied into the context once, on construction. Tests that change the limit later set
    // who.download_quota, which leaves this field as it was.
    std::uint64_t quota = 1'000'000;

    Device() { who.download_quota = quota; }

    library::Result<Json> request(Json request) {
        return run_command({{"type", "downloads"}, {"request", std::move(request)}});
    }
    Json ask(Json request) { return must(this->request(std::move(request))); }
    // The counterpart of ask(): an accepted request throws, with the answer in the message, so
    // that an unexpected success can't pass for a refusal.
    LibraryError refusal(Json request) {
        auto answer = this->request(std::move(request));
        if (answer) throw std::runtime_error("accepted: " + answer->dump());
        return answer.error();
    }

    // The payload travels as a string and the checksum covers exactly that string, so a reader has
    // to hash the text as received and not a new dump of it. Purpose and version stand both inside
    // and outside the payload.
    static Json package(const std::string& purpose, Json payload) {
        payload.set("purpose", purpose);
        payload.set("schema_version", 1);
        const std::string text = payload.dump();
        return {{"purpose", purpose}, {"schemaVersion", 1}, {"payload", text}, {"checksum", store::fingerprint(text)}};
    }
    // Works on a copy, so one record can serve as the base of several variants.
    static Json with(Json record, const char* key, Json value) {
        Json data = record["data"];
        data.set(key, std::move(value));
        record.set("data", std::move(data));
        return record;
    }
    // Adds what a download demands beyond server_card(): the package with the card's questions and
    // the list of image references, present even when empty. A plain server_card() is refused on
    // activation.
    static Json offered_card(const std::string& card, std::int64_t revision, Json::Array images = {},
                             const std::string& title = "Карточка") {
        const Json quiz = Json::array({{{"id", id("Q01")}}});
        Json record = with(server_card(card, deck_id, revision, title), "packages",
                           Json::array({package("card_quiz", {{"cardId", card}, {"quizzes", quiz}})}));
        return with(std::move(record), "assetRefs", Json::array(std::move(images)));
    }
    // The `editable` mark separates a deck that may only be read from one that is given to the
    // user.
    static Json read_only_deck(std::int64_t revision, Json folder = nullptr) {
        return with(server_deck(deck_id, revision, std::move(folder)), "editable", false);
    }

    // Describes a whole snapshot. The checksum is a hash over the joined hashes of the entries, so
    // their order matters too. Images are counted by hash: two cards that share one of 1000 bytes
    // give 1 asset and 1000 bytes. The six usual kinds start at zero, so a kind without entries
    // still has its count.
    static Json manifest(const Json::Array& entries) {
        std::string fingerprints;
        std::map<std::string, std::int64_t> counts{{"assets", 0}, {"card", 0},     {"deck", 0},
                                                   {"folder", 0}, {"packages", 0}, {"route", 0}};
        std::map<std::string, std::uint64_t> images;
        for (const Json& entry : entries) {
            // The blank must be the one that page() appends, or the manifest would not fit the
            // entries sent.
            fingerprints += store::fingerprint(entry.dump() + " ");
            ++counts[std::string(entry["kind"].text())];
            // A folder or a route may have no such list; items() then gives null and nothing is
            // added.
            if (const auto* packages = entry["data"]["packages"].items()) {
                counts["packages"] += static_cast<std::int64_t>(packages->size());
            }
            if (const auto* references = entry["data"]["assetRefs"].items()) {
                for (const Json& image : *references) {
                    images[std::string(image["bytesHash"].text())] = *image["byteCount"].unsigned_integer();
                }
            }
        }
        counts["assets"] = static_cast<std::int64_t>(images.size());
        std::uint64_t bytes = 0;
        for (const auto& [hash, size] : images) bytes += size;
        Json counted = Json::object();
        for (const auto& [kind, count] : counts) counted.set(kind, count);
        return {{"checksum", store::fingerprint(fingerprints)}, {"counts", counted}, {"bytes", bytes}};
    }
    // The entries end with a blank: whoever writes them anew gets another checksum.
    Json page(const Json::Array& all, std::size_t from, std::size_t count, const std::string& token = "s1") const {
        Json::Array texts;
        for (std::size_t i = from; i < from + count; ++i) texts.push_back(all[i].dump() + " ");
        return {{"version", 1},
                {"deckId", deck_id},
                {"snapshotToken", token},
                {"cursor", "c1"},
                {"offset", from + count},
                {"entries", Json::array(texts)},
                {"hasMore", from + count < all.size()},
                {"expiresAt", now + 3600},
                {"manifest", manifest(all)}};
    }
    // `after` is the number of entries the device already holds.
    static Json stage(std::size_t after, Json page) {
        return {{"type", "stage"}, {"id", deck_id}, {"after", after}, {"page", std::move(page)}};
    }
    static Json queue() { return {{"type", "queue"}, {"id", deck_id}, {"title", "Колода"}}; }
    static Json move(const std::string& state, Json position = nullptr) {
        return {{"type", "transition"}, {"id", deck_id}, {"state", state}, {"position", std::move(position)}};
    }
    // Bytes and reference are passed apart, so that a test can send a pair that doesn't match.
    static Json write(const std::string& bytes, const Json& reference) {
        return {{"type", "write_asset"}, {"id", deck_id}, {"reference", reference}, {"base64", base64::encode(bytes)}};
    }
    // Builds the request without sending it, but asks the device for its present cursor and
    // revision. It has to be called anew after a change on the device, or the boundary in it is
    // out of date.
    Json activate(const Json::Array& all, const std::string& token = "s1") {
        const Json boundary = ask({{"type", "sync_boundary"}});
        return {{"type", "activate"},
                {"id", deck_id},
                {"token", token},
                {"checksum", manifest(all)["checksum"]},
                {"cursor", "c1"},
                {"general_cursor", boundary["cursor"]},
                {"revision", boundary["revision"]}};
    }
    // `after` names the cursor that the activation used, `cursor` the one reached since.
    Json verify(const Json::Array& all, const std::string& after = "c1", const std::string& cursor = "c2") {
        return {{"type", "record_verification"},
                {"id", deck_id},
                {"checksum", manifest(all)["checksum"]},
                {"after", after},
                {"cursor", cursor},
                {"revision", ask({{"type", "sync_boundary"}})["revision"]}};
    }
    // Asks which small images the deck still lacks and saves one for each. They get the same bytes
    // and hence the same hash.
    void draw_thumbnails() {
        const auto thumbnails = [&](Json request) {
            return must(run_command({{"type", "thumbnails"}, {"request", std::move(request)}}));
        };
        const Json targets = thumbnails({{"type", "pending"}, {"root", deck_id}, {"skip", Json::array()}});
        for (const Json& target : *targets.items()) {
            const Json image{
                {"mimeType", "image/png"}, {"width", 20}, {"height", 10}, {"base64", base64::encode(picture("small"))}};
            thumbnails({{"type", "save"}, {"target", target}, {"image", image}, {"root", deck_id}});
        }
    }
    // Pages hold at most ten entries: twelve become one page from 0 and one of two from 10. Ten is
    // also the most that staging accepts.
    void stage_all(const Json::Array& all, const std::string& token = "s1") {
        for (std::size_t from = 0; from < all.size(); from += 10) {
            ask(stage(from, page(all, from, std::min<std::size_t>(10, all.size() - from), token)));
        }
    }
    // Sends no images, so it suits snapshots without image references.
    void download(const Json::Array& all) {
        ask(queue());
        stage_all(all);
        ask(activate(all));
        draw_thumbnails();
        ask(verify(all));
    }

    std::string state() { return text("SELECT state FROM local_deck_downloads WHERE deck_id=?", deck_id); }
    // What a reader of the snapshot sees, unlike titles("local_cards"), which reads the table:
    // cards can be stored and yet not shown. The answer is dumped and parsed again before the
    // cards are taken from it.
    std::string shown() {
        const Json cards = test::listed_cards(must(Json::parse(must(run_command({{"type", "snapshot"}})).dump())));
        std::string titles;
        for (const Json& card : *cards.items()) {
            titles += (titles.empty() ? "" : ",") + std::string(card["title"].text());
        }
        return titles;
    }
};

}  // namespace

TEST(Downloads, ReadTheirRequests) {
    using library::downloads::Command;
    // The messages are compared by their beginning. Absent fields are reported in the order of
    // declaration: `after` before `page`.
    const std::pair<const char*, const char*> refused[] = {
        {"{'type':'transition','id':'x','state':'failed','position':2.5}", "invalid type: "},
        {"{'type':'stage','id':'x'}", "missing field `after`"},
        {"{'type':'stage','id':'x','after':0}", "missing field `page`"},
        {"{'type':'stage','id':'x','after':'0','page':null}", "invalid type: string \"0\""},
        {"{'type':'set_offline','id':'x','keep':1}", "invalid type: integer `1`"},
        {"{'type':'List'}", "unknown variant `List`, expected one of `list`, `sync_boundary`, "},
        {"{'type':23}", "invalid value: integer `23`, expected variant index 0 <= i < 23"},
        {"'list'", "invalid type: string \"list\", expected internally tagged enum Command"},
        {"['stage','x',0]", "invalid length 2, expected struct variant Command::Stage with 3 elements"},
        {"['list',1]", "invalid length 1, expected 0 elements in sequence"},
    };
    for (const auto& [text, message] : refused) {
        const auto command = Command::decode(json(text));
        ASSERT_FALSE(command) << text;
        EXPECT_TRUE(command.error().starts_with(message)) << text << ": " << command.error();
    }
    // Index 13 is the same request as the name `stage`. Decoding checks types, not ranges: -1 gets
    // through here and must be refused later.
    const auto stage = must(Command::decode(json("{'type':13,'id':'x','after':-1,'page':null}")));
    EXPECT_EQ(std::get<library::downloads::Stage>(stage.request).after, -1);
    EXPECT_TRUE(Command::decode(json("['queue','x','y']")));
}

TEST(Downloads, BringADeckFromItsFirstPageToStudy) {
    Device device;
    const std::string image = picture("a large one");
    const Json route = Device::with(Exchange::server_route(route_id, deck_id, 1, card_id), "isDefault", true);
    // Here an entry comes after those it refers to: the folder before its deck, the card before
    // its route.
    const Json::Array all{Exchange::server_folder(folder_id, 1), Device::read_only_deck(1, folder_id),
                          Device::offered_card(card_id, 1, {reference(image)}), route};
    device.ask(Device::queue());
    device.ask(Device::stage(0, device.page(all, 0, 2)));
    // Staged pages outlast the connection: the second page is accepted at 2 after reopening.
    device.reopen();
    device.ask(Device::stage(2, device.page(all, 2, 2)));

    const Json missing = device.ask({{"type", "missing_assets"}, {"id", deck_id}});
    ASSERT_EQ(missing, Json::array({reference(image)}));
    EXPECT_EQ(device.refusal(device.activate(all)), LibraryError::Conflict) << "an image is missing";
    // Bytes that don't have the hash of their reference are Invalid in themselves.
    EXPECT_EQ(device.refusal(Device::write(picture("another"), reference(image))).kind(), LibraryError::Invalid);
    // The bytes are right, but the snapshot names no asset A02, so this is a Conflict with what
    // was staged.
    EXPECT_EQ(device.refusal(Device::write(image, reference(image, id("A02")))), LibraryError::Conflict);
    device.ask(Device::write(image, reference(image)));
    EXPECT_EQ(device.ask({{"type", "missing_assets"}, {"id", deck_id}}), Json::array());

    device.ask(device.activate(all));
    // After activation the deck waits in `checking`: its rows are in place, but the snapshot
    // leaves them out until the verification is recorded, and that needs the thumbnails.
    EXPECT_EQ(device.state(), "checking");
    EXPECT_EQ(device.shown(), "") << "not before it is whole and confirmed";
    EXPECT_EQ(device.refusal(device.verify(all)), LibraryError::Conflict) << "the small images are missing";
    device.draw_thumbnails();
    device.ask(device.verify(all));
    EXPECT_EQ(device.state(), "ready");
    EXPECT_EQ(device.shown(), "Карточка");
    EXPECT_EQ(device.damage(), "");

    const Json learning = device.ask({{"type", "learning"}, {"id", deck_id}});
    ASSERT_EQ(learning.items()->size(), 2u);
    EXPECT_EQ((*learning.items())[0]["data"]["packages"], all[2]["data"]["packages"]);
    // The default route is answered from the download itself and put in no table of the user's
    // routes.
    EXPECT_EQ(device.ask({{"type", "default_route"}, {"id", deck_id}})["structure"], route["data"]);
    EXPECT_EQ(device.count("local_routes"), 0) << "the default route isn't one of the user's";
    EXPECT_FALSE(device.edit(Exchange::removal("card", card_id)).is_object()) << "it may only be read";
}

TEST(Downloads, TakePagesInOrderAndOnlyOfOneSnapshot) {
    Device device;
    Json::Array all{Device::read_only_deck(1)};
    // Eleven cards and the deck make twelve entries, two more than a page may hold.
    for (int i = 0; i < 11; ++i) all.push_back(Device::offered_card(id("C" + std::to_string(10 + i)), 1));
    const Json first = device.page(all, 0, 10);
    const Json last = device.page(all, 10, 2);
    EXPECT_EQ(device.refusal(Device::stage(0, first)), LibraryError::Conflict) << "nobody asked for the deck";
    device.ask(Device::queue());
    const auto changed = [](Json page, const char* key, Json value) {
        page.set(key, std::move(value));
        return page;
    };
    // Nothing is held yet, so a page has to start at 0, hold one to ten entries and belong to this
    // deck. Version 1.0 doesn't pass for the integer 1. The last two requests carry the same
    // malformed entry: at 9 the place is wrong, which is noticed first and gives Conflict; at 0
    // the place fits, 0 + 1 = 1, and the entry itself is refused with Storage.
    const std::pair<Json, LibraryError> refused[] = {
        {Device::stage(10, last), LibraryError::Conflict},
        {Device::stage(0, device.page(all, 0, 11)), LibraryError::Conflict},
        {Device::stage(0, changed(device.page(all, 0, 0), "offset", 0)), LibraryError::Conflict},
        {Device::stage(0, changed(first, "participationId", deck_id)), LibraryError::Conflict},
        {Device::stage(0, changed(first, "deckId", card_id)), LibraryError::Conflict},
        {Device::stage(0, changed(first, "version", 1.0)), LibraryError::Conflict},
        {Device::stage(0, changed(first, "offset", "10")), LibraryError::Storage},
        {Device::stage(9, changed(changed(first, "offset", 10), "entries", Json::array({Json::object()}))),
         LibraryError::Conflict},
        {Device::stage(0, changed(changed(first, "offset", 1), "entries", Json::array({Json::object()}))),
         LibraryError::Storage},
    };
    for (const auto& [request, error] : refused) EXPECT_EQ(device.refusal(request), error);
    // A refused page leaves no part of itself behind.
    EXPECT_EQ(device.count("local_download_stage"), 0);

    device.ask(Device::stage(0, first));
    EXPECT_EQ(device.refusal(Device::stage(0, first)), LibraryError::Conflict) << "the same page again";
    // The first page fixes token, cursor and manifest. A later page that differs in one of them
    // comes from another snapshot and must not be mixed in.
    for (const char* key : {"snapshotToken", "cursor", "manifest"}) {
        EXPECT_EQ(device.refusal(Device::stage(10, changed(last, key, "other"))), LibraryError::Conflict) << key;
    }
    device.ask(Device::stage(10, last));
    // Twelve entries are held, and a page that says it ends at 12 can add nothing to them.
    EXPECT_EQ(device.refusal(Device::stage(12, last)), LibraryError::Conflict);

    device.ask(Device::move("failed"));
    EXPECT_EQ(device.count("local_download_stage"), 12) << "a failure keeps what was fetched";
    // Queueing the deck again drops what was staged, so the snapshot s2 can begin at 0.
    device.ask(Device::move("queued"));
    EXPECT_EQ(device.count("local_download_stage"), 0);
    device.stage_all(all, "s2");
}

TEST(Downloads, UseNothingOfASnapshotThatIsNotWhatItClaims) {
    const Json deck = Device::read_only_deck(1);
    const Json card = Device::offered_card(card_id, 1);
    const Json quiz = (*card["data"]["packages"].items())[0];
    // The checksum has the right length but doesn't belong to the payload.
    Json upper = quiz;
    upper.set("checksum", std::string(64, 'A'));
    // The manifests are computed from these very entries, so their counts and checksums agree.
    // Staging accepts the pages; what refuses them is activation, which looks at the content: the
    // one deck, its cards with one package of questions each, no entity twice, no foreign kinds.
    const std::pair<const char*, Json::Array> snapshots[] = {
        {"no deck", {card}},
        {"a card without its questions", {deck, Exchange::server_card(card_id, deck_id, 1)}},
        {"questions twice", {deck, Device::with(card, "packages", Json::array({quiz, quiz}))}},
        {"a package changed on its way", {deck, Device::with(card, "packages", Json::array({upper}))}},
        {"questions of another card",
         {deck, Device::with(Exchange::server_card(other_card, deck_id, 1), "packages", Json::array({quiz}))}},
        {"a deck with a package", {Device::with(deck, "packages", Json::array({quiz})), card}},
        {"an entity twice", {deck, card, card}},
        {"a program", {deck, Exchange::record("program", id("P01"), id("P01"), 1, Json::object())}},
    };
    for (const auto& [name, all] : snapshots) {
        SCOPED_TRACE(name);
        Device device;
        device.ask(Device::queue());
        device.stage_all(all);
        EXPECT_EQ(device.refusal(device.activate(all)), LibraryError::Storage);
        // A refused activation is undone as a whole: no deck is created and the staged entries
        // stay.
        EXPECT_EQ(device.count("local_decks"), 0);
        EXPECT_EQ(device.count("local_download_stage"), static_cast<std::int64_t>(all.size()));
    }

    Device device;
    const Json::Array all{deck, card};
    device.ask(Device::queue());
    device.stage_all(all);
    // Only the blank at the end goes. The JSON still means the same, but the checksum covers the
    // bytes as they were sent.
    device.run("UPDATE local_download_stage SET wire=trim(wire) WHERE position=2");
    EXPECT_EQ(device.refusal(device.activate(all)), LibraryError::Storage) << "one byte is missing";
}

TEST(Downloads, StartOnlyOnWhatTheServerWasAskedAbout) {
    Device device;
    const Json::Array all{Device::read_only_deck(1), Device::offered_card(card_id, 1)};
    device.ask(Device::queue());
    device.stage_all(all);
    // Starts from a request that would be accepted, so that the one changed field is the reason
    // for the refusal.
    const auto changed = [&](const char* key, Json value) {
        Json request = device.activate(all);
        request.set(key, std::move(value));
        return request;
    };
    // Token, checksum and cursor tie the request to the staged snapshot, general cursor and
    // revision to the state of the device when it was asked for its boundary.
    for (const auto& [key, value] : std::initializer_list<std::pair<const char*, Json>>{
             {"token", "s2"}, {"checksum", digest}, {"cursor", ""}, {"general_cursor", "g1:5"}, {"revision", 99}}) {
        EXPECT_EQ(device.refusal(changed(key, value)), LibraryError::Conflict) << key;
    }
    // The pages expire 3600 seconds after they were made. At exactly that moment they are already
    // too old.
    device.now += 3600;
    EXPECT_EQ(device.refusal(device.activate(all)), LibraryError::Conflict) << "expired";
    // The clock goes back so that the next refusal has another cause.
    device.now -= 3600;
    // The ordinary exchange brings revision 7 of a card that was staged with revision 1.
    // activate() asks for the boundary after that, so the refusal is due to the older card and not
    // to an old boundary.
    device.pull({Device::offered_card(card_id, 7)});
    EXPECT_EQ(device.refusal(device.activate(all)), LibraryError::Conflict) << "the device knows a newer card";
}

TEST(Downloads, KeepWhatIsUsableUntilTheNextStateIsWhole) {
    Device device;
    const Json::Array first{Exchange::server_folder(folder_id, 1), Device::read_only_deck(1, folder_id),
                            Device::offered_card(card_id, 1), Device::offered_card(other_card, 1, {}, "Вторая")};
    device.download(first);
    const std::string drawn = device.text("SELECT bytes_hash FROM local_thumbnails WHERE entity_id=?", other_card);

    // A ready deck is queued again to be renewed. Staging touches nothing that is shown, and the
    // list still calls the deck cached.
    device.ask(Device::move("queued"));
    const Json::Array second{Exchange::server_folder(folder_id, 1), Device::read_only_deck(1, folder_id),
                             Device::offered_card(card_id, 2, {}, "Новая")};
    device.stage_all(second, "s2");
    EXPECT_EQ(device.shown(), "Карточка,Вторая");
    EXPECT_EQ((*device.ask({{"type", "list"}})["items"].items())[0]["cached"], Json(1));
    // Activation replaces the old state in one go: the card missing from the second snapshot
    // disappears together with the old title.
    device.ask(device.activate(second, "s2"));
    EXPECT_EQ(device.titles("local_cards"), "Новая");
    // The connection may end here.
    EXPECT_EQ(device.shown(), "Новая");
    EXPECT_EQ((*device.ask({{"type", "list"}})["items"].items())[0]["cached"], Json(1));
    // Unlike on a first download, the deck was visible before this point: one that was confirmed
    // earlier stays usable while its new state is checked.
    device.draw_thumbnails();
    device.ask(device.verify(second));
    EXPECT_EQ(device.shown(), "Новая");

    // Taken off the device, and back on it: with its folder, which the server never changed.
    device.ask({{"type", "replace_library"},
                {"decks", Json::array({{{"id", deck_id}, {"title", "Колода"}}})},
                {"downloadable", Json::array({deck_id})}});
    // The deck stays in the catalog and is only taken off the device. The server's shadows must go
    // with the rows, as the same revisions are downloaded again below.
    device.ask({{"type", "set_offline"}, {"id", deck_id}, {"keep", false}});
    for (const char* table : {"local_folders", "local_decks", "local_cards", "local_server_shadows"}) {
        EXPECT_EQ(device.count(table), 0) << table;
    }
    // Files are named by their hash; with the last row that used it gone, the thumbnail's file
    // goes too.
    EXPECT_FALSE(std::filesystem::exists(device.directory.path() / "assets-v1" / drawn));
    device.ask({{"type", "set_offline"}, {"id", deck_id}, {"keep", true}});
    device.download(second);
    // The folder came back although its revision is still 1.
    EXPECT_EQ(device.text("SELECT folder_id FROM local_decks"), folder_id);
    EXPECT_EQ(device.damage(), "");
}

TEST(Downloads, GiveEditableDecksToTheUser) {
    Device device;
    // Without `editable` set to false the deck becomes the user's own, and the download puts
    // nothing in the read-only table.
    const Json::Array all{Exchange::server_deck(deck_id, 1), Device::offered_card(card_id, 1)};
    device.download(all);
    EXPECT_EQ(device.count("local_download_only"), 0);
    const Json card = device.ask({{"type", "known_library_ids"}});
    EXPECT_EQ(card, Json::array({deck_id}));
    // The questions from the package end up in the card's bundle.
    EXPECT_EQ(device.text("SELECT json_extract(bundle,'$.quizzes[0].id') FROM local_cards"), id("Q01"));
    ASSERT_TRUE(device.edit(Exchange::card(card_id, deck_id, 1, "Моя")).is_object());
    // An edit that has not been sent yet exists on this device alone, so taking the deck off is
    // refused and the edited card stays.
    const auto refused = device.refusal({{"type", "set_offline"}, {"id", deck_id}, {"keep", false}});
    EXPECT_EQ(refused.presentation().message, "На устройстве есть черновик или неотправленные правки.");
    EXPECT_EQ(device.titles("local_cards"), "Моя");
}

TEST(Downloads, FollowWhatTheServerRefuses) {
    Device device;
    const Json::Array all{Device::read_only_deck(1), Device::offered_card(card_id, 1)};
    device.download(all);
    const auto denied = [&] { return device.integer("SELECT position FROM local_download_access"); };
    // The answer tells whether the denial took effect.
    const auto deny = [&](int position) {
        return device.ask({{"type", "deny_library"}, {"ids", Json::array({deck_id})}, {"position", position}});
    };
    // Blocking hides the cards but keeps their rows.
    device.ask(Device::move("blocked"));
    EXPECT_EQ(device.shown(), "");
    EXPECT_EQ(device.titles("local_cards"), "Карточка") << "it may come back";
    device.ask(Device::move("blocked", 5));
    // A late message can't undo a newer one: after position 5, position 3 changes nothing.
    device.ask(Device::move("blocked", 3));
    EXPECT_EQ(denied(), 5);
    // `ready` can't be claimed by a transition; it is reached through the recorded verification.
    EXPECT_EQ(device.refusal(Device::move("ready")).kind(), LibraryError::Invalid);

    device.ask(Device::move("queued"));
    device.download(all);
    EXPECT_EQ(device.shown(), "Карточка");
    // A completed download clears the remembered denial.
    EXPECT_EQ(device.count("local_download_access"), 0);

    // Position 7 removes the deck and its cards for good. Position 6 is older, so it is answered
    // with false.
    EXPECT_EQ(deny(7), Json(true));
    EXPECT_EQ(deny(6), Json(false));
    EXPECT_EQ(device.count("local_cards") + device.count("local_deck_downloads"), 0);
}

TEST(Downloads, FollowTheCatalog) {
    Device device;
    const auto deck = [](const std::string& id, const std::string& title, bool edit = false) {
        return Json{{"id", id}, {"title", title}, {"capabilities", {{"edit_metadata", edit}}}};
    };
    const auto replace = [&](Json::Array decks, Json::Array downloadable) {
        return device.request({{"type", "replace_library"},
                               {"decks", Json::array(std::move(decks))},
                               {"downloadable", Json::array(std::move(downloadable))}});
    };
    const std::string second = id("D02");
    // True means that the catalog changed. The same decks in another order are no change.
    EXPECT_EQ(must(replace({deck(second, "Б"), deck(deck_id, "А")}, {deck_id})), Json(true));
    EXPECT_EQ(must(replace({deck(deck_id, "А"), deck(second, "Б")}, {deck_id})), Json(false));
    // A blank title refuses the whole catalog: the list below still has both decks of the previous
    // one.
    EXPECT_FALSE(replace({deck(deck_id, " ")}, {}));
    const Json list = device.ask({{"type", "list"}});
    EXPECT_EQ(list["expected"], Json::array({deck_id}));
    EXPECT_EQ(list["onlineIds"], Json::array({deck_id, second}));
    // The catalog has two decks, but the items hold just the one that may be downloaded.
    EXPECT_EQ(list["items"].items()->size(), 1u);

    const Json::Array all{Device::read_only_deck(1), Device::offered_card(card_id, 1)};
    device.download(all);
    // Removes the stored mark, so the comparison has to cope with a member that doesn't say
    // whether it was editable.
    device.run("UPDATE local_download_members SET learning=json_remove(learning,'$.editable')");
    // The title is the same; the new right to edit alone counts as a change and makes the download
    // stale.
    EXPECT_EQ(must(replace({deck(deck_id, "А", true)}, {deck_id})), Json(true));
    EXPECT_EQ(device.state(), "stale") << "it may be edited now, and was downloaded for reading";
}

TEST(Downloads, FitIntoTheQuotaAndOntoTheDisk) {
    using library::downloads::check_capacity;
    // The first two numbers together may reach the third: 90 + 10 = 100 fits and 90 + 11 doesn't.
    // The second alone is held against the fourth: 51 is more than 50. The quota is checked first,
    // since 11 would also exceed 5.
    EXPECT_TRUE(check_capacity(90, 10, 100, 50));
    EXPECT_EQ(check_capacity(90, 11, 100, 5).error(), LibraryError::DownloadQuota);
    EXPECT_EQ(check_capacity(90, 51, 1000, 50).error(), LibraryError::NoSpace);
    // Added as unsigned 64-bit numbers these would wrap round to 0 and seem to fit.
    EXPECT_EQ(check_capacity(~0ull, 1, 1000, {}).error(), LibraryError::DownloadQuota);

    Device device;
    // With the eight bytes of the signature the image has 1008, just over the first quota and well
    // under the second.
    const std::string image = picture(std::string(1000, 'x'));
    const Json::Array all{Device::read_only_deck(1), Device::offered_card(card_id, 1, {reference(image)})};
    device.ask(Device::queue());
    device.stage_all(all);
    device.who.download_quota = 1000;
    // The quota is applied when the missing images are listed and again when one is written, so a
    // client that skips the list is stopped too.
    EXPECT_EQ(device.refusal({{"type", "missing_assets"}, {"id", deck_id}}), LibraryError::DownloadQuota);
    EXPECT_EQ(device.refusal(Device::write(image, reference(image))), LibraryError::DownloadQuota);
    device.ask(Device::move("quota"));
    device.who.download_quota = 2000;
    // Unlike a move to `queued`, the retry keeps the staged entries of a download stopped by the
    // quota: the image is accepted without staging again.
    device.ask({{"type", "retry_downloads"}});
    device.ask(Device::write(image, reference(image)));
    // An image that is written but not yet activated counts as reserved.
    EXPECT_EQ(device.ask({{"type", "list"}})["reservedBytes"], Json(image.size()));
}

TEST(Downloads, DoWithoutAnImageThatTheServerLost) {
    Device device;
    const std::string image = picture("a large one");
    const Json::Array all{Device::read_only_deck(1), Device::offered_card(card_id, 1, {reference(image)})};
    const auto undeliverable = [&] { return (*device.ask({{"type", "list"}})["items"].items())[0]["undeliverable"]; };
    device.ask(Device::queue());
    device.stage_all(all);
    Json lost = Device::write(image, reference(image));
    // A null in place of the bytes reports that the server has no such image. The asset then no
    // longer holds up the activation.
    lost.set("base64", nullptr);
    device.ask(lost);
    device.ask(device.activate(all));
    device.draw_thumbnails();
    device.ask(device.verify(all));
    EXPECT_EQ(device.shown(), "Карточка");
    EXPECT_EQ(undeliverable(), Json(1));
    EXPECT_EQ((*device.ask({{"type", "lost_images"}}).items())[0]["id"], Json(deck_id));
    // Opening the library checks its files. An image known to be lost must not send the deck to
    // repair.
    must(library::Library::open(device.connection(), device.directory));
    EXPECT_EQ(device.state(), "ready");

    // Asked for once more, the server may have found it.
    device.ask({{"type", "retry_downloads"}});
    EXPECT_EQ(device.shown(), "Карточка");
    device.stage_all(all, "s2");
    // Staging the new snapshot clears the note of the loss, so the image is expected again.
    EXPECT_EQ(undeliverable(), Json(0));
    device.ask(Device::write(image, reference(image)));
    device.ask(device.activate(all, "s2"));
    // Its small image was drawn without it.
    EXPECT_EQ(device.refusal(device.verify(all)), LibraryError::Conflict);
    // The thumbnail has to be drawn anew now that the image is there; until then the verification
    // is refused.
    device.draw_thumbnails();
    device.ask(device.verify(all));
}

TEST(Downloads, TakeAnImageThatComesLate) {
    Device device;
    const std::string image = picture("a large one");
    const Json::Array all{Device::read_only_deck(1), Device::offered_card(card_id, 1, {reference(image)})};
    device.ask(Device::queue());
    device.stage_all(all);
    Json without = Device::write(image, reference(image));
    without.set("base64", nullptr);
    device.ask(without);
    device.ask(device.activate(all));
    device.draw_thumbnails();
    device.ask(device.verify(all));

    // Taken as the device reports it, so this also shows that the reported reference is enough to
    // send the image.
    const Json lost = (*device.ask({{"type", "lost_images"}}).items())[0]["reference"];
    // The deck is ready and nothing is staged, yet the image is accepted because it is recorded as
    // lost.
    device.ask(Device::write(image, lost));
    EXPECT_EQ(device.ask({{"type", "lost_images"}}), Json::array());
    // A start sends a download to repair that lacks a file.
    must(library::Library::open(device.connection(), device.directory));
    EXPECT_EQ(device.state(), "ready");
}

TEST(Downloads, GoToRepairWhenAnImageIsLostOrDamaged) {
    using Harm = void (*)(const std::filesystem::path&);
    // Plain function pointers, so that a harm can be recognised by comparison further down.
    constexpr Harm lose = [](const auto& file) { std::filesystem::remove(file); };
    // The image has 19 bytes, 8 of signature and 11 of text, so the size alone gives this away.
    constexpr Harm cut = [](const auto& file) { std::filesystem::resize_file(file, 10); };
    // Opening for both reading and writing keeps the rest of the file: one byte changes and the
    // size stays.
    constexpr Harm change = [](const auto& file) { std::fstream(file, std::ios::in | std::ios::out).put('?'); };
    for (const Harm harm : {lose, cut, change}) {
        Device device;
        const std::string image = picture("a large one");
        const Json::Array all{Device::read_only_deck(1), Device::offered_card(card_id, 1, {reference(image)})};
        device.ask(Device::queue());
        device.stage_all(all);
        device.ask(Device::write(image, reference(image)));
        device.ask(device.activate(all));
        device.draw_thumbnails();
        device.ask(device.verify(all));
        const auto images = device.directory.path() / "assets-v1";
        harm(images / store::fingerprint(image));
        // The start finds what it can without reading the files.
        must(library::Library::open(device.connection(), device.directory));
        // The start notices a file that is gone or has the wrong size. A changed byte leaves both
        // as they were, so the deck still passes for ready.
        EXPECT_EQ(device.state(), harm == change ? "ready" : "repair");
        // AtBytes compares the content as well, which finds the changed byte too.
        must(library::downloads::check_files(device.connection(), images, library::assets::Look::AtBytes));
        EXPECT_EQ(device.state(), "repair");
    }
}
