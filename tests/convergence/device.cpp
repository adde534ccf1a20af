// The native half of one device without its windows, for the convergence run: every line of standard input is a
// request, every line of standard output its answer.
//
//   {"command": …, "now": seconds, "since": seconds}   a command of the library, at that time by the device's clock
//   {"command": …, "now": …, "local": true}             the same without an account, in the device's own library
//   {"hand_over": true}                                what a sign-in does with that library
//   {"disk": "full"}, {"disk": "free"}                 whether the database can grow, until this process ends
//   {"rows": "SELECT …"}                               the rows of a query whose first column is JSON
//
// ACCOUNT is {"profile", "lease"} as the server issued them, and "issued_at". Answers are {"ok": …} or {"error":
// {"code", "message"}}.
#include <cstdio>
#include <iostream>
#include <string>

#include "library/installation.h"
#include "library/library.h"
#include "store/store.h"

namespace {

Json refusal(std::string_view code, std::string_view message) {
    return Json{{"error", Json{{"code", code}, {"message", message}}}};
}

library::Result<void> hand_over(store::Store& store, const library::Context& context) {
    TRY_LET(const std::string installation, store.installation_id());
    TRY_LET(auto transaction, sql::Transaction::begin_immediate(store.connection()));
    TRY(library::installation::bind_materials(transaction, installation, context.user_id, context.workspace_id));
    TRY(transaction.commit());
    return {};
}

Json answer(store::Store& store, const library::Library& library, library::Context& context, const Json& request) {
    if (const std::string* sql = request["rows"].string()) {
        auto rows = store.connection().rows<Json>(*sql);
        return rows ? Json{{"ok", std::move(*rows)}} : refusal("rows", rows.error().message);
    }
    if (const std::string* disk = request["disk"].string()) {
        const auto done =
            store.connection().script(*disk == "full" ? "PRAGMA max_page_count=1" : "PRAGMA max_page_count=4294967294");
        return done ? Json{{"ok", nullptr}} : refusal("disk", done.error().message);
    }
    if (request["hand_over"] == Json(true)) {
        const auto done = hand_over(store, context);
        return done ? Json{{"ok", nullptr}} : refusal("hand_over", done.error().debug_text());
    }
    auto command = library::Command::decode(request["command"]);
    if (!command) return refusal("request", command.error());
    context.current_time = request["now"].integer().value_or(0);
    context.earliest_time = request["since"].integer();
    library::Context local = context;
    if (request["local"] == Json(true)) {
        local.account.reset();
        local.user_id = library::installation_user;
        local.workspace_id = store.installation_id().value_or("");
    }
    auto result = library.run(store.connection(), local, std::move(*command));
    if (result) return Json{{"ok", std::move(*result)}};
    const auto shown = result.error().presentation();
    return refusal(shown.code, shown.message);
}

}  // namespace

int main(int count, char** arguments) {
    // The library's own errors hide what the database said.
    const auto tell = [](void*, int code, const char* message) {
        const int kind = code & 0xFF;
        if (kind == SQLITE_NOTICE || kind == SQLITE_WARNING || kind == SQLITE_SCHEMA) return;
        if (kind == SQLITE_FULL) return;  // asked for
        std::fprintf(stderr, "SQLite %d: %s\n", code, message);
    };
    sqlite3_config(SQLITE_CONFIG_LOG, static_cast<void (*)(void*, int, const char*)>(tell), nullptr);
    const auto account = Json::parse(count == 3 ? arguments[2] : "");
    if (!account) {
        std::fputs("usage: convergence_device FOLDER ACCOUNT\n", stderr);
        return 2;
    }
    auto store = store::Store::open(arguments[1]);
    if (!store) {
        std::fprintf(stderr, "the profile doesn't open: %s\n", store.error().message.c_str());
        return 1;
    }
    const auto library = library::Library::open(store->connection(), arguments[1]);
    if (!library) {
        std::fprintf(stderr, "the library doesn't open: %s\n", library.error().debug_text().c_str());
        return 1;
    }
    library::Context context;
    const Json& profile = (*account)["profile"];
    context.user_id = profile["user_id"].text();
    context.workspace_id = profile["workspace_id"].text();
    context.account = library::Context::Account{std::string(profile["device_id"].text()), (*account)["lease"],
                                                (*account)["issued_at"].integer().value_or(0)};
    context.can_edit = true;
    context.download_quota = 1'000'000'000;

    for (std::string line; std::getline(std::cin, line);) {
        const auto request = Json::parse(line);
        std::cout << (request ? answer(*store, *library, context, *request) : refusal("request", "not JSON")).dump()
                  << std::endl;
    }
    return 0;
}
