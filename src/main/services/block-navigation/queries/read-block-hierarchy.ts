import type { PlacedHit } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { withReadableContent } from "../../../database/vault/readable-content.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import { isFound, readFinds } from "../../reading-scope/visible-blocks.ts";
import { findHiddenDatastores } from "../../reading-scope/visible-datastores.ts";
import { withContinuedTexts } from "../../vault-query/reading/continue-texts.ts";
import { placeTexts } from "../../vault-query/reading/place-texts.ts";
import { excerptOf, titleOf } from "../../vault-query/shorten-content.ts";

export const HIERARCHY_DIRECTIONS = ["parent", "children", "siblings", "ancestors"] as const;
export type HierarchyDirection = (typeof HIERARCHY_DIRECTIONS)[number];

export const BLOCK_RELATIONSHIPS = ["parent", "child", "sibling", "ancestor", "root-ancestor"] as const;

interface ToldBlock {
  readonly id: number;
  readonly title?: string;
  readonly excerpt: string;
  readonly datastoreName: string;
  /** Whose words it holds. */
  readonly speaker?: string;
  /** When it was written, or when an appointment begins. */
  readonly date?: string;
  /** What a message answers, and how others reacted to it. */
  readonly notes?: string;
}

export interface RelatedBlock extends ToldBlock {
  /** The last ancestor found is the "root-ancestor", even where more lie above it. */
  readonly relationship: (typeof BLOCK_RELATIONSHIPS)[number];
  readonly depth: number;
  /** Of a sibling: -1 for the one right before the block, 1 for the one right after it. */
  readonly distance?: number;
}

export interface BlockHierarchy {
  readonly rootBlock: ToldBlock & { readonly hasParent: boolean; readonly parentId: number | null };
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
  readonly _id: number;
  readonly container: number | null;
  readonly datastore: number;
  readonly datastoreName: string;
  /** The beginning of it. */
  readonly content: string;
  readonly sequence: number;
  readonly mtime: number;
  readonly ctime: number;
  readonly place: PlacedHit;
}

type Relation = Pick<RelatedBlock, "relationship" | "depth" | "distance">;

/** How blocks of the same parent are ordered, which an index has to know. */
interface Family {
  readonly access: string;
  readonly condition: string;
  readonly order: readonly string[];
}

const CHILDREN: Family = {
  access: "INDEXED BY idx_block_container_sequence",
  condition: "container = :container",
  order: ["sequence", "block._id"],
};
/** The entries at the top of a datastore. Most have no order but that of time. */
const TOP_LEVEL: Family = {
  access: "INDEXED BY idx_block_top_level",
  condition: "container IS NULL AND datastore = :datastore",
  order: ["sequence", "block.mtime", "block.ctime", "block._id"],
};

