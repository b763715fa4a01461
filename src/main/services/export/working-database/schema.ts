/** Only references need it. */
export const INDEX_OF_UIDS = "CREATE INDEX IF NOT EXISTS idx_source_blocks_uid ON source_blocks (source_uid)";

/**
 * What differs from its source, which in most exports are few texts. A query must repeat this condition word for word, or
 * SQLite reads the whole table.
 */
export const IS_CHANGED = "(transformed_content <> original_content OR lossiness_score > 0)";

export const WORKING_DATABASE_SCHEMA = `
  CREATE TABLE IF NOT EXISTS stage_stats (
    stage TEXT PRIMARY KEY,
    started_at INTEGER,
    completed_at INTEGER,
    rows_read INTEGER DEFAULT 0,
    rows_written INTEGER DEFAULT 0,
    error_count INTEGER DEFAULT 0,
    status TEXT CHECK (status IN ('pending', 'running', 'completed', 'failed', 'skipped'))
  ) STRICT;

  CREATE TABLE IF NOT EXISTS source_blocks (
    _id INTEGER PRIMARY KEY,
    source_uid TEXT NOT NULL,
    content TEXT NOT NULL,
    container INTEGER,
    sequence INTEGER NOT NULL,
    root_id INTEGER,
    tree_depth INTEGER,
    folder INTEGER,
    annotations_text TEXT,
    annotations_blocks TEXT,
    annotations_marks TEXT,
    metadata TEXT,
    ctime INTEGER,
    mtime INTEGER,
    FOREIGN KEY (container) REFERENCES source_blocks(_id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_source_blocks_container ON source_blocks (container);
  CREATE INDEX IF NOT EXISTS idx_source_blocks_root ON source_blocks (root_id);
  ${INDEX_OF_UIDS};

  CREATE TABLE IF NOT EXISTS folders (
    _id INTEGER PRIMARY KEY,
    container INTEGER,
    name TEXT,
    path TEXT NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS files_in_place (
    name TEXT PRIMARY KEY,
    path TEXT NOT NULL,
    bytes INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS unread_files (
    uid TEXT PRIMARY KEY
  ) STRICT;

  CREATE TABLE IF NOT EXISTS documents (
    root_id INTEGER PRIMARY KEY,
    path TEXT NOT NULL,
    title TEXT
  ) STRICT;

  CREATE TABLE IF NOT EXISTS stored_files (
    block_id INTEGER NOT NULL,
    root_id INTEGER NOT NULL,
    name TEXT NOT NULL,
    filename TEXT,
    mime_type TEXT,
    PRIMARY KEY (block_id, name)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS idx_stored_files_root ON stored_files (root_id);

  CREATE TABLE IF NOT EXISTS file_places (
    name TEXT NOT NULL,
    path TEXT NOT NULL,
    PRIMARY KEY (name, path)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS idx_file_places_path ON file_places (path);

  CREATE TABLE IF NOT EXISTS transformations (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    block_id INTEGER NOT NULL,
    rule_id TEXT NOT NULL,
    rule_type TEXT NOT NULL,
    original_content TEXT NOT NULL,
    transformed_content TEXT NOT NULL,
    lossiness_level TEXT NOT NULL,
    lossiness_score REAL NOT NULL,
    reversible INTEGER NOT NULL,
    reversibility_level TEXT NOT NULL,
    recovery_hint TEXT,
    created_at INTEGER NOT NULL,
    FOREIGN KEY (block_id) REFERENCES source_blocks(_id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_transformations_block ON transformations (block_id);
  CREATE INDEX IF NOT EXISTS idx_transformations_rule ON transformations (rule_id);
  CREATE INDEX IF NOT EXISTS idx_transformations_changed ON transformations (block_id)
    WHERE ${IS_CHANGED};

  CREATE TABLE IF NOT EXISTS block_references (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    reference_id TEXT UNIQUE NOT NULL,
    source_block_id INTEGER NOT NULL,
    target_block_id INTEGER,
    target_block_uid TEXT,
    reference_type TEXT NOT NULL,
    reference_content TEXT NOT NULL,
    transformed_content TEXT,
    status TEXT NOT NULL DEFAULT 'PENDING',
    resolved_at INTEGER,
    FOREIGN KEY (source_block_id) REFERENCES source_blocks(_id),
    FOREIGN KEY (target_block_id) REFERENCES source_blocks(_id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_references_source ON block_references (source_block_id);
  CREATE INDEX IF NOT EXISTS idx_references_target_uid ON block_references (target_block_uid);
  CREATE INDEX IF NOT EXISTS idx_references_status ON block_references (status);

  CREATE TABLE IF NOT EXISTS losses (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    loss_id TEXT UNIQUE NOT NULL,
    block_id INTEGER,
    reference_id TEXT,
    transformation_id INTEGER,
    loss_type TEXT NOT NULL,
    loss_category TEXT NOT NULL,
    loss_description TEXT NOT NULL,
    is_recoverable INTEGER NOT NULL,
    recovery_method TEXT,
    created_at INTEGER NOT NULL,
    FOREIGN KEY (block_id) REFERENCES source_blocks(_id),
    FOREIGN KEY (transformation_id) REFERENCES transformations(id)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS export_queue (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    root_block_id INTEGER NOT NULL,
    filename TEXT NOT NULL,
    block_count INTEGER NOT NULL,
    status TEXT NOT NULL DEFAULT 'PENDING',
    started_at INTEGER,
    completed_at INTEGER,
    file_size INTEGER,
    error_message TEXT,
    FOREIGN KEY (root_block_id) REFERENCES source_blocks(_id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_export_queue_status ON export_queue (status);
  CREATE INDEX IF NOT EXISTS idx_export_queue_root ON export_queue (root_block_id);

  CREATE TABLE IF NOT EXISTS export_metadata (
    key TEXT PRIMARY KEY,
    value TEXT NOT NULL
  ) STRICT;`;
