import { hasTable } from "../../../database/migration/table-changes.ts";
import { type BlockAnchors, MAX_HIERARCHY_DEPTH, recordAnchorChange } from "./block-anchors.ts";
import { recordEffect, type WriteContext } from "./write-context.ts";

/** A block that has another name in its source now. */
export interface Renaming {
  readonly rowId: number;
  readonly oldUid: string;
  readonly newUid: string;
  /** Whether it is about to be deleted, and only makes room for another block that takes its name. */
  readonly isGone: number;
  /** Whether it is about to be added again, under the number that it had. */
  readonly isReturning?: number;
}

const joinName = (uid: string, rowId: string) => `${uid} || char(10) || ${rowId}`;
/** As SQL: what a block is called that is gone, but whose name another one bears now. No source has names like that. */
export const nameOfGone = (block: string): string =>
  joinName(`${block}.source_uid`, `coalesce(${block}.block_primary_key, 'gone')`);
const nameWithoutNumber = (uid: string) => `substr(${uid}, 1, instr(${uid}, char(10)) - 1)`;

type RenamingContext = Pick<WriteContext, "vault" | "datastoreId" | "journal">;

const CREATE_TABLE = `
  CREATE TEMP TABLE renamed_block (row_id INTEGER, old_uid TEXT, new_uid TEXT, is_gone INTEGER, owner INTEGER)`;
const ADD_RENAMED = "INSERT INTO renamed_block VALUES ($rowId, $oldUid, $newUid, $isGone, $datastoreId)";
// What knows it by its old name alone means the block that bears this now, if there is any.
const ADD_RETURNING = `
  INSERT INTO renamed_block
  SELECT $rowId, old_uid, $newUid, $isGone, $datastoreId FROM (
    SELECT ${joinName("$oldUid", "CAST($rowId AS INTEGER)")} AS old_uid
    UNION ALL SELECT $oldUid WHERE $oldUid <> $newUid AND NOT EXISTS (SELECT 1 FROM block WHERE source_uid = $oldUid)
  )
  WHERE NOT EXISTS (SELECT 1 FROM block WHERE _id = $rowId)`;

const GIVE_NAMES = `
  UPDATE block SET source_uid = new_uid FROM renamed_block WHERE block._id = row_id AND NOT is_gone`;

// From the topmost renamed blocks down: the names of all ancestors stand in the path of a block.
const FIND_PATHS = `
  CREATE TEMP TABLE renamed_path AS
  WITH RECURSIVE walk (_id, source_uid, path, depth) AS (
    SELECT block._id, block.source_uid, block.id_path, 0
    FROM renamed_block AS own CROSS JOIN block ON block._id = own.row_id
    WHERE NOT own.is_gone AND NOT EXISTS (
      SELECT 1 FROM json_each(block.id_path) AS above
      CROSS JOIN renamed_block AS other ON other.old_uid = above.value AND NOT other.is_gone
    )
    UNION ALL
    SELECT child._id, child.source_uid, json_insert(walk.path, '$[#]', walk.source_uid), walk.depth + 1
    FROM walk CROSS JOIN block AS child ON child.container = walk._id WHERE walk.depth < ${MAX_HIERARCHY_DEPTH}
  )
  SELECT _id, path FROM walk WHERE depth > 0`;

interface Reference {
  readonly table: string;
  readonly name: string;
  /** The columns that it has besides. */
  readonly others: string;
  readonly condition?: string;
  /** As SQL: whether it knows their datastore, too. Otherwise it means the oldest block of that name. */
  readonly namesDatastore?: string;
}

/** What knows blocks by their names. */
const REFERENCES: readonly Reference[] = [
  {
    table: "vault_collection_item",
    name: "block_source_uid",
    others: "collection_id, position, state, tombstoned_at, added_at, added_by_actor, datastore_id",
    condition: "coalesce(datastore_id, owner) = owner",
    namesDatastore: "datastore_id IS NOT NULL",
  },
  {
    table: "project_scope_search_blocks",
    name: "block_source_uid",
    others: "project_id, datastore_id, search_rule_id, resolved_at",
    condition: "datastore_id = owner",
    namesDatastore: "TRUE",
  },
  ...["project_member", "project_member_deprecated"].map((table) => ({
    table,
    name: "member_id",
    others: "project_id, member_type, added_at, metadata",
    condition: "member_type = 'block'",
  })),
];

