CREATE TABLE local_thumbnails (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    kind TEXT NOT NULL CHECK(kind IN ('card','deck')),
    entity_id TEXT NOT NULL,
    card_id TEXT NOT NULL,
    local_revision INTEGER NOT NULL,
    bytes_hash TEXT NOT NULL,
    mime_type TEXT NOT NULL,
    byte_count INTEGER NOT NULL,
    width INTEGER NOT NULL,
    height INTEGER NOT NULL,
    PRIMARY KEY (scope, kind, entity_id),
    FOREIGN KEY (scope, card_id) REFERENCES local_cards(scope, id) ON DELETE CASCADE
);
CREATE INDEX local_thumbnail_hash ON local_thumbnails(bytes_hash);
CREATE INDEX local_thumbnail_card ON local_thumbnails(scope, card_id);

-- No foreign key: a deck received from the server may name a cover that arrives later.
ALTER TABLE local_decks ADD COLUMN cover_card_id TEXT;
ALTER TABLE local_deck_downloads ADD COLUMN thumbnails_complete INTEGER NOT NULL DEFAULT 0;

CREATE TRIGGER local_deck_thumbnail_delete AFTER DELETE ON local_decks
BEGIN
    DELETE FROM local_thumbnails WHERE scope=old.scope AND kind='deck' AND entity_id=old.id;
END;

CREATE TRIGGER local_deck_thumbnail_cover_update AFTER UPDATE OF cover_card_id ON local_decks
WHEN old.cover_card_id IS NOT new.cover_card_id
BEGIN
    DELETE FROM local_thumbnails WHERE scope=new.scope AND kind='deck' AND entity_id=new.id;
END;
