#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/decode.h"
#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"
#include "library/context.h"
#include "library/review.h"

// Study runs, route tests and the server's learning records. The study and test engines live in the interface; here
// their work is kept, checked against what is stored, and queued for the server.
namespace library::learning {

// One page of a deck's learning records, as the server sends it.
struct Page {
    std::uint8_t version = 0;
    std::string deck_id;
    std::string snapshot_token;
    std::string cursor;
    std::int64_t position = 0;
    std::string timezone;
    bool extended_test_history = false;
    std::optional<review::Versions> review_versions;
    std::int64_t offset = 0;
    bool has_more = false;
    std::vector<Json> changes;

    static decode::Result<Page> decode(const Json& value);
};

// How much of the test history the account may see.
struct HistoryAccess {
    bool extended_history = false;
    std::optional<std::string> latest_id;
    std::optional<std::string> latest_completed_at;

    static decode::Result<HistoryAccess> decode(const Json& value);
    // Inside the caller's transaction.
    [[nodiscard]] Result<void> store(sql::Connection& connection, std::int64_t scope) const;
};

struct PendingDecks {
    std::optional<std::string> first;  // the deck to be named first, if it is one of them
};
struct Awaited {
    std::optional<std::string> deck;  // none: any deck that may be reviewed
    bool review = false;              // it is to be reviewed, not studied or tested
};
struct BootstrapState {
    std::string id;
};
struct ResetBootstrap {
    std::string id;
};
struct Stage {
    std::string id;
    std::int64_t after = 0;
    Page page;
};
struct TestState {
    std::string id;
};
struct TestStart {
    std::string route;
    std::string kind;
};
struct CommitTest {
    std::string operation;
    Json change;
};
struct StudyState {
    std::string route;
};
struct StudyEntry {
    std::string deck;
};
struct StudyLeave {};
struct TestLeave {};
struct CommitStudy {
    std::string operation;
    Json change;
};
struct Statistics {};

struct Command {
    std::variant<PendingDecks, BootstrapState, ResetBootstrap, Stage, TestState, TestStart, CommitTest, StudyState,
                 StudyEntry, StudyLeave, TestLeave, CommitStudy, Statistics, Awaited>
        request;

    static decode::Result<Command> decode(const Json& value);
};

// Outside any transaction: commands that write open their own.
[[nodiscard]] Result<Json> run(sql::Connection& connection, std::int64_t scope, const Context& context,
                               const Command& command);

// What other areas of the library call when material changes, always inside their transaction.

// Before a new position of the server's learning is stored, which came with these changes: decks that nothing has
// touched since the last one needn't be read again.
[[nodiscard]] Result<void> skip_untouched_decks(sql::Transaction& transaction, std::int64_t scope,
                                                std::int64_t position, const std::vector<Json>& changes);
// The part of a card or route that learning depends on. An edit that changes it is marked `learningChanged`.
[[nodiscard]] Result<Json> material_input(sql::Connection& connection, std::int64_t scope, std::string_view kind,
                                          const std::string& id);
// With a program's new records: what the server forgot to have and has is done, other ratings go again.
[[nodiscard]] Result<void> settle_unknown_program_ratings(sql::Transaction& transaction, std::int64_t scope,
                                                          const std::string& participation);
// Forgets what was learned about a deck. What the server has yet to hear of stays until it is sent.
[[nodiscard]] Result<void> purge_deck(sql::Connection& connection, std::int64_t scope, const std::string& deck);
// The participation whose copy of the deck's learning is read, if the deck comes from a program.
[[nodiscard]] Result<std::optional<std::string>> program_for_deck(sql::Connection& connection, std::int64_t scope,
                                                                  const std::string& deck);
[[nodiscard]] Result<void> purge_program_work(sql::Connection& connection, std::int64_t scope,
                                              const std::string& participation);
[[nodiscard]] Result<void> store_program_deck(sql::Connection& connection, std::int64_t scope,
                                              const std::string& participation, const std::string& deck,
                                              const Json& learning);

}  // namespace library::learning
