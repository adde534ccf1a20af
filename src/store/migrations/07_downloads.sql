CREATE TABLE local_deck_downloads (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    deck_id TEXT NOT NULL,
    title TEXT NOT NULL,
    state TEXT NOT NULL,
    token TEXT,
    snapshot_cursor TEXT,
    expires_at INTEGER,
    next_offset INTEGER NOT NULL DEFAULT 0,
    complete INTEGER NOT NULL DEFAULT 0,
    manifest TEXT,
    checksum TEXT,
    verified_cursor TEXT,
    PRIMARY KEY (scope, deck_id)
);

-- `wire` stays byte for byte as received: activation hashes these texts.
CREATE TABLE local_download_stage (
    scope INTEGER NOT NULL,
    deck_id TEXT NOT NULL,
    position INTEGER NOT NULL,
    wire TEXT NOT NULL,
    PRIMARY KEY (scope, deck_id, position),
    FOREIGN KEY (scope, deck_id) REFERENCES local_deck_downloads(scope, deck_id) ON DELETE CASCADE
);

CREATE TABLE local_download_assets (
    scope INTEGER NOT NULL,
    deck_id TEXT NOT NULL,
    bytes_hash TEXT NOT NULL,
    reference TEXT NOT NULL,
    PRIMARY KEY (scope, deck_id, bytes_hash),
    FOREIGN KEY (scope, deck_id) REFERENCES local_deck_downloads(scope, deck_id) ON DELETE CASCADE
);
CREATE INDEX local_download_asset_hash ON local_download_assets(bytes_hash);

CREATE TABLE local_download_members (
    scope INTEGER NOT NULL,
    deck_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    entity_id TEXT NOT NULL,
    learning TEXT,
    PRIMARY KEY (scope, deck_id, kind, entity_id),
    FOREIGN KEY (scope, deck_id) REFERENCES local_deck_downloads(scope, deck_id) ON DELETE CASCADE
);
CREATE INDEX local_download_member_entity ON local_download_members(scope, kind, entity_id, deck_id);

CREATE TABLE local_download_only (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    kind TEXT NOT NULL,
    entity_id TEXT NOT NULL,
    PRIMARY KEY (scope, kind, entity_id)
);
