CREATE TABLE billing_snapshots (
    user_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    document TEXT NOT NULL,
    PRIMARY KEY (user_id, workspace_id)
);
