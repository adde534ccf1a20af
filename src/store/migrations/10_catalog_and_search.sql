CREATE TABLE local_library_catalog (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    deck_id TEXT NOT NULL,
    metadata TEXT NOT NULL CHECK (json_valid(metadata)),
    downloadable INTEGER NOT NULL CHECK (downloadable IN (0, 1)),
    PRIMARY KEY (scope, deck_id)
);

CREATE TABLE local_offline_exclusions (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    deck_id TEXT NOT NULL,
    PRIMARY KEY (scope, deck_id)
);

-- A deck deleted here stays hidden until the server has heard of it.
CREATE VIEW local_library_catalog_visible AS
SELECT c.scope,c.deck_id,c.metadata,c.downloadable
FROM local_library_catalog c
WHERE NOT EXISTS (SELECT 1 FROM local_material_access a WHERE a.scope=c.scope AND a.deck_id=c.deck_id)
  AND NOT EXISTS (
      SELECT 1 FROM local_outbox o
      WHERE o.scope=c.scope AND o.entity_kind='deck' AND o.entity_id=c.deck_id AND o.action='delete' AND o.sync_retired=0
  );

-- Rows hold prepared words, not the card's text. Existing workspaces start at 0 and are indexed at their first search.
ALTER TABLE local_workspaces ADD COLUMN search_version INTEGER NOT NULL DEFAULT 0;
CREATE VIRTUAL TABLE local_card_search USING fts5(
    title, body, assessment, tokenize = "unicode61 remove_diacritics 0 tokenchars '-'"
);

-- A card is also found by its key, whatever the letter case.
CREATE INDEX local_card_key ON local_cards(scope, card_key COLLATE NOCASE, id);

CREATE TRIGGER local_card_search_delete AFTER DELETE ON local_cards
BEGIN
    DELETE FROM local_card_search WHERE rowid = OLD.rowid;
END;
