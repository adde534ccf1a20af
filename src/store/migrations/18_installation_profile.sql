CREATE TABLE installation_profile (
    singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
    installation_id TEXT NOT NULL UNIQUE CHECK (length(installation_id) = 32),
    account_selected INTEGER NOT NULL CHECK (account_selected IN (0, 1))
);
INSERT INTO installation_profile(singleton, installation_id, account_selected)
VALUES (1, lower(hex(randomblob(16))), EXISTS(SELECT 1 FROM device_profile_receipts));

CREATE TABLE installation_deck_exclusions (
    line_id TEXT PRIMARY KEY NOT NULL
);

-- Set only on decks that the program installed by itself.
ALTER TABLE local_decks ADD COLUMN installer_digest TEXT;
CREATE UNIQUE INDEX local_installer_deck_line ON local_decks(scope, line_id) WHERE installer_digest IS NOT NULL;
