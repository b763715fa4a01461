import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { numberText, readableText } from "../../../database/vault/schema/readable-text.ts";
import { excerptOf, titleOf } from "../../vault-query/shorten-content.ts";
import { findHiddenDatastores, type ReadingScope } from "../../vault-query/visible-datastores.ts";

export const HIERARCHY_DIRECTIONS = ["parent", "children", "siblings", "ancestors"] as const;
export type HierarchyDirection = (typeof HIERARCHY_DIRECTIONS)[number];

export const BLOCK_RELATIONSHIPS = ["parent", "child", "sibling", "ancestor", "root-ancestor"] as const;

export interface RelatedBlock {
  readonly id: number;
  /** The last ancestor found is the "root-ancestor", even where more lie above it. */
  readonly relationship: (typeof BLOCK_RELATIONSHIPS)[number];
  readonly depth: number;
  readonly title?: string;
  readonly excerpt: string;
  readonly datastoreName: string;
}

export interface BlockHierarchy {
  readonly rootBlock: {
    readonly id: number;
    readonly title?: string;
    readonly excerpt: string;
    readonly datastoreName: string;
    readonly hasParent: boolean;
    readonly parentId: number | null;
  };
  readonly relatedBlocks: readonly RelatedBlock[];
  /** How many are listed. */
  readonly totalFound: number;
  /** Whether there are more. */
  readonly truncated: boolean;
}

export interface BlockHierarchyRequest {
  readonly blockId: number;
  readonly direction: HierarchyDirection;
  /** How far to go up; the other directions are single steps. */
  readonly maxDepth: number;
  readonly reader: ReadingScope;
}

interface NearbyBlock {
  readonly id: number;
  readonly container: number | null;
  readonly datastore: number;
  readonly datastoreName: string;
  readonly beginning: string;
}

type Relation = Pick<RelatedBlock, "relationship" | "depth">;

// Only the index is asked: how long it takes to read a hidden block would tell of it.
const IS_VISIBLE = `NOT EXISTS (SELECT 1 FROM block AS hidden INDEXED BY idx_block_datastore
  WHERE hidden.datastore IN (SELECT value FROM json_each(:hidden)) AND hidden._id = block._id)`;

const LISTED_BLOCKS = 20;
const EXCERPT_LENGTH = 200;
const READ_CHARACTERS = 1000;

/** What is told of a block about which nothing can be told. */
export function describeUnknownBlock(id: number, excerpt: string): BlockHierarchy {
  return {
    rootBlock: { id, excerpt, datastoreName: "Unknown", hasParent: false, parentId: null },
    relatedBlocks: [],
    totalFound: 0,
    truncated: false,
  };
}

/** Looks one step around a block, or up to its ancestors. */
export function readBlockHierarchy(
  db: QueryConnection,
  { blockId, direction, maxDepth, reader }: BlockHierarchyRequest,
): BlockHierarchy {
  const surroundings = new Surroundings(db, findHiddenDatastores(db.raw, reader));
  const block = surroundings.find(blockId);
  if (!block) return describeUnknownBlock(blockId, "[Block not found]");
  const { relatedBlocks, truncated } = READERS[direction](surroundings, block, maxDepth);
  return {
    rootBlock: { ...describe(block), hasParent: block.container !== null, parentId: block.container },
    relatedBlocks,
    totalFound: relatedBlocks.length,
    truncated,
  };
}

type Related = Pick<BlockHierarchy, "relatedBlocks" | "truncated">;
type Reader = (surroundings: Surroundings, block: NearbyBlock, maxDepth: number) => Related;

