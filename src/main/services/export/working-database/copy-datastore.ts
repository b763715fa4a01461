import type Database from "better-sqlite3";

export interface CopiedDatastore {
  readonly vaultPath: string;
  /** The key of its row. */
  readonly datastore: number;
  /** Whether the notes in folders come out of them, each as a root of its own. */
  readonly opensFolders?: boolean;
  readonly onCopied: (blocks: number) => void;
}

const PAGE_ROWS = 1000;

const COPIED_COLUMNS = `_id, source_uid, content, sequence, annotations_text, annotations_blocks, annotations_marks,
  metadata, ctime, mtime`;

// Indexes alone answer this, in half the time. It is right when it finds all blocks of the datastore and no others.
const FIND_PLACES_IN_WHOLE_TREES = `
  INSERT INTO places (_id, root_id, depth)
  WITH RECURSIVE tree (_id, root_id, depth) AS (
    SELECT _id, _id, 0 FROM vault.block WHERE datastore = @datastore AND container IS NULL
    UNION ALL
    SELECT child._id, tree.root_id, tree.depth + 1
    FROM tree CROSS JOIN vault.block AS child INDEXED BY idx_block_container ON child.container = tree._id
  )
  SELECT * FROM tree`;

const HAS_ALL_PLACES = `
  SELECT (SELECT COUNT(*) FROM places) = (SELECT COUNT(*) FROM vault.block WHERE datastore = @datastore)
    AND NOT EXISTS (SELECT 1 FROM vault.block WHERE datastore = @datastore AND _id NOT IN (SELECT _id FROM places))`;

// A block whose container belongs to another datastore is a root here.
const FIND_PLACES = `
  INSERT INTO places (_id, root_id, depth)
  WITH RECURSIVE tree (_id, root_id, depth) AS (
    SELECT _id, _id, 0 FROM vault.block AS root
    WHERE datastore = @datastore AND NOT EXISTS (
      SELECT 1 FROM vault.block AS container
      WHERE container._id = root.container AND container.datastore = root.datastore
    )
    UNION ALL
    SELECT child._id, tree.root_id, tree.depth + 1
    FROM tree CROSS JOIN vault.block AS child INDEXED BY idx_block_container ON child.container = tree._id
    WHERE child.datastore = @datastore
  )
  SELECT * FROM tree`;

const IS_FOLDER_OF_NOTES = `instr(block.metadata, '"subtype":"apple-notes-folder"')`;

const FIND_FOLDERS = `
  INSERT INTO folders
  WITH RECURSIVE folder (_id, path) AS (
    SELECT _id, content FROM vault.block
    WHERE datastore = @datastore AND container IS NULL AND ${IS_FOLDER_OF_NOTES}
    UNION ALL
    SELECT block._id, folder.path || '/' || block.content
    FROM folder CROSS JOIN vault.block INDEXED BY idx_block_container ON block.container = folder._id
    WHERE ${IS_FOLDER_OF_NOTES}
  )
  SELECT * FROM folder`;

const TAKE_NOTES_OUT = `
  REPLACE INTO places (_id, root_id, depth, folder)
  WITH RECURSIVE tree (_id, root_id, depth, folder) AS (
    SELECT block._id, block._id, 0, folders.path
    FROM folders CROSS JOIN vault.block INDEXED BY idx_block_container ON block.container = folders._id
    WHERE block._id NOT IN (SELECT _id FROM folders)
    UNION ALL
    SELECT child._id, tree.root_id, tree.depth + 1, NULL
    FROM tree CROSS JOIN vault.block AS child INDEXED BY idx_block_container ON child.container = tree._id
  )
  SELECT * FROM tree`;

const COPY_PAGE = `
  INSERT INTO source_blocks (container, root_id, tree_depth, ${COPIED_COLUMNS})
  SELECT IIF(depth = 0, NULL, container), places.root_id, depth, ${COPIED_COLUMNS.replace(
    "_id",
    "places._id",
  ).replace(
    "metadata",
    "IIF(folder IS NULL, metadata, json_set(metadata, '$.entity.properties.folder', folder))",
  )}
  FROM places CROSS JOIN vault.block ON block._id = places._id
  WHERE places._id > ? ORDER BY places._id LIMIT ${PAGE_ROWS}`;

/**
 * Copies all blocks of a datastore with their places in its trees, as they are at one moment. Nothing passes through
 * JavaScript, and indexes come last: a million blocks take a quarter of the time.
 */
export function copyDatastore(raw: Database.Database, source: CopiedDatastore): void {
  // Containers may come after their contents. A log of changes would need as much room as the blocks themselves.
  raw.pragma("foreign_keys = OFF");
  raw.pragma("main.journal_mode = DELETE");
  raw.pragma("main.synchronous = OFF");
  raw.prepare("ATTACH ? AS vault").run(source.vaultPath);
  raw.transaction(() => {
    const indexes = raw
      .prepare<[], { name: string; sql: string }>(
        "SELECT name, sql FROM sqlite_master WHERE type = 'index' AND tbl_name = 'source_blocks'",
      )
      .all();
    for (const { name } of indexes) raw.exec(`DROP INDEX ${name}`);
    copyBlocks(raw, source);
    for (const { sql } of indexes) raw.exec(sql);
  })();
  raw.exec("DETACH vault");
  raw.pragma("main.journal_mode = WAL");
  raw.pragma("foreign_keys = ON");
}

function copyBlocks(raw: Database.Database, { datastore, opensFolders, onCopied }: CopiedDatastore): void {
  raw.exec("CREATE TEMP TABLE places (_id INTEGER PRIMARY KEY, root_id INTEGER, depth INTEGER, folder TEXT)");
  raw.prepare(FIND_PLACES_IN_WHOLE_TREES).run({ datastore });
  if (raw.prepare(HAS_ALL_PLACES).pluck().get({ datastore }) === 0) {
    raw.exec("DELETE FROM places");
    raw.prepare(FIND_PLACES).run({ datastore });
  }
  if (opensFolders) openFolders(raw, datastore);
  const copyPage = raw.prepare(COPY_PAGE);
  const findLast = raw.prepare<[], number>("SELECT MAX(_id) FROM source_blocks").pluck();
  let copied = 0;
  let page = copyPage.run(0).changes;
  while (page > 0) {
    copied += page;
    onCopied(copied);
    page = copyPage.run(findLast.get()).changes;
  }
  raw.exec("DROP TABLE places");
}

function openFolders(raw: Database.Database, datastore: number): void {
  raw.exec("CREATE TEMP TABLE folders (_id INTEGER PRIMARY KEY, path TEXT)");
  raw.prepare(FIND_FOLDERS).run({ datastore });
  raw.exec(
    `${TAKE_NOTES_OUT}; DELETE FROM places WHERE _id IN (SELECT _id FROM folders); DROP TABLE folders`,
  );
}
