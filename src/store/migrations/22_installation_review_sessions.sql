CREATE TABLE local_installation_review_sessions (
    scope INTEGER NOT NULL,
    session_key TEXT NOT NULL,
    candidates TEXT NOT NULL CHECK (json_valid(candidates)),
    PRIMARY KEY (scope, session_key),
    FOREIGN KEY (scope, session_key) REFERENCES local_review_sessions(scope, session_key) ON DELETE CASCADE
);