const READERS: Readonly<Record<HierarchyDirection, Reader>> = {
  parent: (surroundings, { container }) => {
    const parent = surroundings.find(container);
    const relatedBlocks = parent ? [relate(parent, { relationship: "parent", depth: 1 })] : [];
    return { relatedBlocks, truncated: false };
  },
  children: (surroundings, { id }) =>
    listFirst(surroundings.getChildBlocks(id, LISTED_BLOCKS + 1), { relationship: "child", depth: 1 }),
  siblings: (surroundings, block) =>
    listFirst(surroundings.getSiblingBlocks(block, LISTED_BLOCKS + 1), { relationship: "sibling", depth: 0 }),
  ancestors: (surroundings, block, maxDepth) => {
    const ancestors = surroundings.getAncestorBlocks(block, maxDepth);
    const relatedBlocks = ancestors.map((ancestor, index) => {
      const depth = index + 1;
      return relate(ancestor, {
        relationship: depth === ancestors.length ? "root-ancestor" : "ancestor",
        depth,
      });
    });
    return { relatedBlocks, truncated: (ancestors.at(-1)?.container ?? null) !== null };
  },
};

/** Finds the blocks around others, as far as the reader may see them. */
class Surroundings {
  readonly #db: QueryConnection;
  readonly #hidden: string;

  constructor(db: QueryConnection, hidden: ReadonlySet<number>) {
    this.#db = db;
    this.#hidden = JSON.stringify([...hidden]);
  }

  find(id: number | null): NearbyBlock | undefined {
    return id === null ? undefined : this.#select("NOT INDEXED", "block._id = :id", { id, limit: 1 })[0];
  }

  getChildBlocks(parentId: number, limit: number): NearbyBlock[] {
    const isChild = "container = :parentId";
    return this.#select("INDEXED BY idx_block_container_sequence", isChild, { parentId, limit });
  }

  /** Those of a block at the top are the other ones at the top of its datastore. */
  getSiblingBlocks({ id, container, datastore }: NearbyBlock, limit: number): NearbyBlock[] {
    if (container !== null) {
      const isSibling = "container = :container AND block._id <> :id";
      return this.#select("INDEXED BY idx_block_container_sequence", isSibling, { container, id, limit });
    }
    const isSibling = "container IS NULL AND datastore = :datastore AND block._id <> :id";
    return this.#select("INDEXED BY idx_block_top_level", isSibling, { datastore, id, limit });
  }

  /** The nearest first. */
  getAncestorBlocks(block: NearbyBlock, maxDepth: number): NearbyBlock[] {
    const ancestors: NearbyBlock[] = [];
    let next = this.find(block.container);
    while (next && ancestors.length < maxDepth) {
      ancestors.push(next);
      next = this.find(next.container);
    }
    return ancestors;
  }

  #select(access: string, condition: string, values: Readonly<Record<string, number>>): NearbyBlock[] {
    const blocks = this.#db.all<NearbyBlock & { readonly metadata: string | null }>(
      `SELECT block._id AS id, container, datastore, datastore.name AS datastoreName, block.metadata,
         substr(${readableText("block")}, 1, ${READ_CHARACTERS}) AS beginning
       FROM block ${access} CROSS JOIN datastore ON datastore._id = block.datastore
       WHERE ${condition} AND ${IS_VISIBLE}
       ORDER BY sequence LIMIT :limit`,
      { ...values, hidden: this.#hidden },
    );
    return blocks.map(({ metadata, ...block }) => ({
      ...block,
      beginning: numberText(block.beginning, metadata),
    }));
  }
}

/** One more than is listed has been read, to know whether there are more. */
function listFirst(blocks: readonly NearbyBlock[], relation: Relation): Related {
  const relatedBlocks = blocks.slice(0, LISTED_BLOCKS).map((block) => relate(block, relation));
  return { relatedBlocks, truncated: blocks.length > LISTED_BLOCKS };
}

function relate(block: NearbyBlock, relation: Relation): RelatedBlock {
  return { ...describe(block), ...relation };
}

function describe({ id, beginning, datastoreName }: NearbyBlock) {
  const title = titleOf(beginning);
  return { id, ...(title && { title }), excerpt: excerptOf(beginning, EXCERPT_LENGTH), datastoreName };
}
