/*
 * Checks how much of a workspace's limits is used, and that a change is refused only if it makes
 * use grow past one of them. The first test mostly goes through after(), which measures, changes
 * and checks; the second reads usage() itself, as cards, recall items and media bytes. There the
 * result depends on queued changes, their receipts and quota_revision, and the steps build on each
 * other.
 */
#include "library/quota.h"

#include <gtest/gtest.h>

#include "support/shelf.h"

using library::quota::Usage;

namespace {

struct Quota : testing::Test, test::Shelf {
    library::Context who = context();

    // The usage is taken before the change because check() needs it to tell growth from what was
    // there. A refused change is not undone, so later steps start from it.
    std::string after(const std::function<void()>& change) {
        const auto before = test::must(library::quota::usage(connection(), where, who));
        change();
        const auto checked = library::quota::check(connection(), where, who, before);
        // Up to the first full stop: which limit it is, and what helps, follows.
        const std::string text = checked ? "" : std::string(checked.error().presentation().message);
        // For an empty text find() gives npos, and adding 1 wraps to 0, so the result stays empty.
        return text.substr(0, text.find('.') + 1);
    }
    void queue(const char* operation, const std::string& card, const char* action, const char* receipt,
               const Json& payload = Json::object()) {
        // nullif turns an empty receipt into NULL, which stands for a change the server hasn't
        // answered.
        run("INSERT INTO "
            "local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,payload,"
            "receipt,sync_receipt) VALUES (?,?,'card',?,?,1,'',?,'{}',nullif(?,''))",
            where, operation, test::ulid(card), action, payload.dump(), std::string(receipt));
    }
};

const char* reached = "Достигнут лимит рабочего пространства.";

Json recall_items(int count) {
    Json items = Json::array();
    for (int i = 0; i < count; ++i) items.push_back(Json::object());
    return Json{{"recallItems", items}};
}

}  // namespace

TEST_F(Quota, RefusesOnlyGrowthBeyondALimit) {
    who.limits = Json{{"personal_cards", 2}, {"user_recall_items", 3}, {"media_storage_bytes", "none"}};
    add_deck("D");
    EXPECT_EQ(after([&] { add_card("A", "D", "", recall_items(3)); }), "");
    EXPECT_EQ(after([&] { add_card("B", "D", ""); }), "");
    EXPECT_EQ(after([&] { add_card("C", "D", ""); }), reached);
    // Already over the limit: anything but more cards passes.
    EXPECT_EQ(after([&] { run("UPDATE local_cards SET title='new'"); }), "");
    // A holds 3 recall items already, so one more makes 4 where 3 are allowed; that the number of
    // cards stays the same doesn't help.
    EXPECT_EQ(
        after([&] { run("UPDATE local_cards SET bundle=? WHERE id=?", recall_items(1).dump(), test::ulid("B")); }),
        reached);
    EXPECT_EQ(after([&] { run("INSERT INTO local_assets VALUES (?,'i','h','image/png',999999999)", where); }), "");

    // The deck that came with the program counts for nothing.
    run("UPDATE local_decks SET installer_digest='d'");
    add_deck("E");
    add_card("F", "E", "");
    run("INSERT INTO local_assets VALUES (?,'shown','h','image/png',5)", where);
    run("INSERT INTO local_card_assets VALUES (?,?,'h','shown')", where, test::ulid("F"));
    // F is the one card outside that deck, and 5 bytes hang on it. The large image above is linked
    // to no card.
    EXPECT_EQ(test::must(library::quota::usage(connection(), where, who)), (Usage{1, 0, 5}));
    who.limits = nullptr;
    EXPECT_FALSE(test::must(library::quota::usage(connection(), where, who)));
}

TEST_F(Quota, CountsOnlyWhatTheServerHasNotCounted) {
    who.limits = Json{{"personal_cards", 0}};
    who.quota_revision = 10;
    // Needs limits to be set: without them usage() returns no value to dereference.
    const auto usage = [&] { return *test::must(library::quota::usage(connection(), where, who)); };
    add_deck("D");
    add_card("A", "D", "", recall_items(5));
    EXPECT_EQ(usage(), (Usage{0, 0, 0}));

    // A new card counts whole until the server has counted it.
    queue("1", "A", "create", "");
    EXPECT_EQ(usage(), (Usage{1, 5, 0}));
    run("UPDATE local_outbox SET sync_receipt='{\"status\":\"applied\",\"revision\":11}'");
    // Revision 11 is later than quota_revision 10, so the server's count doesn't include the card
    // yet; the 9 below is covered by it.
    EXPECT_EQ(usage(), (Usage{1, 5, 0}));
    run("UPDATE local_outbox SET "
        "sync_receipt='{\"status\":\"applied\",\"revision\":9,\"assetMapping\":{\"up\":\"srv\"}}',"
        " payload=?",
        Json{{"bundle", recall_items(3)},
             {"assetRefs", test::json("[{'handle':'h','assetId':'up',"
                                      "'bytesHash':'other'}]")}}
            .dump());
    EXPECT_EQ(usage(), (Usage{0, 0, 0}));

    // An edit counts what it added to that version: two items, and the image that isn't the mapped one.
    queue("2", "A", "update", "");
    run("INSERT INTO local_assets VALUES (?1,'local','x','image/png',70),(?1,'srv','y','image/png',1),"
        "(?1,'more','z','image/png',8)",
        where);
    run("INSERT INTO local_card_assets VALUES (?1,?2,'h','local'),(?1,?2,'g','more')", where, test::ulid("A"));
    // 5 recall items against the 3 sent make 2, and 70 + 8 bytes make 78. The mapping added next
    // ties local to srv, which leaves 8.
    EXPECT_EQ(usage(), (Usage{0, 2, 78}));
    run("INSERT INTO local_sync_asset_mappings VALUES (?,?,'h','srv','local')", where, test::ulid("A"));
    EXPECT_EQ(usage(), (Usage{0, 2, 8}));

    // One card's removals don't pay for another's additions.
    add_card("B", "D", "");
    run("INSERT INTO local_server_shadows VALUES (?,'card',?,?)", where, test::ulid("B"),
        Json{{"revision", 4}, {"data", {{"bundle", recall_items(4)}}}}.dump());
    queue("3", "B", "update", "");
    // B went from 4 recall items to none. That counts as 0, not as -4, so A's 2 stay.
    EXPECT_EQ(usage(), (Usage{0, 2, 8}));
}
