#pragma once

// SQL shared by everything that lists cards and decks. The texts are literals, so that they join at compile time.

// A row of a table that stays empty without an account: then one look is enough for all cards.
#define LISTED(table, condition)                                                                                       \
    "(EXISTS(SELECT 1 FROM " table ") AND EXISTS(SELECT 1 FROM " table " o WHERE o.scope=c.scope AND " condition "))"
#define CARD_DOWNLOAD_ONLY LISTED("local_download_only", "o.kind='card' AND o.entity_id=c.id")
#define CARD_EXCLUDED LISTED("local_offline_exclusions", "o.deck_id=c.deck_id")
#define CARD_WITHDRAWN LISTED("local_material_access", "o.deck_id=c.deck_id")
#define CARD_DELETED LISTED("local_sync_card_tombstones", "o.card_id=c.id")

// Over a row of `local_deck_downloads`: the whole deck is here. A deck that may only be read changes with its download
// alone, so its former state stays usable until the next one is complete.
#define USABLE_DECK_ROOT(dl)                                                                                           \
    "(" dl ".thumbnails_complete=1 AND (" dl ".state='ready'"                                                          \
    " OR (" dl ".state IN ('stale','queued','checking','failed','no_space','quota') AND EXISTS("                       \
    "SELECT 1 FROM local_download_only u WHERE u.scope=" dl ".scope AND u.kind='deck' AND u.entity_id=" dl             \
    ".deck_id))))"

// The library's own cards, and those that a complete download lists.
#define CARD_VISIBLE                                                                                                   \
    "((NOT " CARD_DOWNLOAD_ONLY " AND NOT " CARD_EXCLUDED ")"                                                          \
    " OR EXISTS(SELECT 1 FROM local_download_members m JOIN local_deck_downloads dl USING(scope,deck_id)"              \
    " WHERE m.scope=c.scope AND m.kind='card' AND m.entity_id=c.id AND dl.root_kind='deck'"                            \
    " AND " USABLE_DECK_ROOT("dl") " AND NOT EXISTS(SELECT 1 FROM local_material_access a"                             \
                                   " WHERE a.scope=m.scope AND a.deck_id=m.deck_id)))"

// Neither withdrawn with its deck nor deleted on the server.
#define CARD_ACCESSIBLE "NOT " CARD_WITHDRAWN " AND NOT " CARD_DELETED

// Over `local_decks d`.
#define DECK_VISIBLE                                                                                                   \
    "(NOT EXISTS(SELECT 1 FROM local_offline_exclusions e WHERE e.scope=d.scope AND e.deck_id=d.id)"                   \
    " AND (NOT EXISTS(SELECT 1 FROM local_download_only o"                                                             \
    " WHERE o.scope=d.scope AND o.kind='deck' AND o.entity_id=d.id)"                                                   \
    " OR EXISTS(SELECT 1 FROM local_deck_downloads dl WHERE dl.scope=d.scope AND dl.deck_id=d.id"                      \
    " AND " USABLE_DECK_ROOT("dl") ")))"
#define DECK_ACCESSIBLE "NOT EXISTS(SELECT 1 FROM local_material_access a WHERE a.scope=d.scope AND a.deck_id=d.id)"
