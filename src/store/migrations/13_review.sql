CREATE TABLE local_review_coverage (
    scope INTEGER NOT NULL,
    deck_id TEXT NOT NULL,
    algorithm INTEGER NOT NULL,
    parameters INTEGER NOT NULL,
    PRIMARY KEY (scope, deck_id),
    FOREIGN KEY (scope, deck_id) REFERENCES local_learning_coverage(scope, deck_id) ON DELETE CASCADE
);

CREATE TABLE local_review_watermark (
    scope INTEGER PRIMARY KEY REFERENCES local_workspaces(id) ON DELETE CASCADE,
    position INTEGER NOT NULL
);

CREATE TABLE local_review_sessions (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    session_key TEXT NOT NULL,
    session_id TEXT NOT NULL,
    PRIMARY KEY (scope, session_key)
);

-- The index holds what the statistics count, so that they needn't read the documents of all ratings ever given. Half a
-- digest is enough to tell whether a question is still the one that was asked.
ALTER TABLE local_outbox ADD COLUMN rated_at INTEGER AS (json_extract(payload, '$.actionUtc')) VIRTUAL;
ALTER TABLE local_outbox ADD COLUMN rating TEXT AS (json_extract(payload, '$.rating')) VIRTUAL;
ALTER TABLE local_outbox ADD COLUMN rated_revision TEXT AS (substr(json_extract(payload, '$.recallRevision'), 1, 32))
VIRTUAL;
-- Which state of the item the server answered; null until it has.
ALTER TABLE local_outbox ADD COLUMN answered_version INTEGER AS (
    CASE WHEN sync_receipt IS NOT NULL THEN coalesce(json_extract(sync_receipt, '$.review.state.version'), 0) END
) VIRTUAL;
CREATE INDEX local_review_outbox
ON local_outbox(scope, entity_id, sequence, sync_retired, rated_at, rating, rated_revision, answered_version)
WHERE entity_kind='review_event';
CREATE INDEX local_review_history
ON local_learning_server_records(scope, deck_id, json_extract(entry,'$.data.recallItemId')) WHERE kind='review_event';

-- Imports under way lack the review records: they start again.
DELETE FROM local_learning_bootstrap;
