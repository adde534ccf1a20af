#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/decode.h"
#include "base/json.h"
#include "library/learning.h"
#include "library/review.h"

// The requests with which the interface synchronises a library, step by step: it carries what is exchanged with the
// server, and the library decides what to send and what an answer changes.
namespace library::sync {

struct State {};
struct SnapshotState {};
struct ResetSnapshot {};
struct RequireSnapshot {};
struct StageSnapshot {
    std::string token;
    std::string cursor;
    std::int64_t offset = 0;
    std::int64_t after = 0;
    bool more = false;
    std::vector<Json> changes;
    Json versions;
    bool scoped = false;
};
struct Conflicts {};
struct CardConflicts {};
struct SyncDetails {};
struct CardConflict {
    std::string card;
};
struct Resolve {
    std::string operation;
    std::string choice;  // "local", "server" or "both"
    std::optional<std::string> copy_id;
    std::int64_t expected_revision = 0;
    std::optional<std::int64_t> expected_local_sequence;
};
struct Prepare {
    std::string generation;
    std::vector<std::string> skipped;  // operations not to be offered now
    bool study_import = false;
    bool test_import = false;
    bool workspace_card_links = false;
    bool changes_read = false;

    static decode::Result<Prepare> decode(const Json& value);
};
struct Ack {
    Json receipt;
    std::optional<Prepare> next;  // asks for the next operation at once
};
struct Apply {
    std::string cursor;
    std::vector<Json> changes;
    std::optional<std::int64_t> learning_position;
    std::optional<std::int64_t> review_position;
    std::optional<review::Versions> review_versions;
    std::optional<learning::HistoryAccess> learning_history_access;
};
struct ReadAsset {
    Json reference;
};
struct PendingAssets {};
struct PendingCardAssets {
    std::string id;
};
struct SentAssets {};
struct WriteAsset {
    Json reference;
    std::string base64;
};
struct RecordRun {
    bool succeeded = false;
    std::optional<std::int64_t> retry_at;  // Unix seconds
};

struct Command {
    std::variant<State, SnapshotState, ResetSnapshot, RequireSnapshot, StageSnapshot, Conflicts, CardConflicts,
                 SyncDetails, CardConflict, Resolve, Prepare, Ack, Apply, ReadAsset, PendingAssets, PendingCardAssets,
                 SentAssets, WriteAsset, RecordRun>
        request;

    static decode::Result<Command> decode(const Json& value);
};

}  // namespace library::sync
