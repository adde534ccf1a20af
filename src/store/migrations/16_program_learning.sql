CREATE TABLE local_program_deck_learning (
    scope INTEGER NOT NULL,
    participation_id TEXT NOT NULL,
    deck_id TEXT NOT NULL,
    timezone TEXT NOT NULL,
    extended_test_history INTEGER NOT NULL CHECK (extended_test_history IN (0,1)),
    algorithm INTEGER NOT NULL,
    parameters INTEGER NOT NULL,
    eligibility INTEGER NOT NULL,
    PRIMARY KEY (scope, participation_id, deck_id),
    FOREIGN KEY (scope, participation_id) REFERENCES local_program_materials(scope, participation_id) ON DELETE CASCADE
);

CREATE TABLE local_program_deck_learning_records (
    scope INTEGER NOT NULL,
    participation_id TEXT NOT NULL,
    deck_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    id TEXT NOT NULL,
    entry TEXT NOT NULL CHECK (json_valid(entry)),
    PRIMARY KEY (scope, participation_id, deck_id, kind, id),
    FOREIGN KEY (scope, participation_id, deck_id)
        REFERENCES local_program_deck_learning(scope, participation_id, deck_id) ON DELETE CASCADE
);
CREATE INDEX local_program_deck_learning_record_id ON local_program_deck_learning_records(scope, kind, id);

CREATE VIEW local_program_deck_learning_available AS
SELECT l.* FROM local_program_deck_learning l
JOIN local_deck_downloads d ON d.scope=l.scope AND d.deck_id=l.participation_id
WHERE d.root_kind='program' AND d.state='ready' AND d.thumbnails_complete=1
  AND NOT EXISTS (SELECT 1 FROM local_material_access a WHERE a.scope=l.scope AND a.deck_id=l.deck_id);

-- A deck's own complete download wins over every program's copy of it; among programs the smallest id wins.
CREATE VIEW local_program_deck_learning_selected AS
SELECT l.scope, l.deck_id, min(l.participation_id) AS participation_id
FROM local_program_deck_learning_available l
WHERE NOT EXISTS (
    SELECT 1 FROM local_learning_coverage c JOIN local_deck_downloads d USING(scope,deck_id)
    WHERE c.scope=l.scope AND c.deck_id=l.deck_id AND d.state='ready' AND d.thumbnails_complete=1
)
GROUP BY l.scope, l.deck_id;

CREATE VIEW local_learning_read_coverage AS
SELECT c.scope,c.deck_id,c.cursor,c.position,c.timezone,c.extended_test_history
FROM local_learning_coverage c
WHERE NOT EXISTS (
    SELECT 1 FROM local_program_deck_learning_selected s WHERE s.scope=c.scope AND s.deck_id=c.deck_id
)
UNION ALL
SELECT l.scope,l.deck_id,'',0,l.timezone,l.extended_test_history
FROM local_program_deck_learning l JOIN local_program_deck_learning_selected s USING(scope,participation_id,deck_id);

CREATE VIEW local_learning_read_records AS
SELECT r.scope,r.deck_id,r.kind,r.id,r.entry
FROM local_learning_server_records r
WHERE NOT EXISTS (
    SELECT 1 FROM local_program_deck_learning_selected s WHERE s.scope=r.scope AND s.deck_id=r.deck_id
)
UNION ALL
SELECT r.scope,r.deck_id,r.kind,r.id,r.entry
FROM local_program_deck_learning_records r JOIN local_program_deck_learning_selected s USING(scope,participation_id,deck_id);

CREATE VIEW local_review_read_coverage AS
SELECT c.* FROM local_review_coverage c
WHERE NOT EXISTS (
    SELECT 1 FROM local_program_deck_learning_selected s WHERE s.scope=c.scope AND s.deck_id=c.deck_id
)
UNION ALL
SELECT l.scope,l.deck_id,l.algorithm,l.parameters,l.eligibility
FROM local_program_deck_learning l JOIN local_program_deck_learning_selected s USING(scope,participation_id,deck_id);
