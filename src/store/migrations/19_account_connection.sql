CREATE TABLE installation_account_connection (
    singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
    receipt_id TEXT REFERENCES device_profile_receipts(id) ON DELETE SET NULL,
    material_import_supported INTEGER NOT NULL DEFAULT 0 CHECK (material_import_supported IN (0, 1))
);
