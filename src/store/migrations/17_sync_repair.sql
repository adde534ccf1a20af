-- Pick up card positions and default route projections for existing local profiles.
DELETE FROM local_sync_snapshot;
UPDATE local_sync_state SET needs_snapshot=1, retry_after=NULL;
