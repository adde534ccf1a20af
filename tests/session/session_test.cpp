/*
 * Drives a profile without an account through JSON commands, the way the interface does, and
 * checks its answers, its refusals and what is kept after closing and reopening. The fixture opens
 * a session in a temporary directory, turns the status it reports into a library context and
 * passes that context along with each command. A reopened session accepts commands only after its
 * status has been asked and the context rebuilt from it. SQL run directly on the session's own
 * database sets up states that commands would not reach quickly. The last two tests need no
 * session: they check the JSON shown for failures and the strict reading of vault records.
 */
#include "session/session.h"

#include <gtest/gtest.h>

#include "base/identifier.h"
#include "support/shelf.h"

using session::LibraryContext;
using session::LocalSession;

namespace {

// Success gives an empty string, so comparing with an expected code also fails when a command was
// wrongly accepted.
std::string code(const std::expected<Json, session::SessionError>& answer) {
    return answer ? "" : session::UiError::from(answer.error()).code;
}

// The interface's side of a profile without an account.
struct Device : testing::Test {
    // The order of these members matters: the directory must exist before the session opens in it
    // and be destroyed after it, and the context is taken from the open session.
    test::TemporaryDirectory directory;
    LocalSession local = test::must(LocalSession::open(directory));
    LibraryContext library = context(local.status());

    Device() {  // an empty library, without the built-in deck
        // Clearing sqlite_sequence makes the next workspace number 1 again. The limits test relies
        // on that when it writes scope 1 by hand.
        run("INSERT INTO installation_deck_exclusions VALUES ('01M49THV00HM52H949E3WZE96Y');"
            "DELETE FROM local_workspaces; DELETE FROM sqlite_sequence WHERE name='local_workspaces'");
    }

    // Goes through the status as JSON, so the context is built from what the interface would
    // receive and not from the session's inner state.
    static LibraryContext context(const session::Status& status) {
        return test::must(LibraryContext::decode(status.json()));
    }
    // Hands back the refusal instead of insisting on success. A command that does not decode
    // already fails here in must, so an error in the result comes from the session itself.
    std::expected<Json, session::SessionError> ask(const std::string& command) {
        return local.profile_library(library, test::must(library::Command::decode(test::json(command))));
    }
    // Writes the answer out and parses it again, so tests compare what a reader of the text would
    // get.
    Json answer(const std::string& command) { return test::must(Json::parse(test::must(ask(command)).dump())); }
    void run(const char* sql) { test::must(local.store().connection().script(sql)); }
};

}  // namespace

TEST_F(Device, OpensItsLibraryOnlyToWhoeverHoldsTheStatus) {
    const Json status = local.status().json();
    EXPECT_EQ(status["state"], Json("local"));
    EXPECT_EQ(status["installation_id"], Json(local.installation_id()));
    EXPECT_TRUE(status["account_notice"].is_null());
    // Asking twice must not issue a new context, or the second call would invalidate the one the
    // caller already holds.
    EXPECT_EQ(status, local.status().json());

    EXPECT_EQ(answer("{'type': 'snapshot'}")["decks"], Json::array());
    // The first two contexts each have one right half: the installation with a fresh context id,
    // then the context id with another installation. Neither half is enough alone. The third has
    // the form of an account's context, which decodes but does not open this profile.
    for (const Json& other :
         {Json{{"installation_id", local.installation_id()}, {"context_id", library::new_operation_id()}},
          Json{{"installation_id", "other"}, {"context_id", status["context_id"]}},
          Json::array({"user", "workspace", "device"})}) {
        // A command without arguments may also be written as an array holding just its name, as
        // here, next to the object form used above.
        const auto refused = local.profile_library(test::must(LibraryContext::decode(other)),
                                                   test::must(library::Command::decode(test::json("['snapshot']"))));
        EXPECT_EQ(code(refused), "local_forbidden") << other.dump();
    }
    // These contexts already fail at decoding, unlike the three above, which are well formed and
    // are refused by the session.
    EXPECT_FALSE(LibraryContext::decode(test::json("['a', 'b']")));
    EXPECT_FALSE(LibraryContext::decode(test::json("{'installation_id': 'x', 'context_id': 'y'}")));
}

