/*
 * Checks that the store upgrades databases of earlier versions without losing rows, refuses those
 * it cannot use, and keeps drafts apart. Old databases are built by running the first migrations
 * by hand and filling the tables that exist by then; opening the store on the directory performs
 * the rest of the upgrade. Such a connection is closed before the store opens the same file. The
 * failure tests look at the file or the store again afterwards to see what was left in place.
 */
#include "store/store.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <fstream>

#include "session/account_records.h"
#include "store/drafts.h"
#include "store/migrations.h"
#include "support/profile.h"

using store::Store;

namespace {

// Every object of the schema as its SQL text.
std::vector<std::string> schema(sql::Connection& connection) {
    // SQLite stores no SQL text for the indexes it creates itself, and joining a null would make
    // the whole line null. Sorting makes the result independent of the order in which the objects
    // were created.
    auto rows = test::must(connection.query("SELECT type||' '||name||': '||coalesce(sql,'') FROM sqlite_master"
                                            " ORDER BY type, name"));
    std::vector<std::string> objects;
    while (test::must(rows.step())) objects.push_back(test::must(rows.text(0)));
    return objects;
}

// Version 5 means that the first five steps have run, version 0 a database without tables. The
// number is written last and tells the store at which step to go on.
sql::Connection database_of_version(const std::filesystem::path& directory, std::size_t version) {
    sql::Connection connection = test::must(sql::Connection::open(directory / "session.sqlite3"));
    test::must(connection.script("PRAGMA foreign_keys=ON; PRAGMA synchronous=OFF"));
    for (const auto& step : store::migrations().first(version)) test::must(connection.script(step.sql));
    test::must(connection.script("PRAGMA user_version=" + std::to_string(version)));
    return connection;
}

// What a learner had in a database of this version: the rows that its tables could hold.
void fill(sql::Connection& connection, std::size_t version) {
    // The first argument is the version whose step has created the tables in question. A database
    // at version 3 thus gets the rows marked 1, 2 and 3, and none of the later ones.
    const auto add = [&](std::size_t since, const char* sql) {
        if (version >= since) test::must(connection.script(sql));
    };
    add(1, "INSERT INTO device_profile_receipts VALUES ('r','u','w','{}')");
    add(1, "INSERT INTO profile_work VALUES ('u','w','editor-draft:edit:C','{}')");
    add(2, "INSERT INTO billing_snapshots VALUES ('u','w','{}')");
    // Foreign keys are on, so parents come before the rows that refer to them. The three outbox
    // entries get the sequences 1 to 3, and both the card and the folder are made to wait for the
    // deck, though the folder has nothing to do with it.
    add(3,
        "INSERT INTO local_workspaces(user_id,workspace_id,revision) VALUES ('u','w',7);"
        "INSERT INTO local_folders(scope,id,title) VALUES (1,'F','Папка');"
        "INSERT INTO local_decks(scope,id,line_id,folder_id,title,kind,created_at)"
        " VALUES (1,'D','L','F','Колода','deck',5),(1,'S','M',NULL,'Подборка','selection',6);"
        "INSERT INTO local_cards(scope,id,deck_id,card_key,title,created_at,bundle)"
        " VALUES (1,'C','D','C','Карточка',5,'{\"title\":\"Карточка\"}');"
        "INSERT INTO local_card_refs VALUES (1,'S','C',0);"
        "INSERT INTO local_routes VALUES (1,'R','D',1,'{}');"
        "INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,payload,"
        "receipt) VALUES (1,'o1','deck','D','create',1,'h','{}','{}'),(1,'o2','card','C','create',1,'h',"
        "'{\"deck\":\"D\"}','{}'),(1,'o3','folder','F','update',1,'h','{}','{}');"
        "INSERT INTO local_outbox_dependencies VALUES (2,1),(3,1)");
    add(4, "INSERT INTO local_sync_state(scope,cursor,retry_after) VALUES (1,'c',9)");
    // X is ready and has Y among its members, while Y itself is blocked. The upgrade has to carry
    // this contradiction over.
    add(7, "INSERT INTO local_deck_downloads(scope,deck_id,title,state) VALUES "
           "(1,'X','Курс','ready'),(1,'Y','','blocked');"
           "INSERT INTO local_download_members VALUES (1,'X','deck','Y',NULL)");
    add(11, "INSERT INTO local_learning_bootstrap VALUES (1,'X','t','c',0)");
    add(13, "INSERT INTO local_review_watermark(scope,position) VALUES (1,4)");
    // Three learning entries that were rejected for a missing mapping. The opening names the
    // selection S although card C lies in deck D, the rating names only the card, and the run
    // names neither.
    add(20, "INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,local_revision,request_hash,"
            "payload,receipt,sync_receipt) SELECT 1,kind,kind,'S','import',1,'h',payload,'null',"
            "'{\"code\":\"local_learning_mapping_missing\",\"status\":\"rejected\"}' FROM ("
            "SELECT 'study_open' kind,'{\"cardId\":\"C\",\"deckId\":\"S\"}' payload"
            " UNION ALL SELECT 'review_event','{\"_question\":{\"cardId\":\"C\"},\"rating\":\"good\"}'"
            " UNION ALL SELECT 'study_run','{}')");
}

}  // namespace

