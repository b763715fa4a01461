/**
 * The tables of an import's temporary database. Sources and vaults may repeat a `source_uid`; where a table holds one
 * row for each, it sorts the repetitions out by itself, so that they never fail an import.
 */
export const TEMP_DB_SCHEMA = `
CREATE TABLE IF NOT EXISTS new_state (
  id INTEGER PRIMARY KEY,
  source_uid TEXT NOT NULL,
  content TEXT NOT NULL,
  ctime INTEGER NOT NULL,
  mtime INTEGER NOT NULL,
  structure_type TEXT NOT NULL,
  is_boundary INTEGER NOT NULL,
  is_entry INTEGER NOT NULL,
  container TEXT,
  sequence INTEGER NOT NULL,
  annotations_text TEXT NOT NULL DEFAULT '',
  annotations_blocks TEXT NOT NULL DEFAULT '[]',
  annotations_marks TEXT NOT NULL DEFAULT '[]',
  additional_dates TEXT NOT NULL DEFAULT '{}',
  metadata TEXT NOT NULL DEFAULT '{}'
);

CREATE TABLE IF NOT EXISTS previous_state (
  id INTEGER PRIMARY KEY,
  source_uid TEXT UNIQUE ON CONFLICT IGNORE,
  block_primary_key INTEGER,
  block_root_id INTEGER,
  content TEXT,
  ctime INTEGER,
  mtime INTEGER,
  structure_type TEXT,
  is_boundary INTEGER NOT NULL DEFAULT 0,
  is_entry INTEGER NOT NULL DEFAULT 0,
  container TEXT,
  sequence INTEGER,
  -- Nothing where they are not known.
  additional_dates TEXT,
  metadata TEXT NOT NULL DEFAULT '{}',
  -- What the vault calls a block that its source names anew. Its source_uid is the new name then.
  previous_uid TEXT,
  -- The same of the block that holds it.
  previous_container TEXT,
  -- Where only its name tells the folder that it lies in: how that has changed.
  folder_change TEXT
);
CREATE INDEX IF NOT EXISTS idx_prev_state_sequence_id ON previous_state (sequence, id);
CREATE INDEX IF NOT EXISTS idx_prev_state_previous_uid ON previous_state (previous_uid) WHERE previous_uid IS NOT NULL;
CREATE INDEX IF NOT EXISTS idx_prev_state_previous_container ON previous_state (previous_container)
  WHERE previous_container IS NOT NULL;

-- Which rows of the vault blocks of an earlier state were, as far as others may bear their names by now.
CREATE TABLE IF NOT EXISTS former_row (
  row_id INTEGER PRIMARY KEY,
  -- Nothing where the earlier state doesn't have it.
  source_uid TEXT,
  -- What it was called when the vault lost it.
  last_uid TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_former_row_source_uid ON former_row (source_uid);

-- What the importer says of the parts of its source.
CREATE TABLE IF NOT EXISTS source_part (
  id INTEGER PRIMARY KEY,
  name TEXT NOT NULL,
  -- A block with all below it, or the beginning that the names of several roots share.
  kind TEXT NOT NULL CHECK (kind IN ('block', 'beginning')),
  -- Whether it was read to its end, could not be read, or is known to be as before.
  state TEXT NOT NULL CHECK (state IN ('read', 'unread', 'unchanged'))
);
CREATE INDEX IF NOT EXISTS idx_source_part_name ON source_part (kind, name, state);

-- The stored files of blocks that were taken over from the vault.
CREATE TABLE IF NOT EXISTS kept_file (
  name TEXT PRIMARY KEY,
  source_uid TEXT NOT NULL
) WITHOUT ROWID;

-- Blocks with what was read anew in a file that is still the same. "*" stands for all there are.
CREATE TABLE IF NOT EXISTS same_file (
  source_uid TEXT PRIMARY KEY,
  -- Whether it is the file itself, which may have been renamed or moved.
  is_in_place INTEGER NOT NULL DEFAULT 0
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS diff_result (
  source_uid TEXT NOT NULL UNIQUE ON CONFLICT IGNORE,
  diff_type TEXT NOT NULL CHECK (diff_type IN ('added', 'modified', 'deleted', 'unchanged')),
  changes TEXT NOT NULL DEFAULT '[]'
);
CREATE INDEX IF NOT EXISTS idx_diff_result_type_source_uid ON diff_result (diff_type, source_uid);

CREATE TABLE IF NOT EXISTS hierarchy (
  id INTEGER PRIMARY KEY,
  source_uid TEXT NOT NULL UNIQUE ON CONFLICT IGNORE,
  level INTEGER NOT NULL,
  new_state_id INTEGER NOT NULL,
  sequence INTEGER NOT NULL,
  idPath TEXT NOT NULL DEFAULT '[]'
);
CREATE INDEX IF NOT EXISTS idx_hierarchy_level_sequence_id ON hierarchy (level, sequence, new_state_id);

CREATE TABLE IF NOT EXISTS parsed (
  source_uid TEXT NOT NULL UNIQUE ON CONFLICT REPLACE,
  offset_content TEXT
);

CREATE TABLE IF NOT EXISTS import_effects (
  id INTEGER PRIMARY KEY,
  effect_type TEXT NOT NULL,
  target_id TEXT NOT NULL,
  previous_state TEXT,
  new_state TEXT,
  file_path TEXT,
  timestamp INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS stage_stats (
  stage TEXT PRIMARY KEY,
  started_at INTEGER,
  completed_at INTEGER,
  rows_read INTEGER NOT NULL DEFAULT 0,
  rows_written INTEGER NOT NULL DEFAULT 0,
  error_count INTEGER NOT NULL DEFAULT 0,
  status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'running', 'completed', 'failed'))
);

CREATE TABLE IF NOT EXISTS resources (
  id INTEGER PRIMARY KEY,
  import_file_index INTEGER NOT NULL,
  source_path TEXT NOT NULL,
  original_name TEXT NOT NULL,
  referenced_by TEXT NOT NULL,
  resource_type TEXT NOT NULL,
  mime_type TEXT,
  size_bytes INTEGER,
  sha256 TEXT,
  payload_json TEXT
);

CREATE TABLE IF NOT EXISTS data_sources (
  id INTEGER PRIMARY KEY,
  import_file_index INTEGER NOT NULL,
  source_path TEXT NOT NULL,
  subdir_name TEXT NOT NULL,
  payload_json TEXT
);

CREATE TABLE IF NOT EXISTS validation_entries (
  id INTEGER PRIMARY KEY,
  import_file_index INTEGER NOT NULL,
  severity TEXT NOT NULL CHECK (severity IN ('error', 'fatal', 'warning')),
  note_title TEXT NOT NULL,
  message TEXT NOT NULL,
  code TEXT,
  details_json TEXT
);

CREATE TABLE IF NOT EXISTS source_analyses (
  id INTEGER PRIMARY KEY,
  payload_json TEXT NOT NULL
);
`;

/** Made once all blocks are there: kept up to date from the start, they would take three times as long as the blocks. */
export const NEW_STATE_INDEXES = `
CREATE INDEX IF NOT EXISTS idx_new_state_source_uid ON new_state (source_uid);
CREATE INDEX IF NOT EXISTS idx_new_state_container_id ON new_state (container, id);
`;
