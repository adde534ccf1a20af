-- Every library row belongs to a workspace (its scope) and goes with it.
CREATE TABLE local_workspaces (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    user_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    revision INTEGER NOT NULL DEFAULT 0,
    UNIQUE (user_id, workspace_id)
);

CREATE TABLE local_folders (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    parent_id TEXT,
    title TEXT NOT NULL,
    revision INTEGER NOT NULL DEFAULT 1,
    PRIMARY KEY (scope, id),
    FOREIGN KEY (scope, parent_id) REFERENCES local_folders(scope, id) ON DELETE CASCADE
);

-- The folder has no delete action: whoever deletes a folder first decides where its decks go.
CREATE TABLE local_decks (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    line_id TEXT NOT NULL,
    publication_id TEXT,
    publication_version INTEGER,
    folder_id TEXT,
    title TEXT NOT NULL,
    description TEXT,
    kind TEXT NOT NULL CHECK (kind IN ('deck', 'selection')),
    created_at INTEGER NOT NULL,
    revision INTEGER NOT NULL DEFAULT 1,
    PRIMARY KEY (scope, id),
    FOREIGN KEY (scope, folder_id) REFERENCES local_folders(scope, id)
);
CREATE INDEX local_deck_folder ON local_decks(scope, folder_id);

-- The full-text index is keyed by this table's rowid: never replace a card's row, and never VACUUM.
CREATE TABLE local_cards (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    deck_id TEXT NOT NULL,
    card_key TEXT NOT NULL,
    title TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    local_revision INTEGER NOT NULL DEFAULT 1,
    canonical_editor_revision INTEGER,
    canonical_content_version INTEGER,
    canonical_assessment_version INTEGER,
    canonical_thumbnail_version INTEGER,
    canonical_links_version INTEGER,
    -- What lists show of the bundle. Stored before it, so that they needn't read and parse every document.
    orientation TEXT AS (json_extract(bundle, '$.document.card.orientation')) STORED,
    tags TEXT AS (bundle -> '$.meta.tags') STORED,
    recall_items_count INTEGER AS (json_array_length(bundle, '$.recallItems')) STORED,
    quizzes_count INTEGER AS (json_array_length(bundle, '$.quizzes')) STORED,
    normalized_tags TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(normalized_tags)),
    -- Reviews and statistics read those of the whole library.
    recall_items TEXT AS (bundle -> '$.recallItems') STORED,
    bundle TEXT NOT NULL CHECK (json_valid(bundle)),
    PRIMARY KEY (scope, id),
    UNIQUE (scope, deck_id, card_key),
    FOREIGN KEY (scope, deck_id) REFERENCES local_decks(scope, id) ON DELETE CASCADE
);
-- The interface reads all cards at each change: their documents are many times as large as what it shows of them.
CREATE INDEX local_card_list ON local_cards(scope, deck_id, id, card_key, title, created_at, local_revision,
    canonical_editor_revision, orientation, tags, recall_items_count, quizzes_count);
-- The quota counts a workspace's recall items before and after each edit.
CREATE INDEX local_card_recall_items ON local_cards(scope, deck_id, recall_items_count);

CREATE TABLE local_card_refs (
    scope INTEGER NOT NULL,
    deck_id TEXT NOT NULL,
    card_id TEXT NOT NULL,
    position INTEGER NOT NULL,
    PRIMARY KEY (scope, deck_id, card_id),
    UNIQUE (scope, deck_id, position),
    FOREIGN KEY (scope, deck_id) REFERENCES local_decks(scope, id) ON DELETE CASCADE,
    FOREIGN KEY (scope, card_id) REFERENCES local_cards(scope, id) ON DELETE CASCADE
);
CREATE INDEX local_card_ref_card ON local_card_refs(scope, card_id);

CREATE TABLE local_routes (
    scope INTEGER NOT NULL,
    id TEXT NOT NULL,
    deck_id TEXT NOT NULL,
    revision INTEGER NOT NULL DEFAULT 1,
    structure TEXT NOT NULL CHECK (json_valid(structure)),
    PRIMARY KEY (scope, id),
    FOREIGN KEY (scope, deck_id) REFERENCES local_decks(scope, id) ON DELETE CASCADE
);
CREATE INDEX local_route_deck ON local_routes(scope, deck_id);

CREATE TABLE local_assets (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    bytes_hash TEXT NOT NULL,
    mime_type TEXT NOT NULL,
    byte_count INTEGER NOT NULL CHECK (byte_count > 0),
    PRIMARY KEY (scope, id)
);
CREATE INDEX local_asset_hash ON local_assets(bytes_hash);

CREATE TABLE local_card_assets (
    scope INTEGER NOT NULL,
    card_id TEXT NOT NULL,
    handle TEXT NOT NULL,
    asset_id TEXT NOT NULL,
    PRIMARY KEY (scope, card_id, handle),
    FOREIGN KEY (scope, card_id) REFERENCES local_cards(scope, id) ON DELETE CASCADE,
    FOREIGN KEY (scope, asset_id) REFERENCES local_assets(scope, id) ON DELETE CASCADE
);
CREATE INDEX local_card_asset_asset ON local_card_assets(scope, asset_id);

-- A queued intent owns its original payload and asset identities. Delivery may
-- later freeze an envelope once, after dependencies have been acknowledged.
CREATE TABLE local_outbox (
    sequence INTEGER PRIMARY KEY AUTOINCREMENT,
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    operation_id TEXT NOT NULL,
    entity_kind TEXT NOT NULL,
    entity_id TEXT NOT NULL,
    action TEXT NOT NULL,
    local_revision INTEGER NOT NULL,
    protocol_version INTEGER NOT NULL DEFAULT 1,
    request_hash TEXT NOT NULL,
    payload TEXT NOT NULL CHECK (json_valid(payload)),
    receipt TEXT NOT NULL CHECK (json_valid(receipt)),
    frozen_envelope BLOB,
    UNIQUE (scope, operation_id)
);
CREATE INDEX local_outbox_order ON local_outbox(scope, sequence);

CREATE TRIGGER local_outbox_frozen
BEFORE UPDATE OF frozen_envelope ON local_outbox
WHEN OLD.frozen_envelope IS NOT NULL AND NEW.frozen_envelope IS NOT OLD.frozen_envelope
BEGIN
    SELECT RAISE(ABORT, 'operation envelope is frozen');
END;

CREATE TABLE local_outbox_dependencies (
    sequence INTEGER NOT NULL REFERENCES local_outbox(sequence) ON DELETE CASCADE,
    depends_on INTEGER NOT NULL REFERENCES local_outbox(sequence) ON DELETE CASCADE,
    CHECK (depends_on < sequence),
    PRIMARY KEY (sequence, depends_on)
);
CREATE INDEX local_outbox_dependents ON local_outbox_dependencies(depends_on);

CREATE TABLE local_server_shadows (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    entity_kind TEXT NOT NULL,
    entity_id TEXT NOT NULL,
    canonical_json TEXT NOT NULL CHECK (json_valid(canonical_json)),
    PRIMARY KEY (scope, entity_kind, entity_id)
);
