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

const COPIED_COLUMNS =
  "source_uid, content, sequence, annotations_text, annotations_blocks, annotations_marks, ctime, mtime";

// Most blocks contain nothing. They are one level below their container, and need no place of their own.
const FIND_CONTAINERS = `
  INSERT INTO containers (_id, container)
  SELECT _id, container FROM vault.block
  WHERE datastore = @datastore AND EXISTS (
    SELECT 1 FROM vault.block AS content INDEXED BY idx_block_container WHERE content.container = block._id
  )`;

// A block whose container belongs to another datastore is a root here.
const FIND_PLACES = `
  INSERT INTO places (_id, root_id, depth)
  WITH RECURSIVE tree (_id, root_id, depth) AS (
    SELECT _id, _id, 0 FROM containers WHERE container IS NULL OR container NOT IN (SELECT _id FROM containers)
    UNION ALL
    SELECT child._id, tree.root_id, tree.depth + 1
    FROM tree CROSS JOIN containers AS child ON child.container = tree._id
  )
  SELECT * FROM tree`;

const IS_FOLDER_OF_NOTES = `instr(block.metadata, '"subtype":"apple-notes-folder"')`;

const FIND_FOLDERS = `
  INSERT INTO folders (_id, path)
  WITH RECURSIVE folder (_id, path) AS (
    SELECT _id, content FROM vault.block
    WHERE datastore = @datastore AND container IS NULL AND ${IS_FOLDER_OF_NOTES}
    UNION ALL
    SELECT block._id, folder.path || '/' || block.content
    FROM folder CROSS JOIN vault.block INDEXED BY idx_block_container ON block.container = folder._id
    WHERE ${IS_FOLDER_OF_NOTES}
  )
  SELECT * FROM folder`;

const COPY_PAGE = `
  INSERT INTO source_blocks (_id, container, root_id, tree_depth, metadata, ${COPIED_COLUMNS})
  SELECT block._id, places._id, IFNULL(places.root_id, block._id), IFNULL(places.depth + 1, 0),
    IIF(path IS NULL, metadata, json_set(metadata, '$.entity.properties.folder', path)), ${COPIED_COLUMNS}
  FROM vault.block INDEXED BY idx_block_datastore
  LEFT JOIN places ON places._id = block.container
  LEFT JOIN folders ON folders._id = block.container
  WHERE datastore = @datastore AND block._id > @last AND block._id NOT IN (SELECT _id FROM folders)
  ORDER BY block._id LIMIT ${PAGE_ROWS}`;

/**
 * Copies all blocks of a datastore with their places in its trees, as they are at one moment. Nothing passes through
 * JavaScript, and only blocks with contents are looked for in the trees.
 */
export function copyDatastore(raw: Database.Database, source: CopiedDatastore): void {
  // Containers may come after their contents.
  raw.pragma("foreign_keys = OFF");
  raw.pragma("main.synchronous = OFF");
  // A log of changes would need as much room as the blocks themselves.
  raw.pragma("main.journal_mode = DELETE");
  // Later stages go through all blocks in order as well, so that hardly any page is wanted again.
  raw.pragma("main.cache_size = -4000");
  raw.prepare("ATTACH ? AS vault").run(source.vaultPath);
  raw.transaction(() => {
    raw.exec("DROP INDEX idx_source_blocks_uid");
    copyBlocks(raw, source);
  })();
  raw.exec("DETACH vault");
}

function copyBlocks(raw: Database.Database, { datastore, opensFolders, onCopied }: CopiedDatastore): void {
  raw.exec(`
    CREATE TEMP TABLE containers (_id INTEGER PRIMARY KEY, container INTEGER);
    CREATE TEMP TABLE folders (_id INTEGER PRIMARY KEY, path TEXT);
    CREATE TEMP TABLE places (_id INTEGER PRIMARY KEY, root_id INTEGER, depth INTEGER)`);
  raw.prepare(FIND_CONTAINERS).run({ datastore });
  if (opensFolders) {
    raw.prepare(FIND_FOLDERS).run({ datastore });
    raw.exec("DELETE FROM containers WHERE _id IN (SELECT _id FROM folders)");
  }
  raw.exec(`CREATE INDEX temp.idx_containers_container ON containers (container); ${FIND_PLACES}`);
  const copyPage = raw.prepare(COPY_PAGE);
  const findLast = raw.prepare<[], number>("SELECT MAX(_id) FROM source_blocks").pluck();
  let copied = 0;
  let page = copyPage.run({ datastore, last: 0 }).changes;
  while (page > 0) {
    copied += page;
    onCopied(copied);
    page = copyPage.run({ datastore, last: findLast.get() }).changes;
  }
  raw.exec("DROP TABLE containers; DROP TABLE folders; DROP TABLE places");
}
