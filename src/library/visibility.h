#pragma once

// SQL shared by everything that lists cards and decks. The texts are literals, so that they join at compile time.

// One card as the interface knows it, over `local_cards c JOIN local_decks d`.
#define CARD_SUMMARY                                                                                                   \
    "json_object('id',c.id,'cardKey',c.card_key,'deckId',c.deck_id,'deckTitle',d.title,'lineId',d.line_id,"            \
    "'title',c.title,'createdAt',c.created_at,'localRevision',c.local_revision,"                                       \
    "'downloadOnly',(d.installer_digest IS NOT NULL OR EXISTS(SELECT 1 FROM local_download_only o"                     \
    " WHERE o.scope=c.scope AND o.kind='card' AND o.entity_id=c.id)),"                                                 \
    "'editorRevision',c.canonical_editor_revision,"                                                                    \
    "'orientation',c.orientation,'tags',json(c.tags),"                                                                 \
    "'recallItemsCount',c.recall_items_count,'quizzesCount',c.quizzes_count,"                                          \
    "'selectionsCount',(SELECT count(*) FROM local_card_refs r WHERE r.scope=c.scope AND r.card_id=c.id))"

#define CARD_SOURCE " FROM local_cards c JOIN local_decks d ON d.scope=c.scope AND d.id=c.deck_id "

// The library's own cards, and those that a complete download lists.
#define CARD_VISIBLE                                                                                                   \
    "((NOT EXISTS(SELECT 1 FROM local_download_only o WHERE o.scope=c.scope AND o.kind='card' AND o.entity_id=c.id)"   \
    " AND NOT EXISTS(SELECT 1 FROM local_offline_exclusions e WHERE e.scope=c.scope AND e.deck_id=c.deck_id))"         \
    " OR EXISTS(SELECT 1 FROM local_download_members m JOIN local_deck_downloads dl USING(scope,deck_id)"              \
    " WHERE m.scope=c.scope AND m.kind='card' AND m.entity_id=c.id AND dl.root_kind='deck' AND dl.state='ready'"       \
    " AND dl.thumbnails_complete=1 AND NOT EXISTS(SELECT 1 FROM local_material_access a"                               \
    " WHERE a.scope=m.scope AND a.deck_id=m.deck_id)))"

// Neither withdrawn with its deck nor deleted on the server.
#define CARD_ACCESSIBLE                                                                                                \
    "NOT EXISTS(SELECT 1 FROM local_material_access a WHERE a.scope=c.scope AND a.deck_id=c.deck_id)"                  \
    " AND NOT EXISTS(SELECT 1 FROM local_sync_card_tombstones t WHERE t.scope=c.scope AND t.card_id=c.id)"

// Over `local_decks d`.
#define DECK_VISIBLE                                                                                                   \
    "(NOT EXISTS(SELECT 1 FROM local_offline_exclusions e WHERE e.scope=d.scope AND e.deck_id=d.id)"                   \
    " AND (NOT EXISTS(SELECT 1 FROM local_download_only o"                                                             \
    " WHERE o.scope=d.scope AND o.kind='deck' AND o.entity_id=d.id)"                                                   \
    " OR EXISTS(SELECT 1 FROM local_deck_downloads dl WHERE dl.scope=d.scope AND dl.deck_id=d.id"                      \
    " AND dl.state='ready' AND dl.thumbnails_complete=1)))"
