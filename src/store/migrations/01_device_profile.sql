-- A receipt is named by the hash of its document: a changed document is noticed when it is read.
CREATE TABLE device_profile_receipts (
    id TEXT PRIMARY KEY NOT NULL,
    user_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    document TEXT NOT NULL
);

CREATE TABLE profile_work (
    user_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    id TEXT NOT NULL,
    document TEXT NOT NULL,
    PRIMARY KEY (user_id, workspace_id, id)
);
