import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { VisibleBlocksRequest } from "../../reading-scope/fetch-visible-blocks.ts";
import { type BlockDetail, readBlockDetails } from "./read-block-details.ts";
import {
  type BlockHierarchy,
  type HierarchyDirection,
  type RelatedBlock,
  readBlockHierarchy,
} from "./read-block-hierarchy.ts";

export interface BlockSurroundings {
  readonly block: BlockDetail;
  readonly parent: RelatedBlock | undefined;
  readonly children: readonly RelatedBlock[];
  readonly siblings: readonly RelatedBlock[];
  /** Whether there are more siblings or children. */
  readonly truncated: boolean;
  /** The nearest first. */
  readonly ancestors: readonly RelatedBlock[];
}

export interface FoundSurroundings {
  /** Without the blocks that aren't there for the reader. */
  readonly found: readonly BlockSurroundings[];
  readonly failures: readonly { readonly id: number; readonly error: string }[];
}

export interface SurroundingsRequest extends VisibleBlocksRequest {
  /** How many ancestors to read; 0 for the blocks alone. */
  readonly depth: number;
}

const NOTHING: Pick<BlockHierarchy, "relatedBlocks" | "truncated"> = { relatedBlocks: [], truncated: false };

/** Tells where blocks stand. One that can't be read doesn't keep the others from it. */
export function readBlockSurroundings(
  db: QueryConnection,
  { blockIds, ...request }: SurroundingsRequest,
): FoundSurroundings {
  const found: BlockSurroundings[] = [];
  const failures: { id: number; error: string }[] = [];
  for (const id of new Set(blockIds)) {
    try {
      found.push(...lookAround(db, id, request));
    } catch (error) {
      failures.push({ id, error: messageOf(error) });
    }
  }
  return { found, failures };
}

function lookAround(
  db: QueryConnection,
  blockId: number,
  { depth, reader }: Omit<SurroundingsRequest, "blockIds">,
): BlockSurroundings[] {
  const look = (direction: HierarchyDirection, maxDepth = 1) =>
    depth === 0 ? NOTHING : readBlockHierarchy(db, { blockId, direction, maxDepth, reader });
  return readBlockDetails(db, { blockIds: [blockId], reader }).blocks.map((block) => {
    const children = look("children");
    const siblings = look("siblings");
    return {
      block,
      parent: look("parent").relatedBlocks[0],
      children: children.relatedBlocks,
      siblings: siblings.relatedBlocks,
      truncated: children.truncated || siblings.truncated,
      ancestors: look("ancestors", depth).relatedBlocks,
    };
  });
}
