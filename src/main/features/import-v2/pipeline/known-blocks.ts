/*
 * Gives an importer lookups into the vault's `block` table, bound to a single datastore.
 * `findKnownBlocks` prepares each statement once, and the closures it returns then only bind a
 * source uid to it and read. Nothing is cached, so an answer shows the rows as they are at the
 * time of the call.
 */
import { parseRecord } from "../../../../../shared/values.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { BlockMetadata } from "../framework/block-metadata.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";

export interface KnownBlock {
  readonly uid: string;
  readonly container: string | null;
  readonly sequence: number;
  /** Milliseconds since the epoch. */
  readonly ctime: number;
  readonly mtime: number;
}

/**
 * The join turns the container's `_id` into its source uid, the name by which callers ask. It is a
 * LEFT JOIN because a block at the top has no parent row and would otherwise drop out.
 */
const SELECT_KNOWN = `
  SELECT block.source_uid AS uid, parent.source_uid AS container, block.sequence, block.ctime, block.mtime
  FROM block LEFT JOIN block AS parent ON parent._id = block.container`;
const FIND_BLOCK = `${SELECT_KNOWN} WHERE block.datastore = ? AND block.source_uid = ?`;
/**
 * For an unknown uid the inner SELECT yields NULL, which equals no container, so the result is
 * empty rather than the blocks at the top.
 */
const FIND_CHILDREN = `${SELECT_KNOWN}
  WHERE block.container = (SELECT _id FROM block WHERE datastore = ? AND source_uid = ?) ORDER BY block.sequence`;

const COUNT_CHILDREN = `
  SELECT COUNT(*) FROM block WHERE container = (SELECT _id FROM block WHERE datastore = ? AND source_uid = ?)`;
const FIND_CONTENT = "SELECT content FROM block WHERE datastore = ? AND source_uid = ?";
const FIND_METADATA = "SELECT metadata FROM block WHERE datastore = ? AND source_uid = ?";
/**
 * Unlike LIKE, comparing with `substr` takes `%` and `_` in the start literally and heeds case.
 * The start is bound twice, for its length and for the comparison.
 */
const FIND_ROOTS = `
  SELECT source_uid AS uid, metadata FROM block
  WHERE datastore = ? AND container IS NULL AND substr(source_uid, 1, length(?)) = ?`;

export interface KnownMetadata {
  readonly uid: string;
  readonly metadata: BlockMetadata;
}

/** What a datastore has from earlier imports, for importers that read only what has changed since then. */
export interface KnownBlocks {
  find(uid: string): KnownBlock | undefined;
  /** In their order. */
  childrenOf(uid: string): readonly KnownBlock[];
  countChildren(uid: string): number;
  contentOf(uid: string): string | undefined;
  metadataOf(uid: string): BlockMetadata | undefined;
  /** Those at the top whose names begin so. */
  rootsFrom(start: string): readonly KnownMetadata[];
}

/** Nothing for a first import. */
export function findKnownBlocks(
  { datastoreId }: PipelineContext["refs"],
  { raw }: Pick<WorkerDbClient, "raw">,
): KnownBlocks | undefined {
  // Without an id there is nothing to bind, so callers must handle `undefined` instead of getting
  // lookups that find nothing.
  if (datastoreId === undefined) return undefined;
  const findBlock = raw.prepare<[number, string], KnownBlock>(FIND_BLOCK);
  const findChildren = raw.prepare<[number, string], KnownBlock>(FIND_CHILDREN);
  const countChildren = raw.prepare<[number, string], number>(COUNT_CHILDREN).pluck();
  const findContent = raw.prepare<[number, string], string>(FIND_CONTENT).pluck();
  const findMetadata = raw.prepare<[number, string], string | null>(FIND_METADATA).pluck();
  const findRoots = raw.prepare<[number, string, string], { uid: string; metadata: string | null }>(
    FIND_ROOTS,
  );
  return {
    find: (uid) => findBlock.get(datastoreId, uid),
    childrenOf: (uid) => findChildren.all(datastoreId, uid),
    countChildren: (uid) => countChildren.get(datastoreId, uid) ?? 0,
    contentOf: (uid) => findContent.get(datastoreId, uid),
    metadataOf: (uid) => parseRecord(findMetadata.get(datastoreId, uid)),
    // A root stays in the list with `{}` where `parseRecord` gives nothing, whereas `metadataOf`
    // passes that on as `undefined`.
    rootsFrom: (start) =>
      findRoots
        .all(datastoreId, start, start)
        .map(({ uid, metadata }) => ({ uid, metadata: parseRecord(metadata) ?? {} })),
  };
}
