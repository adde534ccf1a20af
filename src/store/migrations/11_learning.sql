CREATE TABLE local_learning_bootstrap (
    scope INTEGER NOT NULL,
    deck_id TEXT NOT NULL,
    token TEXT NOT NULL,
    cursor TEXT NOT NULL,
    next_offset INTEGER NOT NULL CHECK (next_offset >= 0),
    PRIMARY KEY (scope, deck_id),
    FOREIGN KEY (scope, deck_id) REFERENCES local_deck_downloads(scope, deck_id) ON DELETE CASCADE
);

CREATE TABLE local_learning_watermark (
    scope INTEGER PRIMARY KEY REFERENCES local_workspaces(id) ON DELETE CASCADE,
    position INTEGER NOT NULL CHECK (position >= 0)
);

CREATE TABLE local_learning_stage (
    scope INTEGER NOT NULL,
    deck_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    id TEXT NOT NULL,
    entry TEXT NOT NULL CHECK (json_valid(entry)),
    PRIMARY KEY (scope, deck_id, kind, id),
    FOREIGN KEY (scope, deck_id) REFERENCES local_learning_bootstrap(scope, deck_id) ON DELETE CASCADE
);

CREATE TABLE local_learning_coverage (
    scope INTEGER NOT NULL,
    deck_id TEXT NOT NULL,
    cursor TEXT NOT NULL,
    position INTEGER NOT NULL CHECK (position >= 0),
    timezone TEXT NOT NULL,
    extended_test_history INTEGER NOT NULL CHECK (extended_test_history IN (0,1)),
    PRIMARY KEY (scope, deck_id),
    FOREIGN KEY (scope, deck_id) REFERENCES local_deck_downloads(scope, deck_id) ON DELETE CASCADE
);

CREATE TABLE local_learning_server_records (
    scope INTEGER NOT NULL,
    deck_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    id TEXT NOT NULL,
    entry TEXT NOT NULL CHECK (json_valid(entry)),
    PRIMARY KEY (scope, deck_id, kind, id),
    FOREIGN KEY (scope, deck_id) REFERENCES local_learning_coverage(scope, deck_id) ON DELETE CASCADE
);
CREATE INDEX local_learning_server_record_id ON local_learning_server_records(scope, kind, id);

CREATE TABLE local_learning_test_work (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    deck_id TEXT NOT NULL,
    route_id TEXT NOT NULL,
    kind TEXT NOT NULL CHECK (kind IN ('route_test', 'diagnostic')),
    revision INTEGER NOT NULL,
    server_base_revision INTEGER,
    test TEXT NOT NULL CHECK (json_valid(test)),
    PRIMARY KEY (scope, id)
);
CREATE INDEX local_learning_test_route ON local_learning_test_work(scope, route_id, kind);

CREATE TABLE local_learning_study_work (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    deck_id TEXT NOT NULL,
    route_id TEXT NOT NULL,
    revision INTEGER NOT NULL,
    server_base_revision INTEGER,
    run TEXT NOT NULL CHECK (json_valid(run)),
    PRIMARY KEY (scope, id)
);
CREATE INDEX local_learning_study_route ON local_learning_study_work(scope, route_id, revision);

-- A selection whose downloaded content changed needs its learning records anew.
CREATE TRIGGER local_learning_selection_updated AFTER UPDATE OF checksum ON local_deck_downloads
WHEN NEW.checksum IS NOT OLD.checksum
    AND EXISTS (SELECT 1 FROM local_decks WHERE scope=NEW.scope AND id=NEW.deck_id AND kind='selection')
BEGIN
    DELETE FROM local_learning_coverage WHERE scope=NEW.scope AND deck_id=NEW.deck_id;
    DELETE FROM local_learning_bootstrap WHERE scope=NEW.scope AND deck_id=NEW.deck_id;
END;

CREATE TRIGGER local_learning_block_download_access AFTER INSERT ON local_download_access
BEGIN
    DELETE FROM local_learning_coverage WHERE scope=NEW.scope AND (deck_id=NEW.deck_id OR deck_id IN (
        SELECT deck_id FROM local_download_members WHERE scope=NEW.scope AND entity_id=NEW.deck_id AND kind='deck'));
    DELETE FROM local_learning_bootstrap WHERE scope=NEW.scope AND (deck_id=NEW.deck_id OR deck_id IN (
        SELECT deck_id FROM local_download_members WHERE scope=NEW.scope AND entity_id=NEW.deck_id AND kind='deck'));
END;

CREATE TRIGGER local_learning_block_sync_access AFTER INSERT ON local_sync_access
BEGIN
    DELETE FROM local_learning_coverage WHERE scope=NEW.scope AND (deck_id=NEW.deck_id OR deck_id IN (
        SELECT deck_id FROM local_download_members WHERE scope=NEW.scope AND entity_id=NEW.deck_id AND kind='deck'));
    DELETE FROM local_learning_bootstrap WHERE scope=NEW.scope AND (deck_id=NEW.deck_id OR deck_id IN (
        SELECT deck_id FROM local_download_members WHERE scope=NEW.scope AND entity_id=NEW.deck_id AND kind='deck'));
END;

-- The server deleted a card: work that asks about it can't go on. Its outbox rows are found through the work rows,
-- so they go first.
CREATE TRIGGER local_learning_invalidate_card AFTER INSERT ON local_sync_card_tombstones
BEGIN
    DELETE FROM local_learning_coverage WHERE scope=NEW.scope AND deck_id IN (
        SELECT deck_id FROM local_download_members WHERE scope=NEW.scope AND kind='card' AND entity_id=NEW.card_id);
    DELETE FROM local_learning_bootstrap WHERE scope=NEW.scope AND deck_id IN (
        SELECT deck_id FROM local_download_members WHERE scope=NEW.scope AND kind='card' AND entity_id=NEW.card_id);
    DELETE FROM local_outbox WHERE scope=NEW.scope AND (
        (entity_kind='test_session' AND entity_id IN (
            SELECT w.id FROM local_learning_test_work w WHERE w.scope=NEW.scope AND EXISTS (
                SELECT 1 FROM json_each(w.test,'$.attempts') attempt
                WHERE json_extract(attempt.value,'$.definition.card.id')=NEW.card_id)))
        OR (entity_kind='study_run' AND entity_id IN (
            SELECT w.id FROM local_learning_study_work w WHERE w.scope=NEW.scope AND EXISTS (
                SELECT 1 FROM json_each(w.run,'$.items') item
                WHERE json_extract(item.value,'$.cardId')=NEW.card_id))));
    DELETE FROM local_learning_test_work WHERE scope=NEW.scope AND EXISTS (
        SELECT 1 FROM json_each(test,'$.attempts') attempt
        WHERE json_extract(attempt.value,'$.definition.card.id')=NEW.card_id);
    DELETE FROM local_learning_study_work WHERE scope=NEW.scope AND EXISTS (
        SELECT 1 FROM json_each(run,'$.items') item
        WHERE json_extract(item.value,'$.cardId')=NEW.card_id);
END;
