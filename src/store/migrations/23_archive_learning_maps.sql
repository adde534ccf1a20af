CREATE TABLE local_archive_learning_maps (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    deck_id TEXT NOT NULL,
    bindings TEXT NOT NULL CHECK (json_valid(bindings)),
    PRIMARY KEY (scope, deck_id)
);
