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

CREATE INDEX local_review_outbox ON local_outbox(scope, entity_id, sequence) WHERE entity_kind='review_event';
CREATE INDEX local_review_history
ON local_learning_server_records(scope, deck_id, json_extract(entry,'$.data.recallItemId')) WHERE kind='review_event';

-- Imports under way lack the review records: they start again.
DELETE FROM local_learning_bootstrap;
