CREATE TABLE local_sync_pending_assets (
    scope INTEGER NOT NULL,
    asset_id TEXT NOT NULL,
    PRIMARY KEY (scope, asset_id),
    FOREIGN KEY (scope, asset_id) REFERENCES local_assets(scope, id) ON DELETE CASCADE
);

CREATE TABLE local_sync_asset_mappings (
    scope INTEGER NOT NULL,
    card_id TEXT NOT NULL,
    handle TEXT NOT NULL,
    original_id TEXT NOT NULL,
    canonical_id TEXT NOT NULL,
    PRIMARY KEY (scope, card_id, handle, original_id),
    FOREIGN KEY (scope, original_id) REFERENCES local_assets(scope, id) ON DELETE CASCADE,
    FOREIGN KEY (scope, canonical_id) REFERENCES local_assets(scope, id) ON DELETE CASCADE
);
CREATE INDEX local_sync_asset_canonical ON local_sync_asset_mappings(scope, card_id, handle, canonical_id);

-- Refresh existing card link projections and reconcile deletions missed by an earlier snapshot.
UPDATE local_sync_state SET needs_snapshot=1 WHERE cursor IS NOT NULL;
DELETE FROM local_sync_snapshot;
