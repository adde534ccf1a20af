-- A program is downloaded like a deck; its participation id then stands in deck_id.
ALTER TABLE local_deck_downloads ADD COLUMN root_kind TEXT NOT NULL DEFAULT 'deck' CHECK(root_kind IN ('deck','program'));

CREATE TABLE local_program_catalog (
    scope INTEGER NOT NULL REFERENCES local_workspaces(id) ON DELETE CASCADE,
    participation_id TEXT NOT NULL,
    summary TEXT NOT NULL CHECK(json_valid(summary)),
    PRIMARY KEY (scope, participation_id)
);

CREATE TABLE local_program_materials (
    scope INTEGER NOT NULL,
    participation_id TEXT NOT NULL,
    snapshot TEXT NOT NULL CHECK(json_valid(snapshot)),
    PRIMARY KEY (scope, participation_id),
    FOREIGN KEY (scope, participation_id) REFERENCES local_deck_downloads(scope, deck_id) ON DELETE CASCADE
);
