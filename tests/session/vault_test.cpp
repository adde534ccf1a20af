/*
 * Checks how the vault keeps a session record in the system keyring, separately for each profile
 * and server, and how it recovers from unreadable contents. Each test opens the test keyring
 * before it creates a vault. Items the vault would not write itself are placed directly through
 * libsecret, under the attributes the vault searches by.
 */
#include "session/vault.h"

#include <gtest/gtest.h>
#include <libsecret/secret.h>

#include "support/keyring.h"

namespace {

using session::LocalError;
using session::vault::Vault;

// Puts a text where the vault looks for its own.
void store_item(const std::string& profile, const char* collection, const std::string& text) {
    // The table has no destroy functions, so it only borrows its strings. They must outlive it,
    // which the literals and the profile do.
    GHashTable* attributes = g_hash_table_new(g_str_hash, g_str_equal);
    const std::pair<const char*, const char*> named[] = {{"application", "ru.sorvela.desktop"},
                                                         {"profile", profile.c_str()},
                                                         {"api", "https://server"},
                                                         {"purpose", "device-session-v1"}};
    for (const auto& [name, value] : named) {
        g_hash_table_insert(attributes, const_cast<char*>(name), const_cast<char*>(value));
    }
    SecretValue* value = secret_value_new(text.c_str(), -1, "text/plain");
    // Connected beforehand, as the vault does it: a connection made inside the call would leave something behind.
    SecretService* service = secret_service_get_sync(SECRET_SERVICE_OPEN_SESSION, nullptr, nullptr);
    // On failure this leaves only the helper and not the test that called it.
    ASSERT_TRUE(secret_service_store_sync(service, nullptr, attributes, collection, "test", value, nullptr, nullptr));
    g_object_unref(service);
    secret_value_unref(value);
    g_hash_table_unref(attributes);
}

session::VaultData sample() {
    session::VaultData data;
    data.key = "ключ";
    data.revocations = {"a", "b"};
    return data;
}

}  // namespace

TEST(Vault, KeepsOneItemForEachProfileAndServer) {
    test::Keyring::open();
    const Vault vault = test::must(Vault::create("/profile", "https://server"));
    // An empty keyring is a normal state: no record and no error.
    EXPECT_EQ(test::must(vault.read()), std::nullopt);
    ASSERT_TRUE(vault.write(session::VaultData{}));
    // The second write replaces the first. Two items would make the read below fail.
    ASSERT_TRUE(vault.write(sample()));
    EXPECT_EQ(test::must(vault.read())->text(), sample().text());
    EXPECT_EQ(test::must(test::must(Vault::create("/other", "https://server")).read()), std::nullopt);
    EXPECT_EQ(test::must(test::must(Vault::create("/profile", "https://other")).read()), std::nullopt);
    // The byte 0xff is not valid UTF-8, so such a profile path is refused on creation.
    EXPECT_EQ(Vault::create("/\xff", "https://server").error(), LocalError::Store);
}

TEST(Vault, GivesUpWhatNobodyCanReadAtTheNextSignIn) {
    test::Keyring::open();
    const std::string profile = "/damaged";
    const Vault vault = test::must(Vault::create(profile, "https://server"));
    // The order is the point: an ordinary read reports the damage, the read for signing in treats
    // it as no record, and after that a write succeeds and is found again.
    const auto expect_recovery = [&] {
        EXPECT_EQ(vault.read().error(), LocalError::VaultInvalid);
        EXPECT_EQ(test::must(vault.read_for_login(nullptr)), std::nullopt);
        ASSERT_TRUE(vault.write(sample()));
        EXPECT_EQ(test::must(vault.read_for_login(nullptr))->text(), sample().text());
    };
    store_item(profile, SECRET_COLLECTION_DEFAULT, "no record");
    expect_recovery();
    // The first recovery left a valid record in the default collection. This one has the same
    // text, so it is their number alone that makes the read fail.
    store_item(profile, SECRET_COLLECTION_SESSION, sample().text());  // a second one: which of them holds?
    expect_recovery();
}
