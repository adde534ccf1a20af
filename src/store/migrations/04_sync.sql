ALTER TABLE local_outbox ADD COLUMN server_base_revision INTEGER;
ALTER TABLE local_outbox ADD COLUMN last_sync_problem TEXT;
ALTER TABLE local_outbox ADD COLUMN server_base_json TEXT;
ALTER TABLE local_outbox ADD COLUMN sync_retired INTEGER NOT NULL DEFAULT 0;
ALTER TABLE local_outbox ADD COLUMN sync_receipt TEXT CHECK (sync_receipt IS NULL OR json_valid(sync_receipt));

-- Settled operations stay in the table: what is still to be sent must be found without reading them all.
-- With the columns of its condition, it counts them by itself.
CREATE INDEX local_outbox_unsettled ON local_outbox(scope, sequence, sync_retired, sync_receipt)
WHERE sync_retired=0 AND coalesce(json_extract(sync_receipt,'$.status'),'')!='applied';
CREATE INDEX local_outbox_retired ON local_outbox(scope, sequence) WHERE sync_retired=1;

-- Remembers the server state an operation was based on, unless an earlier one of the entity is still under way.
CREATE TRIGGER local_outbox_record_base AFTER INSERT ON local_outbox
BEGIN
    UPDATE local_outbox
    SET server_base_json = (
        SELECT canonical_json FROM local_server_shadows
        WHERE scope=NEW.scope AND entity_kind=NEW.entity_kind AND entity_id=NEW.entity_id
    ), server_base_revision = (
        SELECT json_extract(canonical_json, '$.revision')
        FROM local_server_shadows
        WHERE scope=NEW.scope AND entity_kind=NEW.entity_kind AND entity_id=NEW.entity_id
    )
    WHERE sequence=NEW.sequence AND NEW.action != 'create'
      AND NOT EXISTS (
          SELECT 1 FROM local_outbox p
          WHERE p.scope=NEW.scope AND p.entity_kind=NEW.entity_kind AND p.entity_id=NEW.entity_id
            AND p.sync_retired=0 AND p.sequence<NEW.sequence AND coalesce(json_extract(p.sync_receipt,'$.status'),'') != 'applied'
      );
END;

CREATE TABLE local_sync_state (
    scope INTEGER PRIMARY KEY REFERENCES local_workspaces(id) ON DELETE CASCADE,
    cursor TEXT,
    last_success INTEGER,
    retry_after INTEGER,
    projections TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(projections)),
    needs_snapshot INTEGER NOT NULL DEFAULT 0
);

CREATE TABLE local_sync_access_versions (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    deck_id TEXT NOT NULL,
    revision INTEGER NOT NULL,
    PRIMARY KEY (scope, deck_id)
);

CREATE TABLE local_sync_access (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    deck_id TEXT NOT NULL,
    revision INTEGER NOT NULL,
    decision TEXT NOT NULL CHECK (decision IN ('blocked', 'deleted')),
    PRIMARY KEY (scope, deck_id)
);

CREATE TABLE local_sync_card_tombstones (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    card_id TEXT NOT NULL,
    PRIMARY KEY (scope, card_id)
);

CREATE TABLE local_sync_id_mappings (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    card_id TEXT NOT NULL,
    client_key TEXT NOT NULL,
    server_id TEXT NOT NULL,
    PRIMARY KEY (scope, card_id, client_key)
);

CREATE TABLE local_sync_snapshot (
    scope INTEGER PRIMARY KEY REFERENCES local_workspaces(id) ON DELETE CASCADE,
    token TEXT NOT NULL,
    cursor TEXT NOT NULL,
    next_offset INTEGER NOT NULL,
    projection_scope TEXT NOT NULL CHECK (json_valid(projection_scope))
);

-- A snapshot may hold a whole library: no page is written twice.
CREATE TABLE local_sync_snapshot_pages (
    scope INTEGER NOT NULL REFERENCES local_sync_snapshot(scope) ON DELETE CASCADE,
    position INTEGER NOT NULL,
    entries TEXT NOT NULL,
    PRIMARY KEY (scope, position)
);

CREATE TABLE local_sync_replacements (
    retired_sequence INTEGER PRIMARY KEY REFERENCES local_outbox(sequence) ON DELETE CASCADE,
    replacement_sequence INTEGER NOT NULL REFERENCES local_outbox(sequence) ON DELETE CASCADE
);
CREATE INDEX local_sync_replacement ON local_sync_replacements(replacement_sequence);

-- Version 3 chained operations on unrelated entities.
DELETE FROM local_outbox_dependencies
WHERE EXISTS (
    SELECT 1
    FROM local_outbox current JOIN local_outbox prior ON prior.sequence=local_outbox_dependencies.depends_on
    WHERE current.sequence=local_outbox_dependencies.sequence AND current.frozen_envelope IS NULL
      AND current.action!='delete' AND current.entity_id!=prior.entity_id
      AND NOT EXISTS(SELECT 1 FROM json_tree(current.payload) value WHERE value.value=prior.entity_id)
);
