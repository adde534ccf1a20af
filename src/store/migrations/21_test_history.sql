ALTER TABLE installation_account_connection
ADD COLUMN test_import_supported INTEGER NOT NULL DEFAULT 0 CHECK (test_import_supported IN (0, 1));

CREATE TABLE local_installation_test_history (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    deck_id TEXT NOT NULL,
    route_id TEXT NOT NULL,
    test TEXT NOT NULL CHECK (json_valid(test)),
    commands TEXT NOT NULL CHECK (json_valid(commands)),
    PRIMARY KEY (scope, id)
);
