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

// Spaced repetition. The interface's scheduler decides what is due and what a rating does to an item; here the items
// are selected, sessions kept, and each answer is recorded exactly once.
namespace library::review {

// What a queue is about. With a program participation it is that program's queue.
struct Query {
    std::optional<std::string> program_participation_id;
    std::optional<std::string> deck_id;
    std::optional<std::string> route_id;
    std::optional<std::string> card_id;
    bool include_all = false;  // the extra queue, not the scheduled one

    static decode::Result<Query> decode(const Json& value);
    [[nodiscard]] Result<void> validate() const;
    // The key under which the queue's session is stored.
    std::string key(const std::optional<std::string>& cycle = {}) const;
};

// With which scheduler the server's review records were made. This program serves 1 and 1.
struct Versions {
    std::uint32_t algorithm = 0;
    std::uint32_t parameters = 0;
    bool eligibility = false;

    static decode::Result<Versions> decode(const Json& value);
};

struct Queue {
    Query query;
    bool remember = false;
};
struct Statistics {};
struct AnswerBasis {
    Query query;
    std::string id;
    std::string operation;
};
struct Commit {
    Query query;
    std::string id;
    std::string operation;
    std::string session;
    std::string rating;
    Json basis;
    Json result;
};
struct Finish {
    Query query;
    std::string session;
};

struct Command {
    std::variant<Queue, Statistics, AnswerBasis, Commit, Finish> request;

    static decode::Result<Command> decode(const Json& value);
};

// Outside any transaction: `commit` opens its own.
[[nodiscard]] Result<Json> run(sql::Connection& connection, std::int64_t scope, const Context& context,
                               const Command& command);

// The sequence of an answer that settles a review item of a program's checkpoint, if there is one.
[[nodiscard]] Result<std::optional<std::int64_t>> answer_after_checkpoint(sql::Connection& connection,
                                                                          std::int64_t scope, const Json& checkpoint);

// Puts the answers given on this device to each of the items, which are objects with an "id".
[[nodiscard]] Result<void> add_actions(sql::Connection& connection, std::int64_t scope, Json& items);

// The items of the installation profile's queue.
[[nodiscard]] Result<std::vector<std::string>> select_installation(sql::Connection& connection, std::int64_t scope,
                                                                   const Query& query,
                                                                   const std::optional<std::string>& item = {});

// Copies the installation profile's sessions, each with the items it was about, so that they go on in the account.
[[nodiscard]] Result<void> transfer_installation_sessions(sql::Connection& connection, std::int64_t from,
                                                          std::int64_t to);

}  // namespace library::review