TEST(Store, UpgradesADatabaseOfEveryEarlierVersionWithItsRows) {
    test::Profile fresh;
    const auto expected = schema(fresh.connection());

    // Both ends are included: 0 is an empty database, and the last one is already current and must
    // pass through unchanged.
    for (std::size_t version = 0; version <= store::migrations().size(); ++version) {
        SCOPED_TRACE("version " + std::to_string(version));
        const test::TemporaryDirectory directory;
        {
            // The inner block closes the old connection before the store opens the file.
            sql::Connection old = database_of_version(directory, version);
            fill(old, version);
        }
        Store store = test::must(Store::open(directory));
        sql::Connection& connection = store.connection();
        const auto number = [&](const char* sql) { return test::must(connection.first_integer(sql)); };

        EXPECT_EQ(test::must(store.schema_version()), static_cast<std::int64_t>(store::migrations().size()));
        // The texts must match exactly, so a step that rebuilds a table has to end with the same
        // definition as a new database.
        EXPECT_EQ(schema(connection), expected);
        EXPECT_EQ(number("SELECT count(*) FROM pragma_foreign_key_check"), 0);
        EXPECT_EQ(test::must(store.installation_id()).size(), 32u);
        // Whoever was signed in before the installation profile existed stays so.
        EXPECT_EQ(test::must(session::account_records::account_selected(connection)), version >= 1 && version < 18);
        // Everything checked below starts from the rows added at version 3.
        if (version < 3) continue;
        EXPECT_EQ(
            number("SELECT count(*) FROM local_cards JOIN local_card_refs USING(scope) WHERE bundle LIKE '%Карт%'"), 1);
        EXPECT_EQ(number("SELECT revision FROM local_workspaces"), 7);
        // The edge to an unrelated entity is gone, the one to the card's deck stays.
        EXPECT_EQ(number("SELECT count(*) FROM local_outbox_dependencies d JOIN local_outbox o USING(sequence)"
                         " WHERE o.action!='import'"),
                  version == 3 ? 1 : 2);
        if (version >= 4) {
            // A sync state from before version 17 must fetch a snapshot again; one written later
            // does not have to.
            EXPECT_EQ(number("SELECT needs_snapshot FROM local_sync_state"), version < 17);
        }
        // Y's block must end up as a row of its own in the access table, and X may no longer count
        // as ready.
        if (version == 7) {
            EXPECT_EQ(number("SELECT count(*) FROM local_material_access WHERE deck_id='Y'"), 1);
            EXPECT_EQ(number("SELECT state='stale' FROM local_deck_downloads WHERE deck_id='X'"), 1);
        }
        if (version >= 11) {
            // Entries from versions 11 and 12 are dropped on the way, and from 13 on they are
            // kept.
            EXPECT_EQ(number("SELECT count(*) FROM local_learning_bootstrap"), version >= 13);
        }
        // Learning that was given up is tried again: the opening on the card's own deck, the run once it is queued
        // anew.
        if (version >= 20 && version < 24) {
            // The opening and the rating lose their rejection and are pending again. A database
            // already at 24 is past this step.
            EXPECT_EQ(number("SELECT count(*) FROM local_outbox WHERE action='import' AND sync_receipt IS NULL"), 2);
            // The opening was stored for the selection S and now names D, the deck in which card C
            // lies.
            EXPECT_EQ(number("SELECT payload->>'$._defaultRouteFrom' FROM local_outbox WHERE entity_kind='study_open'"
                             " AND entity_id='C' AND payload->>'$.deckId'='D'"),
                      2);
            EXPECT_EQ(number("SELECT count(*) FROM local_outbox WHERE entity_kind='study_run'"), 0);
            // The rating waits for the opening, and that for the card.
            EXPECT_EQ(number("SELECT count(*) FROM local_outbox_dependencies d JOIN local_outbox o USING(sequence)"
                             " JOIN local_outbox before ON before.sequence=d.depends_on"
                             " WHERE (o.entity_kind,before.entity_kind) IN"
                             " (VALUES ('review_event','study_open'),('study_open','card'))"),
                      2);
        }
    }
}

