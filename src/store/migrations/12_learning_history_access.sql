CREATE TABLE local_learning_history_access (
    scope INTEGER PRIMARY KEY REFERENCES local_workspaces(id) ON DELETE CASCADE,
    extended_history INTEGER NOT NULL CHECK (extended_history IN (0,1)),
    latest_id TEXT,
    latest_completed_at TEXT
);
