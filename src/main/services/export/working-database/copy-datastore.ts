import type Database from "better-sqlite3";
import { leaveOutEmptyFolders, openFolders, openFoldersOfNotes, type Surroundings } from "./open-folders.ts";

export interface CopiedDatastore {
  readonly vaultPath: string;
  /** The key of its row. */
  readonly datastore: number;
  /** Instead of all its blocks. */
  readonly chosen?: ChosenBlocks | undefined;
  /** What comes out of its folders, each as a root of its own: notes of Apple, or whatever lies in folders. */
  readonly opens?: "notes" | "all" | undefined;
  readonly onCopied: (blocks: number) => void;
}

/** A block that the export takes, with its place in the exported tree. */
export interface ChosenBlock {
  readonly _id: number;
  readonly container: number | null;
  readonly sequence: number;
}

export interface ChosenBlocks {
  readonly blocks: readonly ChosenBlock[];
  readonly surroundings?: Surroundings | undefined;
}

const PAGE_ROWS = 1000;

const COPIED_COLUMNS =
  "source_uid, content, annotations_text, annotations_blocks, annotations_marks, ctime, mtime";

// Most blocks contain nothing. They are one level below their container, and need no place of their own.
const FIND_CONTAINERS = `
  INSERT INTO containers (_id, container, is_entry)
  SELECT _id, container, is_entry FROM vault.block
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

const FIND_CHOSEN_CONTAINERS = `
  INSERT INTO containers (_id, container, is_entry)
  SELECT chosen._id, chosen.container, is_entry
  FROM chosen CROSS JOIN vault.block ON block._id = chosen._id
  WHERE chosen._id IN (SELECT container FROM chosen)`;

// Mail programs name the folder of a mail from the top of their archive.
const FOLDER_PATH = `
  CASE WHEN instr(metadata, '"original_folder_path":"')
    THEN substr(metadata ->> '$.processed_data.original_folder_path',
      instr(metadata ->> '$.processed_data.original_folder_path', '/') + 1)
    ELSE path END`;

const copyPage = (blocks: string, id: string, sequence: string) => `
  INSERT INTO source_blocks (_id, container, root_id, tree_depth, folder, sequence, metadata, ${COPIED_COLUMNS})
  SELECT block._id, places._id, IFNULL(places.root_id, block._id), IFNULL(places.depth + 1, 0), folders._id, ${sequence},
    IIF(path IS NULL OR NOT json_valid(metadata), metadata,
      json_set(metadata, '$.entity.properties.folder', ${FOLDER_PATH})),
    ${COPIED_COLUMNS}
  FROM ${blocks}
  LEFT JOIN places ON places._id = block.container
  LEFT JOIN folders ON folders._id = block.container
  WHERE datastore = @datastore AND ${id} > @last AND ${id} NOT IN (SELECT _id FROM folders)
  ORDER BY ${id} LIMIT ${PAGE_ROWS}`;

const COPY_PAGE = copyPage("vault.block INDEXED BY idx_block_datastore", "block._id", "block.sequence");
const COPY_CHOSEN_PAGE = copyPage(
  "chosen CROSS JOIN vault.block ON block._id = chosen._id",
  "chosen._id",
  "chosen.sequence",
);

/**
 * Copies blocks of a datastore with their places in its trees, as they are at one moment. Nothing passes through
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

function copyBlocks(raw: Database.Database, { datastore, chosen, opens, onCopied }: CopiedDatastore): void {
  raw.exec(`
    CREATE TEMP TABLE chosen (_id INTEGER PRIMARY KEY, container INTEGER, sequence INTEGER);
    CREATE TEMP TABLE containers (_id INTEGER PRIMARY KEY, container INTEGER, is_entry INTEGER);
    CREATE TEMP TABLE places (_id INTEGER PRIMARY KEY, root_id INTEGER, depth INTEGER)`);
  if (chosen) {
    const insert = raw.prepare("INSERT INTO chosen (_id, container, sequence) VALUES (?, ?, ?)");
    for (const { _id, container, sequence } of chosen.blocks) insert.run(_id, container, sequence);
    raw.exec(FIND_CHOSEN_CONTAINERS);
  } else raw.prepare(FIND_CONTAINERS).run({ datastore });
  raw.exec("CREATE INDEX temp.idx_containers_container ON containers (container)");
  if (opens === "all") openFolders(raw, chosen !== undefined, chosen?.surroundings);
  if (opens === "notes") openFoldersOfNotes(raw, datastore);
  if (opens) raw.exec("DELETE FROM containers WHERE _id IN (SELECT _id FROM folders)");
  raw.exec(FIND_PLACES);
  const page = raw.prepare(chosen ? COPY_CHOSEN_PAGE : COPY_PAGE);
  const findLast = raw.prepare<[], number>("SELECT MAX(_id) FROM source_blocks").pluck();
  let copied = 0;
  let changes = page.run({ datastore, last: 0 }).changes;
  while (changes > 0) {
    copied += changes;
    onCopied(copied);
    changes = page.run({ datastore, last: findLast.get() }).changes;
  }
  const empty = opens === "all" ? leaveOutEmptyFolders(raw) : 0;
  if (empty > 0) onCopied(copied - empty);
  raw.exec("DROP TABLE chosen; DROP TABLE containers; DROP TABLE places");
}
