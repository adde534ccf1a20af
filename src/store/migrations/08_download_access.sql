CREATE TABLE local_download_access (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    deck_id TEXT NOT NULL,
    position INTEGER,
    PRIMARY KEY (scope, deck_id)
);

INSERT INTO local_download_access(scope, deck_id, position)
SELECT scope, deck_id, NULL FROM local_deck_downloads WHERE state='blocked';

UPDATE local_deck_downloads SET state='stale'
WHERE state='ready' AND EXISTS (
    SELECT 1 FROM local_download_members m
    JOIN local_download_access a ON a.scope=m.scope AND a.deck_id=m.entity_id
    WHERE m.scope=local_deck_downloads.scope AND m.deck_id=local_deck_downloads.deck_id AND m.kind='deck'
);

CREATE VIEW local_material_access AS
SELECT scope,deck_id FROM local_sync_access UNION ALL SELECT scope,deck_id FROM local_download_access;
