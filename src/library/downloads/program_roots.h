#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/library_error.h"
#include "base/sqlite.h"

// The decks that a downloaded program binds, as rows (scope, participation_id, deck).
#define PROGRAM_DECK_BINDINGS                                                                                          \
    "SELECT scope,participation_id,json_extract(snapshot,'$.bindings.notesDeckId') AS deck"                            \
    " FROM local_program_materials WHERE json_type(snapshot,'$.bindings.notesDeckId')='text'"                          \
    " UNION SELECT p.scope,p.participation_id,json_extract(m.value,'$.deckId')"                                        \
    " FROM local_program_materials p,json_each(p.snapshot,'$.bindings.modules') m"                                     \
    " WHERE json_type(m.value,'$.deckId')='text'"

// Learning programs are downloaded like decks; the id of their download is that of the participation.
namespace library::downloads {

// The programs the server lists now. False: nothing is new.
[[nodiscard]] Result<Json> replace_program_library(sql::Connection& connection, std::int64_t scope,
                                                   std::vector<Json> programs);
[[nodiscard]] Result<Json> deny_programs(sql::Connection& connection, std::int64_t scope,
                                         const std::vector<std::string>& ids);

// The user takes a deck back onto the device: the programs with it are downloaded again, and stay usable meanwhile.
[[nodiscard]] Result<void> refresh_programs_for_deck(sql::Transaction& transaction, std::int64_t scope,
                                                     const std::string& deck);
// The program as the server has it now is needed, whatever was verified.
[[nodiscard]] Result<void> refresh_program(sql::Transaction& transaction, std::int64_t scope, const std::string& id);
// The deck leaves every program on this device. prune_members() then removes its cards.
[[nodiscard]] Result<void> remove_program_deck(sql::Transaction& transaction, std::int64_t scope,
                                               const std::string& deck);

}  // namespace library::downloads
