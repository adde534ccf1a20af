CREATE INDEX local_outbox_entity_order ON local_outbox(scope, entity_kind, entity_id, sequence);

-- Old snapshots could omit revoked entries and folder tombstones.
UPDATE local_sync_state SET needs_snapshot=1 WHERE cursor IS NOT NULL;
DELETE FROM local_sync_snapshot;
