/*
 * Checks that a receipt is stored under the fingerprint of its own JSON text, and that reading it
 * back compares the two.
 */
#include "session/account_records.h"

#include <gtest/gtest.h>

#include "store/fingerprint.h"
#include "support/profile.h"

using session::LocalError;

TEST(AccountRecords, NoticesAChangedReceipt) {
    test::Profile profile;
    const session::Receipt receipt{{"u", "w", "d", "Имя", "a@b", "Школа"}, {"cGF5", "c2ln"}};
    const std::string id = test::must(session::account_records::stage(profile.connection(), receipt));
    // The id depends on each byte of this text, so reordering or renaming a member changes it.
    EXPECT_EQ(id, store::fingerprint(
                      R"({"profile":{"user_id":"u","workspace_id":"w","device_id":"d","name":"Имя","email":"a@b",)"
                      R"("workspace_name":"Школа"},"lease":{"payload":"cGF5","signature":"c2ln"}})"));
    EXPECT_EQ(test::must(session::account_records::receipt(profile.connection(), id)).profile, receipt.profile);

    // Alters the document but keeps its id, so the fingerprint no longer fits. An id that isn't
    // stored gives the same error.
    profile.run("UPDATE device_profile_receipts SET document=replace(document,'\"u\"','\"v\"')");
    EXPECT_EQ(session::account_records::receipt(profile.connection(), id).error(), LocalError::ProfileChanged);
    EXPECT_EQ(session::account_records::receipt(profile.connection(), "other").error(), LocalError::ProfileChanged);
}