/**
 * Gives blocks the names that their source has for them now, and has all that knows them by name follow. It is done for
 * all at once, since many names pass from one block to the next.
 */
export function renameBlocks(context: RenamingContext, renamings: Iterable<readonly Renaming[]>): void {
  const { vault, datastoreId } = context;
  vault.run("DROP TABLE IF EXISTS temp.renamed_block");
  vault.run(CREATE_TABLE);
  let count = 0;
  for (const page of renamings) {
    for (const { rowId, oldUid, newUid, isGone, isReturning } of page) {
      const sql = isReturning ? ADD_RETURNING : ADD_RENAMED;
      count += vault.run(sql, { rowId, oldUid, newUid, isGone, datastoreId }).changes;
    }
  }
  if (count > 0) {
    vault.run("CREATE INDEX temp.idx_renamed_block ON renamed_block (old_uid)");
    for (const reference of REFERENCES) renameReferences(context, reference);
    for (const reference of REFERENCES) releaseReferences(context, reference);
    vault.run(GIVE_NAMES);
    journalNames(context);
    renewPaths(context);
  }
  vault.run("DROP TABLE temp.renamed_block");
}

function renewPaths(context: RenamingContext): void {
  const { vault, journal } = context;
  vault.run(FIND_PATHS);
  if (journal) {
    const moved = vault.all<BlockAnchors & { _id: number; source_uid: string; path: string }>(
      "SELECT _id, source_uid, root_id, id_path, path FROM renamed_path JOIN block USING (_id)",
    );
    for (const { path, ...block } of moved) {
      recordAnchorChange(context, block, block, { root_id: block.root_id, id_path: path });
    }
  }
  vault.run("UPDATE block SET id_path = path FROM renamed_path WHERE block._id = renamed_path._id");
  vault.run("DROP TABLE temp.renamed_path");
}

// Nobody is shown the blocks of a datastore that is being deleted.
const IS_OLDEST = `
  NOT EXISTS (
    SELECT 1 FROM block AS older CROSS JOIN datastore ON datastore._id = older.datastore
    WHERE older.source_uid = old_uid AND older._id < row_id AND datastore.status <> 'deleting'
  )`;

/** To be called while the blocks have their old names: another datastore may have a block of the same, which stays. */
function renameReferences(
  { vault }: RenamingContext,
  { table, name, others, condition = "TRUE", namesDatastore = "FALSE" }: Reference,
): void {
  if (!hasTable(vault, table)) return;
  vault.run(`
    CREATE TEMP TABLE renamed_reference AS
    SELECT ${table}.rowid AS reference, new_uid, ${others} FROM ${table} CROSS JOIN renamed_block ON old_uid = ${name}
    WHERE ${condition} AND (${namesDatastore} OR ${IS_OLDEST})`);
  vault.run(`DELETE FROM ${table} WHERE rowid IN (SELECT reference FROM renamed_reference)`);
  vault.run(
    `INSERT OR REPLACE INTO ${table} (${name}, ${others}) SELECT new_uid, ${others} FROM renamed_reference`,
  );
  vault.run("DROP TABLE temp.renamed_reference");
}

/** Once nobody bears the name of a block that is gone, it may come back under it. */
function releaseReferences({ vault }: RenamingContext, { table, name, condition = "TRUE" }: Reference): void {
  if (!hasTable(vault, table)) return;
  vault.run(`
    UPDATE OR IGNORE ${table} SET ${name} = old_uid FROM renamed_block
    WHERE ${condition} AND instr(${name}, char(10)) > 0 AND old_uid = ${nameWithoutNumber(name)} AND NOT is_gone
      AND old_uid NOT IN (SELECT new_uid FROM renamed_block)`);
}

function journalNames(context: RenamingContext): void {
  if (!context.journal) return;
  const renamed = context.vault.all<{ id: number; oldUid: string; newUid: string }>(
    "SELECT row_id AS id, old_uid AS oldUid, new_uid AS newUid FROM renamed_block WHERE NOT is_gone",
  );
  const property = "source_uid";
  for (const { id, oldUid, newUid } of renamed) {
    recordEffect(context, {
      effectType: "block_update",
      targetId: newUid,
      previousState: { id, source_uid: oldUid, changes: [{ property, oldValue: oldUid }] },
      newState: { id, source_uid: newUid, changes: [{ property, newValue: newUid }] },
    });
  }
}
