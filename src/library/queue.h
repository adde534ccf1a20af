#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// What this device did and the server has yet to hear of: the rows of `local_outbox`, sent in the order of their
// sequence. Whatever is to reach the server is queued here, in the transaction that changes the tables.
//
// A row is in one of these states (conditions on them are in sync/records.h):
//
//   queued    no `frozen_envelope`. Its payload may still be written anew: saves are folded into one, a card is named
//             by the id of its copy, a correction takes a refused edit's place.
//   frozen    `frozen_envelope` holds the bytes that are sent, which never change; no `sync_receipt` yet. It may have
//             reached the server. A "blocked" answer leaves it here. From now on only members of the payload that
//             aren't sent may change (sync/deck_deletion.h).
//   refused   `sync_receipt` says "conflict" or "rejected". It holds back what waits for it.
//   applied   `sync_receipt` says "applied". The row stays: later work is based on it, and ratings are read from it.
//   retired   `sync_retired`, from any state but the last: it is never sent again. `local_sync_replacements` names its
//             successor, if it has one. Folded saves are retired rows of the kind "folded".
//
// The first three are unsettled. A negative sequence is a retired row too: an operation in a program, refused while the
// access was suspended, that gave its number to the one that goes in its place (sync/receipts.cpp).
//
// `last_sync_problem` is NULL, or tells why an operation without a receipt didn't go:
//
//   assets_required, access_blocked, capability_or_quota, …   the code of the server's "blocked"
//   limit_reached, entitlement_denied                         the account's plan doesn't allow it at present
//   linked_card_unavailable                                   it links to a card that the server will never have
//   program_access_changed                                    it waits until the program may be used again
//
// or how far a refusal was looked into:
//
//   snapshot_outcome_unknown   the server forgot whether it had it, and a full snapshot doesn't show it
//   not_in_learning            the same of a rating, once the learning was read too; retired if that has it after all
//   archive_snapshot_checked   the account already has the deck, whose cards were compared with this copy's
//   stays_on_device            retired learning from before the account, of which the learner is yet to be told
namespace library::queue {

struct Operation {
    std::string id;  // a UUID that whoever asked for the change chose
    std::string entity_kind;
    std::string entity_id;
    std::string action;
    std::int64_t revision = 1;  // the entity's, after this operation
    std::string request_hash;   // fingerprint of the request as it was received
    std::string payload;        // what is sent, less the members that begin with "_"
    Json receipt;               // answered now, and to every repetition
    // The server's revision that the change was made on. The entity's copy of the server's record replaces it, unless
    // earlier operations of the entity are still on their way.
    std::optional<std::int64_t> server_revision;
    std::vector<std::int64_t> after;  // sequences of the operations that must reach the server first
};

// The receipt of an operation that was queued before, if it was. The same id with another request is a conflict.
// Asked before anything is changed.
[[nodiscard]] Result<std::optional<Json>> earlier_receipt(sql::Connection& connection, std::int64_t scope,
                                                          const std::string& operation,
                                                          const std::string& request_hash);

// Queues the operation and answers its sequence.
[[nodiscard]] Result<std::int64_t> add(sql::Transaction& transaction, std::int64_t scope, const Operation& operation);

// A card that the server doesn't have yet as it was saved last: its creation, still with all that its deck file said.
[[nodiscard]] Json creation_of(const Json& first_save, Json last_save);

// For work whose own view of the server's revision counts, whatever the copy of the server's record says.
[[nodiscard]] Result<void> set_server_revision(sql::Transaction& transaction, std::int64_t sequence,
                                               std::optional<std::int64_t> revision);

}  // namespace library::queue
