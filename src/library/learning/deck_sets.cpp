/*
 * Supplies the deck selections that other learning queries embed as SQL text. Both filter on
 * download state and withdrawn access, name their result column deck_id and use ?1 for the scope.
 * An enclosing query can therefore test deck_id, and has to number its own parameters from ?2, as
 * stage does.
 */
#include "library/learning/internal.h"

namespace library::learning {

// One member deck with a row in local_material_access rules out the whole deck that contains it.
const std::string ready_decks =
    "SELECT d.deck_id FROM local_deck_downloads d JOIN local_library_catalog_visible c USING(scope,deck_id) "
    "WHERE d.scope=?1 AND d.state='ready' AND d.thumbnails_complete=1 "
    "AND json_extract(c.metadata,'$.type') IN ('workspace','market') "
    "AND NOT EXISTS (SELECT 1 FROM local_material_access a WHERE a.scope=d.scope AND a.deck_id=d.deck_id) "
    "AND NOT EXISTS (SELECT 1 FROM local_download_members m "
    "JOIN local_material_access a ON a.scope=m.scope AND a.deck_id=m.entity_id "
    "WHERE m.scope=d.scope AND m.deck_id=d.deck_id AND m.kind='deck')";

// UNION drops decks that several parts find. A 'stale' deck with complete thumbnails stays in;
// without them it needs its own local_decks row that isn't listed in local_download_only. 'failed'
// counts only with complete thumbnails.
const std::string learning_decks =
    "SELECT d.deck_id FROM local_deck_downloads d JOIN local_library_catalog_visible c USING(scope,deck_id) "
    "WHERE d.scope=?1 AND json_extract(c.metadata,'$.type') IN ('workspace','market') "
    "AND NOT EXISTS (SELECT 1 FROM local_material_access a WHERE a.scope=d.scope AND a.deck_id=d.deck_id) "
    "AND NOT EXISTS (SELECT 1 FROM local_download_members m "
    "JOIN local_material_access a ON a.scope=m.scope AND a.deck_id=m.entity_id "
    "WHERE m.scope=d.scope AND m.deck_id=d.deck_id AND m.kind='deck') "
    "AND ((d.thumbnails_complete=1 "
    "AND d.state IN ('ready','stale','queued','checking','failed','no_space','quota')) "
    "OR (d.state IN ('stale','queued','checking') AND EXISTS("
    " SELECT 1 FROM local_decks w WHERE w.scope=d.scope AND w.id=d.deck_id AND w.kind='deck' "
    "AND NOT EXISTS (SELECT 1 FROM local_download_only o "
    "WHERE o.scope=w.scope AND o.kind='deck' AND o.entity_id=w.id)))) "
    "UNION SELECT l.deck_id FROM local_program_deck_learning_available l WHERE l.scope=?1 "
    "AND NOT EXISTS(SELECT 1 FROM local_offline_exclusions e WHERE e.scope=l.scope AND e.deck_id=l.deck_id) "
    "AND EXISTS(SELECT 1 FROM local_decks d WHERE d.scope=l.scope AND d.id=l.deck_id) "
    "UNION SELECT d.id FROM local_decks d JOIN local_workspaces w ON w.id=d.scope "
    "WHERE d.scope=?1 AND w.user_id='@installation'";

}  // namespace library::learning
