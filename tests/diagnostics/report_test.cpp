/*
 * Checks the storage figures of a profile against rows inserted by hand, then the exact text of
 * the report saved from them. info() queries the database anew at each call, so the same lambda
 * shows the state before and after the inserts.
 */
#include "diagnostics/report.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "store/migrations.h"
#include "support/profile.h"

namespace {

TEST(DiagnosticsReport, CountsEachImageOnceAndWhatWaitsForTheServer) {
    test::Profile profile;
    // Taken from the number of migrations, so a new migration needs no change here.
    const std::string schema = std::to_string(store::migrations().size());
    const auto info = [&] {
        return test::must(
            diagnostics::storage_info(profile.connection(), library::installation_user, profile.installation_id));
    };
    EXPECT_EQ(info(), test::json("{'associatedBytes':0,'pendingOperations':0,'schemaVersion':" + schema + "}"));
    profile.run("INSERT INTO local_assets VALUES (?,'a','hash','image/png',100),(?,'b','other','image/png',7)",
                profile.scope, profile.scope);
    profile.run("INSERT INTO local_deck_downloads(scope,deck_id,title,state) VALUES (?,'d','','ready')", profile.scope);
    // The same hash as the local image "a", so it counts once, with the 120 bytes given here
    // instead of 100. Together with the 7 of "other" this makes 127.
    profile.run("INSERT INTO local_download_assets VALUES (?,'d','hash','{\"byteCount\":120}')", profile.scope);
    // No receipt and a conflict still count as pending, an applied one doesn't: two of three. The
    // text is pasted into the statement so that NULL is a real null, and it serves as the
    // operation id too, which keeps the rows distinct.
    for (const char* receipt : {"NULL", "'{\"status\":\"conflict\"}'", "'{\"status\":\"applied\"}'"}) {
        profile.run(std::string("INSERT INTO local_outbox(scope,operation_id,entity_kind,entity_id,action,"
                                "local_revision,request_hash,payload,receipt,sync_receipt) "
                                "VALUES (?,?,'deck','d','create',1,'','{}','{}',") +
                        receipt + ")",
                    profile.scope, receipt);
    }
    EXPECT_EQ(info(), test::json("{'associatedBytes':127,'pendingOperations':2,'schemaVersion':" + schema + "}"));

    const auto path = profile.directory.path() / "report.json";
    ASSERT_TRUE(diagnostics::save_report(path, info()));
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    // Compared to the last character: sorted keys, two spaces of indentation and no line break at
    // the end.
    EXPECT_EQ(text.str(),
              "{\n  \"appVersion\": \"0.3.10\",\n  \"format\": 1,\n  \"platform\": \"linux\",\n  \"storage\": {\n"
              "    \"associatedBytes\": 127,\n    \"pendingOperations\": 2,\n    \"schemaVersion\": " +
                  schema + "\n  }\n}");
}

}  // namespace