TEST(Store, RefusesWhatItCannotReadAndLeavesItAlone) {
    const test::TemporaryDirectory newer;
    // One more than the number of known steps, as a newer program would leave it.
    test::must(test::must(sql::Connection::open(newer.path() / "session.sqlite3"))
                   .script("PRAGMA user_version=" + std::to_string(store::migrations().size() + 1)));
    EXPECT_EQ(Store::open(newer).error().code, SQLITE_CANTOPEN);
    auto untouched = test::must(sql::Connection::open(newer.path() / "session.sqlite3"));
    // This is SQLite's default mode. A switch to write-ahead logging would be recorded in the
    // file, so the refusal came before any such change.
    EXPECT_EQ(test::must(untouched.first_text("PRAGMA journal_mode")), "delete");

    const test::TemporaryDirectory damaged;
    // The temporary stream is closed at the end of the statement, so the bytes are in the file
    // before the store opens it. They lack the header of an SQLite database.
    std::ofstream(damaged.path() / "session.sqlite3") << std::string(8192, 'x');
    EXPECT_EQ(Store::open(damaged).error().code, SQLITE_NOTADB);

    // The directory does not exist, and opening does not create it.
    EXPECT_FALSE(Store::open(damaged.path() / "missing"));
}

TEST(Store, OpensOnAFullDisk) {
    const test::TemporaryDirectory directory;
    // The database and its id are created while writing is still possible; the temporary store is
    // closed again at the end of the statement.
    const std::string id = test::must(test::must(Store::open(directory)).installation_id());

    const char* write = "INSERT OR REPLACE INTO profile_work VALUES ('u','w','d','{}')";
    // A write beyond the size limit raises this signal, which by default ends the process.
    // Ignored, it lets the write fail with an ordinary error, much as on a full disk.
    const auto ignored = std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual{};
    getrlimit(RLIMIT_FSIZE, &usual);
    // Only the soft limit drops to 0. The hard limit stays, because without privileges it could
    // not be raised again.
    const rlimit none{.rlim_cur = 0, .rlim_max = usual.rlim_max};
    setrlimit(RLIMIT_FSIZE, &none);
    auto store = Store::open(directory);
    // This is also false when the store did not open, so the result is checked separately below.
    const bool written = store && store->connection().run(write);
    // The limit holds for the whole process. It is lifted before the first assertion, which could
    // leave the test early or have to write its report to a file.
    setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, ignored);

    ASSERT_TRUE(store);
    EXPECT_FALSE(written);
    EXPECT_EQ(test::must(store->installation_id()), id);
    test::must(store->connection().run(write));  // there is room again
}

