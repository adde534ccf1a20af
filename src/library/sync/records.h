#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// What synchronisation keeps in the database, and the tests on it that its parts share. JSON values are compared with
// ==, which tells 1 from 1.0. These conditions also stand under NOT, so none may be NULL: what can be is compared with
// IS.

// Over a row of `local_outbox`, given with its dot ("o.") or as "". Work is pending until the server has applied it or
// it was retired: a conflict or a refusal doesn't settle it. Its index finds such rows without reading all that were
// ever sent, but only for this very condition.
#define UNSETTLED(row)                                                                                                 \
    "(" row "sync_retired=0 AND coalesce(json_extract(" row "sync_receipt,'$.status'),'')!='applied')"
// The same over `local_outbox o`.
#define IS_UNSETTLED UNSETTLED("o.")

// Over `local_outbox o`: work on a deck that the server withdrew, as deleted or while it is in conflict. It goes on
// when the deck comes back; until then nobody can do anything about it.
#define AWAITS_DECK                                                                                                    \
    "(EXISTS(SELECT 1 FROM local_sync_access)"                                                                         \
    " AND (o.sync_receipt IS NULL OR json_extract(o.sync_receipt,'$.status')='conflict')"                              \
    " AND EXISTS(SELECT 1 FROM local_sync_access a WHERE a.scope=o.scope"                                              \
    " AND (a.decision='deleted' OR o.sync_receipt IS NOT NULL)"                                                        \
    " AND a.deck_id=CASE o.entity_kind WHEN 'deck' THEN o.entity_id ELSE"                                              \
    " coalesce(json_extract(o.payload,'$.sourceDeckId'),json_extract(o.payload,'$.deckId'),"                           \
    "json_extract(o.payload,'$.bundle.deckId')) END))"

// Over `local_server_shadows s`: the entity may be given this version. No work on it is on its way, and none was
// applied whose result is yet to come.
#define SHADOW_CURRENT                                                                                                 \
    "NOT EXISTS(SELECT 1 FROM local_outbox o"                                                                          \
    " WHERE o.scope=s.scope AND o.entity_kind=s.entity_kind AND o.entity_id=s.entity_id"                               \
    " AND (" IS_UNSETTLED " OR json_extract(o.sync_receipt,'$.status')='applied'"                                      \
    " AND json_extract(o.sync_receipt,'$.revision')>json_extract(s.canonical_json,'$.revision')))"

// Sent so long ago that the server no longer knows whether it was applied: a full snapshot can tell.
#define OUTCOME_EXPIRED                                                                                                \
    "(frozen_envelope IS NOT NULL AND json_extract(sync_receipt,'$.code') IS 'operation_window_expired'"               \
    " AND " UNSETTLED("") ")"

// Over `local_outbox o`: a rating that the snapshot can't tell of. Sent twice it would count twice, so the learning of
// its deck is read first, whether that is kept here or not.
#define AWAITS_DECK_LEARNING                                                                                           \
    "(+o.entity_kind='review_event' AND o.last_sync_problem IS 'snapshot_outcome_unknown'"                             \
    " AND json_type(o.payload,'$.programParticipationId') IS NOT 'text'"                                               \
    " AND EXISTS(SELECT 1 FROM local_library_catalog c WHERE c.scope=o.scope"                                          \
    " AND c.deck_id=json_extract(o.payload,'$.deckId') AND json_extract(c.metadata,'$.type') IN ('workspace','market')))"

// The same of a rating in a program, whose learning comes with the program itself: it is being downloaded anew, or will
// be once there is room for it.
#define AWAITS_PROGRAM_LEARNING                                                                                        \
    "(+o.entity_kind='review_event' AND o.last_sync_problem IS 'snapshot_outcome_unknown'"                             \
    " AND EXISTS(SELECT 1 FROM local_deck_downloads d WHERE d.scope=o.scope AND d.root_kind='program'"                 \
    " AND d.state NOT IN ('ready','checking','blocked','deleted')"                                                     \
    " AND d.deck_id=json_extract(o.payload,'$.programParticipationId')))"

#define AWAITS_LEARNING "(" AWAITS_DECK_LEARNING " OR " AWAITS_PROGRAM_LEARNING ")"

// A deck that the server already had from the same archive: a full snapshot brings that one.
#define ALREADY_INSTALLED                                                                                              \
    "(entity_kind='deck' AND action='create' AND sync_retired=0"                                                       \
    " AND json_extract(sync_receipt,'$.code') IS 'deck_archive_already_installed'"                                     \
    " AND json_type(sync_receipt,'$.installedDeck.id') IS 'text')"

// Over `local_outbox o`: a folder, deck or route made on this device that the server refused and nothing tries to send
// again.
#define ONLY_ON_THIS_DEVICE                                                                                            \
    "o.sync_retired=1 AND o.action='create'"                                                                           \
    " AND ((o.entity_kind='route' AND EXISTS(SELECT 1 FROM local_routes e WHERE e.scope=o.scope AND "                  \
    "e.id=o.entity_id))"                                                                                               \
    " OR (o.entity_kind='deck' AND EXISTS(SELECT 1 FROM local_decks e WHERE e.scope=o.scope AND e.id=o.entity_id))"    \
    " OR (o.entity_kind='folder'"                                                                                      \
    " AND EXISTS(SELECT 1 FROM local_folders e WHERE e.scope=o.scope AND e.id=o.entity_id)))"                          \
    " AND NOT EXISTS(SELECT 1 FROM local_server_shadows s"                                                             \
    " WHERE s.scope=o.scope AND s.entity_kind=o.entity_kind AND s.entity_id=o.entity_id)"                              \
    " AND NOT EXISTS(SELECT 1 FROM local_sync_replacements r WHERE r.retired_sequence=o.sequence)"                     \
    " AND NOT EXISTS(SELECT 1 FROM local_outbox newer WHERE newer.scope=o.scope"                                       \
    " AND newer.entity_kind=o.entity_kind AND newer.entity_id=o.entity_id AND newer.sequence>o.sequence"               \
    " AND (newer.sync_retired=0 OR json_extract(newer.sync_receipt,'$.status') IN ('conflict','rejected')))"

namespace library::sync {

// Begins a statement with a table `blocked`: the unsettled operations that the condition over `local_outbox o` names,
// and all that wait for them. ?1 is the scope.
std::string with_blocked_work(std::string_view condition);

[[nodiscard]] Result<bool> work_pending(sql::Connection& connection, std::int64_t scope, std::string_view kind,
                                        std::string_view id);

// Whether the library's tables have the folder, deck, card or route.
[[nodiscard]] Result<bool> row_exists(sql::Connection& connection, std::int64_t scope, std::string_view kind,
                                      std::string_view id);

// The last record {"kind", "id", "deckId", "action", "revision", "data", …} that the server sent of an entity, with
// "materialized": whether the library's tables were given it.
[[nodiscard]] Result<std::optional<Json>> shadow(sql::Connection& connection, std::int64_t scope, std::string_view kind,
                                                 std::string_view id);
[[nodiscard]] Result<bool> deleted_on_server(sql::Connection& connection, std::int64_t scope, std::string_view kind,
                                             std::string_view id);
[[nodiscard]] Result<void> set_materialized(sql::Transaction& transaction, std::int64_t scope, std::string_view kind,
                                            std::string_view id, bool materialized);

}  // namespace library::sync
