import type { SelectorExpansion } from "../../../../../shared/context-packages/source-selector.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

/** What names a block, without its text. */
export interface FoundBlock {
  readonly blockId: number;
  readonly sourceUid: string;
  readonly datastoreId: number;
}

const DEFAULT_DEPTH = 100;

const COLUMNS = "SELECT _id AS blockId, source_uid AS sourceUid, datastore AS datastoreId FROM block";
const BY_ID = `${COLUMNS} WHERE _id IN (SELECT value FROM json_each(?)) ORDER BY _id`;
const BY_SOURCE_UID = `${COLUMNS} WHERE source_uid IN (SELECT value FROM json_each(?)) ORDER BY _id`;
const CHILDREN = `
  ${COLUMNS} WHERE container IN (SELECT value FROM json_each(?)) ORDER BY container, sequence, _id`;
const OF_DATASTORE = `${COLUMNS} WHERE datastore = ? ORDER BY _id LIMIT ?`;

export function findBlocksById(vault: QueryConnection, blockIds: readonly number[]): FoundBlock[] {
  return vault.all<FoundBlock>(BY_ID, JSON.stringify(blockIds));
}

/** Several datastores may hold a block of the same id. */
export function findBlocksBySourceUid(vault: QueryConnection, sourceUids: readonly string[]): FoundBlock[] {
  return vault.all<FoundBlock>(BY_SOURCE_UID, JSON.stringify(sourceUids));
}

export function findBlocksOfDatastore(
  vault: QueryConnection,
  datastoreId: number,
  limit: number,
): FoundBlock[] {
  return vault.all<FoundBlock>(OF_DATASTORE, datastoreId, limit);
}

/** The blocks, followed by what they contain, level by level. */
export function expandBlocks(
  vault: QueryConnection,
  roots: readonly FoundBlock[],
  { mode = "self", maxDepth = DEFAULT_DEPTH }: SelectorExpansion = {},
): FoundBlock[] {
  if (mode === "self") return [...roots];
  const depth = mode === "children" ? 1 : maxDepth;
  const found = new Map(roots.map((block) => [block.blockId, block]));
  let parents = [...found.keys()];
  for (let level = 0; level < depth && parents.length > 0; level++) {
    const children = vault
      .all<FoundBlock>(CHILDREN, JSON.stringify(parents))
      .filter(({ blockId }) => !found.has(blockId));
    for (const child of children) found.set(child.blockId, child);
    parents = children.map(({ blockId }) => blockId);
  }
  return [...found.values()];
}
