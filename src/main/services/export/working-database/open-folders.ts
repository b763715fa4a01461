import type Database from "better-sqlite3";

/** Of blocks that were chosen one by one. */
export interface Surroundings {
  /** The nearest block that contains them all. It was not chosen itself. */
  readonly nearest: number;
  /** It is only there to tell where the one chosen block lies. */
  readonly isOfOne: boolean;
  /** The names of what is around it, from the outermost. */
  readonly above: readonly string[];
}

/** Nobody wants thousands of documents with a single link, address or date. */
const SHARE_A_DOCUMENT = "('Bookmark', 'Contact', 'Event')";
const typeOf = (metadata: string) =>
  `CASE WHEN json_valid(${metadata}) THEN json_extract(${metadata}, '$.entity.type') END`;
const isFolderOfNotes = (block: string) =>
  `coalesce(instr(${block}.metadata, '"subtype":"apple-notes-folder"'), 0)`;

// Containers within an entry are parts of its document.
const FIND_OUTERMOST = `
  INSERT INTO outermost (_id, container)
  WITH RECURSIVE outside (_id, container) AS (
    SELECT _id, NULL FROM containers
    WHERE is_entry = 0 AND (container IS NULL OR container NOT IN (SELECT _id FROM containers))
    UNION ALL
    SELECT child._id, outside._id FROM outside CROSS JOIN containers AS child ON child.container = outside._id
    WHERE child.is_entry = 0
  )
  SELECT * FROM outside`;

// The plus sign has SQLite ask each entry of a container, and not each chosen block, whether it is one of them.
const IS_CHOSEN = "+entry._id IN (SELECT _id FROM chosen)";
const findOpened = (isExported: string) => `
  INSERT INTO opened (_id)
  WITH RECURSIVE folder (_id) AS (
    SELECT _id FROM outermost WHERE EXISTS (
      SELECT 1 FROM vault.block AS entry INDEXED BY idx_block_container
      WHERE entry.container = outermost._id AND entry.is_entry = 1 AND ${isExported}
        AND coalesce(${typeOf("entry.metadata")}, '') NOT IN ${SHARE_A_DOCUMENT}
    )
    UNION
    SELECT container FROM folder CROSS JOIN outermost ON outermost._id = folder._id WHERE container IS NOT NULL
  )
  SELECT * FROM folder`;

const NAME_OPENED = `
  INSERT INTO folders (_id, container, name, path)
  WITH RECURSIVE folder (_id, container, name, path) AS (
    SELECT block._id, NULL, IIF(block._id IS @nearest, NULL, content), @above || content
    FROM opened CROSS JOIN outermost ON outermost._id = opened._id CROSS JOIN vault.block ON block._id = opened._id
    WHERE outermost.container IS NULL
    UNION ALL
    SELECT block._id, folder._id, content, folder.path || '/' || content
    FROM folder CROSS JOIN outermost ON outermost.container = folder._id CROSS JOIN opened ON opened._id = outermost._id
      CROSS JOIN vault.block ON block._id = opened._id
  )
  SELECT * FROM folder`;

const FIND_FOLDERS_OF_NOTES = `
  INSERT INTO folders (_id, container, name, path)
  WITH RECURSIVE folder (_id, container, name, path) AS (
    SELECT _id, NULL, content, content FROM vault.block
    WHERE datastore = @datastore AND container IS NULL AND ${isFolderOfNotes("block")}
    UNION ALL
    SELECT block._id, folder._id, content, folder.path || '/' || block.content
    FROM folder CROSS JOIN vault.block INDEXED BY idx_block_container ON block.container = folder._id
    WHERE ${isFolderOfNotes("block")}
  )
  SELECT * FROM folder`;

const isFolder = (block: string) =>
  `(coalesce(${typeOf(`${block}.metadata`)}, '') = 'Collection' OR ${isFolderOfNotes(block)})`;
const FIND_EMPTY = `
  SELECT _id FROM source_blocks AS root INDEXED BY idx_source_blocks_container
  WHERE container IS NULL AND ${isFolder("root")} AND NOT EXISTS (
    SELECT 1 FROM source_blocks AS content INDEXED BY idx_source_blocks_root
    WHERE content.root_id = root._id AND NOT ${isFolder("content")}
  )`;

/** Notes come out of their folders, each as a root of its own. */
export function openFoldersOfNotes(raw: Database.Database, datastore: number): void {
  raw.prepare(FIND_FOLDERS_OF_NOTES).run({ datastore });
}

/**
 * Whatever holds entries without being one becomes a folder, and what lies in it gets a root of its own. Containers with
 * nothing but bookmarks, contacts or events stay together.
 */
export function openFolders(raw: Database.Database, isChosen: boolean, surroundings?: Surroundings): void {
  raw.exec(`
    CREATE TEMP TABLE outermost (_id INTEGER PRIMARY KEY, container INTEGER);
    CREATE TEMP TABLE opened (_id INTEGER PRIMARY KEY);
    ${FIND_OUTERMOST};
    CREATE INDEX temp.idx_outermost_container ON outermost (container);
    ${findOpened(isChosen ? IS_CHOSEN : "TRUE")}`);
  const { nearest = null, isOfOne, above = [] } = surroundings ?? {};
  raw.prepare(NAME_OPENED).run({ nearest, above: above.map((name) => `${name}/`).join("") });
  if (isOfOne) {
    raw.prepare("DELETE FROM containers WHERE _id = ?").run(nearest);
    raw.prepare("DELETE FROM chosen WHERE _id = ?").run(nearest);
  }
  raw.exec("DROP TABLE outermost; DROP TABLE opened");
}

/** Folders in which nothing lies would be documents without a text. Gives how many blocks are gone. */
export function leaveOutEmptyFolders(raw: Database.Database): number {
  const empty = raw.prepare<[], number>(FIND_EMPTY).pluck().all();
  const roots = raw.prepare<[], number>("SELECT COUNT(*) FROM source_blocks WHERE container IS NULL").pluck();
  if (empty.length === 0 || empty.length === roots.get()) return 0;
  const remove = raw.prepare("DELETE FROM source_blocks WHERE root_id IN (SELECT value FROM json_each(?))");
  return remove.run(JSON.stringify(empty)).changes;
}