TEST_F(Device, KeepsMaterialAndDraftsOverARestart) {
    const std::string deck = test::ulid("D");
    // The operation id is generated once and becomes part of the text, so sending this string
    // twice repeats one operation instead of making two.
    const std::string edit = "{'type': 'mutate', 'operation': '" + library::new_operation_id() +
                             "', 'change': {'kind': 'deck', 'action': 'create', 'id': '" + deck + "', 'lineId': '" +
                             deck + "', 'deckKind': 'deck', 'title': 'Биология'}}";
    EXPECT_EQ(answer(edit)["title"], Json("Биология"));
    EXPECT_EQ(answer(edit)["title"], Json("Биология"));  // the same operation, sent again
    // The draft is addressed by the deck's id together with the creating flag. Saving, reading and
    // discarding must use the same pair to meet the same draft.
    const std::string draft = "'id': '" + deck + "', 'creating': true";
    answer("{'type': 'save_draft', " + draft + ", 'document': {'bundle': {'deckId': '" + deck +
           "'}, 'localRevision': 0}}");

    { const LocalSession closed = std::move(local); }
    // The block above moved the old session into a variable that ended with the block, so the
    // database is closed before it is opened again. The new session then fills the moved-from
    // member.
    local = test::must(LocalSession::open(directory));
    // The context still held here came from the closed session, and a restart does not carry it
    // over.
    EXPECT_EQ(code(ask("['snapshot']")), "local_forbidden");  // no status asked yet
    library = context(local.status());
    const Json snapshot = answer("['snapshot']");
    EXPECT_EQ(test::ids(snapshot["decks"]), "D");
    // Two sends of the create leave revision 1 and not 2, so the repeat returned the earlier
    // result without a second change.
    EXPECT_EQ(snapshot["revision"], Json(1));
    EXPECT_EQ(answer("{'type': 'read_draft', " + draft + "}")["localRevision"], Json(0));
    answer("{'type': 'discard_draft', " + draft + "}");
    // Reading a discarded draft is not an error: the answer is null.
    EXPECT_TRUE(answer("{'type': 'read_draft', " + draft + "}").is_null());
    // An empty query finds nothing and is still answered. The revision remains 1, so saving and
    // discarding a draft do not count as changes to the library.
    EXPECT_EQ(answer("{'type': 'search', 'query': ''}"), test::json("{'cards': [], 'revision': 1}"));
}

TEST_F(Device, RefusesWhatNeedsAnAccount) {
    // All of these decode, so the refusal comes from the session. The last one carries an empty
    // operation id and still has to answer local_forbidden.
    const char* commands[] = {
        "{'type': 'sync', 'request': {'type': 'state'}}",
        "{'type': 'downloads', 'request': {'type': 'list'}}",
        "{'type': 'program', 'request': {'type': 'read', 'id': 'p'}}",
        "{'type': 'learning', 'request': {'type': 'pending_decks'}}",
        "{'type': 'mutate', 'operation': '', 'change': {'kind': 'route'}}",
    };
    for (const char* command : commands) EXPECT_EQ(code(ask(command)), "local_forbidden") << command;
}

TEST_F(Device, StaysUsableWhateverIsWrongWithTheAccount) {
    setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere", 1);  // no keyring, and not the developer's own
    // The flag is stored before the session closes, so the next opening finds an account selected
    // that it cannot sign in to.
    run("UPDATE installation_profile SET account_selected=1");
    { const LocalSession closed = std::move(local); }
    local = test::must(LocalSession::open(directory));
    Json status = local.status().json();
    // The failed sign-in shows up only as a notice in the status; opening the session has
    // succeeded.
    EXPECT_EQ(status["account_notice"],
              Json("Не удалось войти на этом устройстве. Можно продолжить работу без аккаунта."));
    // The session is not reopened after this. The next status has to pick up the new rows, and its
    // notice about the interrupted connection takes the place of the one about signing in.
    run("INSERT INTO device_profile_receipts VALUES ('r','u','w','{}');"
        "INSERT INTO installation_account_connection(singleton,receipt_id) VALUES (1,'r')");
    status = local.status().json();
    EXPECT_EQ(status["account_notice"],
              Json("Подключение синхронизации прервалось. Данные доступны на этом устройстве."));
    // Without the table the status can no longer be worked out. It then reports a locked state
    // instead of failing, and carries no installation or context id from which a library context
    // could be made.
    run("DROP TABLE installation_account_connection");
    EXPECT_EQ(local.status().json(),
              test::json("{'state': 'locked', 'can_login': false, 'reason': 'Не удалось открыть локальный профиль.'}"));
}

TEST_F(Device, EnforcesTheLimitsWithoutAnAccount) {
    // Fills the workspace exactly to its limit. The recursion starts at 1 and adds a row while i
    // is below 200, so the last card is number 200. The scope is 1 because the fixture reset the
    // sequence.
    run("INSERT INTO local_workspaces(user_id,workspace_id,search_version)"
        " SELECT '@installation',installation_id,1 FROM installation_profile;"
        "INSERT INTO local_decks(scope,id,line_id,title,kind,created_at)"
        " VALUES (1,'0000000000000000000000000D','L','','deck',1);"
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<200)"
        " INSERT INTO local_cards(scope,id,deck_id,card_key,title,created_at,bundle)"
        " SELECT 1,i,'0000000000000000000000000D',i,'',1,'{}' FROM n");
    // Each call generates a new operation id, so the second attempt is a new operation and not a
    // repeat of the refused one.
    const auto create = [&] {
        return ask(
            "{'type': 'mutate', 'operation': '" + library::new_operation_id() +
            "', 'change': {'kind': 'card',"
            " 'action': 'create', 'id': '" +
            test::ulid("C") +
            "', 'expectedLocalRevision': 0, 'bundle': {"
            "'deckId': '" +
            test::ulid("D") +
            "', 'title': 'Новая', 'meta': {}, 'assets': [], 'recallItems': [],"
            "'quizzes': [], 'document': {'schemaVersion': 2, 'card': {'orientation': 'portrait'}, 'nodes': []}}}}");
    };
    const auto refused = create();
    ASSERT_FALSE(refused);
    EXPECT_EQ(session::UiError::from(refused.error()).message,
              "Достигнут лимит рабочего пространства. Карточки: 200 из 200. Удалите ненужное или войдите в аккаунт.");
    // The refused card must leave no trace, not even a raised revision.
    EXPECT_EQ(answer("['snapshot']")["revision"], Json(0));
    // With 199 cards left there is room for exactly one, and the same card is now accepted.
    run("DELETE FROM local_cards WHERE id='1'");
    test::must(create());
}

