/*
 * Reads blocks with their whole text and their annotations, which are stored as JSON text.
 * fetchVisibleBlocks decides which blocks the reader gets, toWholeBlock copies their fields, and
 * parseList turns each annotation column into a list. A column that can't be used becomes an empty
 * list and its block's id goes into parseErrors, so one damaged block doesn't cost the answer the
 * others.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { fetchVisibleBlocks, type VisibleBlocksRequest } from "../../reading-scope/fetch-visible-blocks.ts";
import type { BlockWithDatastore } from "../../vault-query/fetch-blocks-by-id.ts";
import { isDeeplyNested } from "./is-deeply-nested.ts";

export interface WholeBlock {
  readonly id: number;
  readonly sourceUid: string;
  readonly datastoreId: number;
  readonly datastoreName: string;
  readonly content: string;
  readonly ctime: number;
  readonly mtime: number;
}

export interface BlockContentRow extends WholeBlock {
  readonly annotations: { readonly marks: readonly unknown[]; readonly blocks: readonly unknown[] };
}

export interface BlockContents {
  readonly rows: readonly BlockContentRow[];
  /** The blocks of whose annotations something is damaged. */
  readonly parseErrors: readonly number[];
}

/** Blocks with their whole text. */
export function queryBlockContent(db: QueryConnection, request: VisibleBlocksRequest): BlockContents {
  // A set, because both columns of a block can be damaged while its id is to be named once.
  const parseErrors = new Set<number>();
  const rows = fetchVisibleBlocks(db, request).map((found) => {
    const { block } = found;
    const parse = (json: string) => {
      const list = parseList(json);
      if (!list) parseErrors.add(block._id);
      return list ?? [];
    };
    return {
      ...toWholeBlock(found),
      annotations: { marks: parse(block.annotations_marks), blocks: parse(block.annotations_blocks) },
    };
  });
  return { rows, parseErrors: [...parseErrors] };
}

export function toWholeBlock({ block, datastore }: BlockWithDatastore): WholeBlock {
  return {
    id: block._id,
    sourceUid: block.source_uid,
    datastoreId: datastore._id,
    datastoreName: datastore.name,
    content: block.content,
    ctime: block.ctime,
    mtime: block.mtime,
  };
}

/**
 * An empty list and undefined have to stay apart here: undefined alone makes the caller count the
 * block as damaged.
 */
function parseList(json: string): unknown[] | undefined {
  // Blocks without annotations may have none at all.
  if (json === "") return [];
  try {
    const list: unknown = JSON.parse(json);
    return Array.isArray(list) && !isDeeplyNested(list) ? list : undefined;
  } catch {
    return undefined;
  }
}