// Only the index is asked: how long it takes to read a hidden block would tell of it.
const IS_VISIBLE = `(NOT EXISTS (SELECT 1 FROM block AS hidden INDEXED BY idx_block_datastore
  WHERE hidden.datastore IN (SELECT value FROM json_each(:hidden)) AND hidden._id = block._id)
  OR ${isFound("block._id")})`;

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
  const surroundings = new Surroundings(db, reader);
  const block = surroundings.find(blockId);
  if (!block) return describeUnknownBlock(blockId, "[Block not found]");
  const { relatedBlocks, truncated } = READERS[direction](surroundings, block, maxDepth);
  return {
    rootBlock: {
      ...describe(surroundings.readOn([block])[0]!),
      hasParent: block.container !== null,
      parentId: block.container,
    },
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
  children: (surroundings, { _id }) => {
    // One more than is listed tells whether there are more.
    const children = surroundings.getChildBlocks(_id, LISTED_BLOCKS + 1);
    const listed = surroundings.readOn(children.slice(0, LISTED_BLOCKS));
    return {
      relatedBlocks: listed.map((child) => relate(child, { relationship: "child", depth: 1 })),
      truncated: children.length > LISTED_BLOCKS,
    };
  },
  siblings: (surroundings, block) => {
    const before = surroundings.getSiblingBlocks(block, "before", LISTED_BLOCKS);
    const after = surroundings.getSiblingBlocks(block, "after", LISTED_BLOCKS);
    const listOn = (side: 1 | -1, siblings: readonly NearbyBlock[]) =>
      surroundings
        .readOn(siblings)
        .map((sibling, index) =>
          relate(sibling, { relationship: "sibling", depth: 0, distance: side * (index + 1) }),
        );
    return {
      relatedBlocks: [
        ...listOn(-1, before.slice(0, roomBeside(after))).reverse(),
        ...listOn(1, after.slice(0, roomBeside(before))),
      ],
      truncated: before.length + after.length > LISTED_BLOCKS,
    };
  },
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
  readonly #reader: ReadingScope;
  readonly #hidden: string;
  readonly #finds: string;

  constructor(db: QueryConnection, reader: ReadingScope) {
    this.#db = db;
    this.#reader = reader;
    this.#hidden = JSON.stringify([...findHiddenDatastores(db.raw, reader)]);
    this.#finds = JSON.stringify(readFinds(db.raw, reader));
  }

  find(id: number | null): NearbyBlock | undefined {
    const byId = { access: "NOT INDEXED", condition: "block._id = :id", order: "block._id" };
    return id === null ? undefined : this.#select(byId, { id, limit: 1 })[0];
  }

  getChildBlocks(container: number, limit: number): NearbyBlock[] {
    const order = CHILDREN.order.join(", ");
    return this.#select({ ...CHILDREN, order }, { container, limit });
  }

  /** The nearest first. Those of a block at the top are the other ones at the top of its datastore. */
  getSiblingBlocks(block: NearbyBlock, side: "before" | "after", limit: number): NearbyBlock[] {
    const { access, condition, order: columns } = block.container === null ? TOP_LEVEL : CHILDREN;
    const [comparison, direction] = side === "before" ? ["<", "DESC"] : [">", "ASC"];
    const place = columns.map((column) => `:${column.replace(/^block\._?/, "")}`);
    const isOnSide = `(${columns.join(", ")}) ${comparison} (${place.join(", ")})`;
    const order = columns.map((column) => `${column} ${direction}`).join(", ");
    const { _id: id, container, datastore, sequence, mtime, ctime } = block;
    return this.#select(
      { access, condition: `${condition} AND ${isOnSide}`, order },
      { id, container, datastore, sequence, mtime, ctime, limit },
    );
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

  /** The same blocks, with what goes on below them. */
  readOn(blocks: readonly NearbyBlock[]): NearbyBlock[] {
    return withContinuedTexts(this.#db, blocks, { reader: this.#reader, mostChars: EXCERPT_LENGTH });
  }

  #select(
    { access, condition, order }: Record<"access" | "condition" | "order", string>,
    values: Readonly<Record<string, number | null>>,
  ): NearbyBlock[] {
    const blocks = this.#db.all<Omit<NearbyBlock, "place">>(
      `SELECT block._id, container, datastore, datastore.name AS datastoreName, sequence, block.mtime, block.ctime,
         substr(content, 1, ${READ_CHARACTERS}) AS content
       FROM block ${access} CROSS JOIN datastore ON datastore._id = block.datastore
       WHERE ${condition} AND ${IS_VISIBLE}
       ORDER BY ${order} LIMIT :limit`,
      { ...values, hidden: this.#hidden, finds: this.#finds },
    );
    const places = placeTexts(
      this.#db,
      blocks.map(({ _id }) => _id),
      this.#reader,
    );
    const read = withReadableContent(this.#db.raw, blocks, { mostCharacters: READ_CHARACTERS });
    return read.map((block) => ({ ...block, place: places.get(block._id)! }));
  }
}

/** How many siblings are listed on one side: half of them, or more where the other side ends. */
const roomBeside = (others: readonly NearbyBlock[]): number =>
  Math.max(LISTED_BLOCKS / 2, LISTED_BLOCKS - others.length);

function relate(block: NearbyBlock, relation: Relation): RelatedBlock {
  return { ...describe(block), ...relation };
}

function describe({ _id: id, content, datastoreName, place: { speaker, date, notes } }: NearbyBlock) {
  const title = titleOf(content);
  return {
    id,
    ...(title && { title }),
    excerpt: excerptOf(content, EXCERPT_LENGTH),
    datastoreName,
    ...(speaker && { speaker }),
    ...(date && { date }),
    ...(notes && { notes }),
  };
}