TEST(UiError, ShowsEachFailureAsTheInterfaceExpects) {
    using session::SessionError;
    const auto shown = [](const SessionError& error) { return session::UiError::from(error).json().dump(); };
    // Builds a failure from an HTTP status and the body the server sent with it. The cases below
    // show which of the two decides each field.
    const auto remote = [&](int status, const char* body) {
        return shown(SessionError::Remote{static_cast<std::uint16_t>(status),
                                          test::must(session::RemoteError::decode(test::json(body)))});
    };
    EXPECT_EQ(shown(SessionError::Network{}), R"({"code":"network","message":"Нет связи с сервером Сорвелы."})");
    EXPECT_EQ(shown(library::LibraryError::invalid("Текст")), R"({"code":"local_validation","message":"Текст"})");
    EXPECT_EQ(shown(session::LocalError::Store),
              R"({"code":"local","message":"Не удалось открыть локальный профиль."})");
    // With nothing useful in the body the code is made from the status, 404 giving http_404, and
    // the message is a general one.
    EXPECT_EQ(remote(404, "{}"), R"({"code":"http_404","message":"Сервер не выполнил запрос.","status":404})");
    // For 503 the server's own code x is dropped in favour of a fixed one.
    EXPECT_EQ(remote(503, "{'code': 'x'}"),
              R"({"code":"unavailable","message":"Сервис авторизации временно недоступен.","status":503})");
    // A 422 passes on both the server's message and its errors by field.
    EXPECT_EQ(remote(422, "{'message': 'Занято', 'errors': {'email': 1}}"),
              R"({"code":"http_422","errors":{"email":1},"message":"Занято","status":422})");
    // A 429 keeps the errors but replaces the message.
    EXPECT_EQ(
        remote(429, "{'message': 'Занято', 'errors': {'a': 1}}"),
        R"({"code":"http_429","errors":{"a":1},"message":"Слишком много попыток. Попробуйте позже.","status":429})");
    // The server's message is not shown here. Its errors are dropped because they are a number and
    // not an object, while the decision is passed on unchanged.
    EXPECT_EQ(remote(409, "{'message': 'secret', 'errors': 1, 'request_decision': {'a': 1}}"),
              R"({"code":"http_409","message":"Требуется повторный вход.","request_decision":{"a":1},"status":409})");
}

TEST(Records, KeepTheirOrderAndRefuseHalfAnAnswer) {
    using session::read_record, session::VaultData;
    // Empty optional fields are written as null and not left out, and the fields keep this order.
    EXPECT_EQ(VaultData{}.text(),
              R"({"key":"","active":null,"blocked":"signed_out","revocations":[],"deleted_user":null})");
    const std::string clock = R"({"boot":"b","elapsed":1,"wall":2})";
    // The record is cut in two around the pending id, so the cases below differ in nothing else.
    const std::string start =
        R"({"key":"k","active":{"id":"r","identity":{"user":"u","workspace":"w","device":"d"},"clock":)" + clock +
        R"(,"clock_uncertainty":null,"refresh":"t","pending":{"id":")";
    const std::string end =
        R"(","clock":)" + clock + R"(}},"blocked":"revoked","revocations":["a"],"deleted_user":null})";
    const std::string uuid = "0123abcd-0123-4123-8123-0123456789ab";
    // There are 32 hexadecimal digits here, but the space among them makes the id invalid, and
    // with it the whole record.
    const auto read = read_record<VaultData>(start + "0123ABCD01234123812301234567 89AB" + end);
    EXPECT_FALSE(read);
    const auto vault = read_record<VaultData>(start + "0123ABCD0123412381230123456789AB" + end);
    ASSERT_TRUE(vault) << vault.error();
    // The id was read in capitals without hyphens and is written in lower case with them. The rest
    // comes back byte for byte.
    EXPECT_EQ(vault->text(), start + uuid + end);

    // In turn: revocations are missing, the variant's name has the wrong case, and a key appears
    // twice.
    for (const char* bad : {R"({"key":"k","blocked":"revoked"})", R"({"key":"k","blocked":"Revoked","revocations":[]})",
                            R"({"key":"k","key":"k","blocked":"revoked","revocations":[]})"}) {
        EXPECT_FALSE(read_record<VaultData>(bad)) << bad;
    }
    // A variant may also be an object with a null value, an unknown field is ignored, and active
    // and deleted_user may be absent, unlike revocations above.
    EXPECT_TRUE(read_record<VaultData>(R"({"key":"k","blocked":{"revoked":null},"revocations":[],"new":1})"));
}
