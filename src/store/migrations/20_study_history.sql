CREATE TABLE local_installation_study_history (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    deck_id TEXT NOT NULL,
    route_id TEXT NOT NULL,
    run TEXT NOT NULL CHECK (json_valid(run)),
    commands TEXT NOT NULL CHECK (json_valid(commands)),
    PRIMARY KEY (scope, id)
);