// Reading alone would do until the first edit.
TEST(Store, DoesNotOpenADatabaseThatCannotBeWritten) {
    const test::TemporaryDirectory directory;
    test::must(Store::open(directory));
    // Everybody may enter and write to the directory, so that only the mode of the file itself
    // stands in the way.
    std::filesystem::permissions(directory.path(), std::filesystem::perms::all);
    // Reading stays allowed, so a failure to open is due to writing alone.
    std::filesystem::permissions(directory.path() / "session.sqlite3", std::filesystem::perms(0444));
    const uid_t user = geteuid();
    ASSERT_EQ(seteuid(user == 0 ? 65534 : user), 0);  // nothing is forbidden to root
    const auto store = Store::open(directory);
    // The user is restored before the result is checked, since a failed assertion would end the
    // test and leave the process under the other user.
    ASSERT_EQ(seteuid(user), 0);
    ASSERT_FALSE(store);
    EXPECT_EQ(store.error().code, SQLITE_READONLY);
}

TEST(Store, AFailedUpgradeChangesNothing) {
    const test::TemporaryDirectory directory;
    {
        // The steps from version 5 on succeed until the last one meets a table of the same name.
        sql::Connection old = database_of_version(directory, 5);
        // In the way of the last step.
        test::must(old.script("CREATE TABLE local_archive_learning_maps(x)"));
    }
    EXPECT_FALSE(Store::open(directory));
    auto connection = test::must(sql::Connection::open(directory.path() / "session.sqlite3"));
    EXPECT_EQ(test::must(connection.first_integer("PRAGMA user_version")), 5);
    // This table comes with version 7, before the step that fails. Its absence shows that the
    // steps already done were undone as well, together with the version number.
    EXPECT_EQ(
        test::must(connection.first_integer("SELECT count(*) FROM sqlite_master WHERE name='local_deck_downloads'")),
        0);
}

TEST(Store, KeepsOneDraftForEachCardAndEachDeck) {
    test::Profile profile;
    // One id serves as both the card's and the deck's, so the two drafts can only be told apart by
    // the creating flag.
    const std::string id = "01M49THV00HM52H949E3WZE96Y";
    // A draft of an existing card names the card in its bundle, a draft of a new one names the
    // deck.
    const Json edit{{"bundle", {{"id", id}}}, {"localRevision", 3}, {"files", Json::array()}};
    const Json creation{{"bundle", {{"deckId", id}}}, {"localRevision", 0}};
    sql::Connection& connection = profile.connection();

    test::must(
        store::save_draft(connection, "u", "w", id, false, Json{{"bundle", {{"id", id}}}, {"localRevision", 1}}));
    // The second save under the same key replaces the first, so revision 3 is read back and not 1.
    test::must(store::save_draft(connection, "u", "w", id, false, edit));
    test::must(store::save_draft(connection, "u", "w", id, true, creation));
    EXPECT_EQ(test::must(store::read_draft(connection, "u", "w", id, false)), edit);
    EXPECT_EQ(test::must(store::read_draft(connection, "u", "w", id, true)), creation);
    EXPECT_TRUE(test::must(store::read_draft(connection, "u", "other", id, false)).is_null());

    // Discarding takes the flag into account too: the draft of the new card under the same id
    // survives.
    test::must(store::discard_draft(connection, "u", "w", id, false));
    EXPECT_TRUE(test::must(store::read_draft(connection, "u", "w", id, false)).is_null());
    EXPECT_EQ(test::must(store::read_draft(connection, "u", "w", id, true)), creation);

    // Cuts the stored JSON short. An unreadable draft reads as null, as if there were none, and
    // not as an error.
    test::must(connection.run("UPDATE profile_work SET document='{\"bundle'"));
    EXPECT_TRUE(test::must(store::read_draft(connection, "u", "w", id, true)).is_null());

    const auto invalid = library::LibraryError::invalid("Некорректный черновик карточки.");
    // The bundle of an edit names a card and no deck, so it is refused as a draft for creating
    // one.
    EXPECT_EQ(store::save_draft(connection, "u", "w", id, true, edit).error(), invalid);
    EXPECT_EQ(store::save_draft(connection, "u", "w", id, false, Json{{"bundle", {{"id", id}}}, {"localRevision", -1}})
                  .error(),
              invalid);
    // The document is valid here, but the id is not a well-formed one, and that is reported as
    // missing and not as an invalid draft.
    EXPECT_EQ(store::save_draft(connection, "u", "w", "../x", false, edit).error(), library::LibraryError::Missing);
}
