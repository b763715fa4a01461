import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";

export interface KnownBlock {
  readonly uid: string;
  readonly container: string | null;
  readonly sequence: number;
}

const SELECT_KNOWN = `
  SELECT block.source_uid AS uid, parent.source_uid AS container, block.sequence
  FROM block LEFT JOIN block AS parent ON parent._id = block.container`;
const FIND_BLOCK = `${SELECT_KNOWN} WHERE block.datastore = ? AND block.source_uid = ?`;
const FIND_CHILDREN = `${SELECT_KNOWN}
  WHERE block.container = (SELECT _id FROM block WHERE datastore = ? AND source_uid = ?) ORDER BY block.sequence`;

/** What a datastore has from earlier imports, for importers that fetch only what has changed since then. */
export interface KnownBlocks {
  find(uid: string): KnownBlock | undefined;
  /** In their order. */
  childrenOf(uid: string): readonly KnownBlock[];
}

/** Nothing for a first import. */
export function findKnownBlocks(
  { datastoreId }: PipelineContext["refs"],
  { raw }: Pick<WorkerDbClient, "raw">,
): KnownBlocks | undefined {
  if (datastoreId === undefined) return undefined;
  const findBlock = raw.prepare<[number, string], KnownBlock>(FIND_BLOCK);
  const findChildren = raw.prepare<[number, string], KnownBlock>(FIND_CHILDREN);
  return {
    find: (uid) => findBlock.get(datastoreId, uid),
    childrenOf: (uid) => findChildren.all(datastoreId, uid),
  };
}
