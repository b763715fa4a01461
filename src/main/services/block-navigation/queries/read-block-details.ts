/*
 * Reads what is told of each requested block: the beginning of its text, an excerpt, its
 * datastore, its place in the tree and its metadata. fetchVisibleBlocks first narrows the request
 * to what the reader may see. For those blocks placeTexts and continueTexts then look up, in one
 * call each, the place and the text that goes on in blocks below, and toDetail shapes the rest.
 * Ids without a visible block come back in notFound.
 */
import { parseRecord } from "../../../../../shared/values.ts";
import type { PlacedHit } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { beginningToRead } from "../../../libs/beginning-of.ts";
import { fetchVisibleBlocks, type VisibleBlocksRequest } from "../../reading-scope/fetch-visible-blocks.ts";
import type { BlockWithDatastore } from "../../vault-query/fetch-blocks-by-id.ts";
import { type ContinuedText, continueTexts } from "../../vault-query/reading/continue-texts.ts";
import { placeTexts } from "../../vault-query/reading/place-texts.ts";
import { excerptOf } from "../../vault-query/shorten-content.ts";
import { toIsoText } from "../../vault-query/to-research-hit.ts";
import { isDeeplyNested } from "./is-deeply-nested.ts";

export interface BlockDetail extends PlacedHit {
  readonly id: number;
  readonly sourceUid: string;
  /** The beginning of a long text, which may go on in the blocks below. */
  readonly content: string;
  /** Whether the rest of it stands in the block itself or below it. Absent where there is none. */
  readonly rest?: "here" | "below";
  readonly excerpt: string;
  readonly datastoreName: string;
  readonly datastoreId: number;
  readonly sourceDomain: string | null;
  readonly sourceUri: string | null;
  readonly createdAt: string;
  readonly modifiedAt: string;
  readonly hasParent: boolean;
  readonly parentId: number | null;
  readonly rootId: number | null;
  readonly metadata?: Readonly<Record<string, unknown>>;
}

export interface BlockDetails {
  readonly blocks: readonly BlockDetail[];
  /** In the order of the request. */
  readonly notFound: readonly number[];
}

const CONTENT_LENGTH = 2000;
const EXCERPT_LENGTH = 500;

export function readBlockDetails(db: QueryConnection, request: VisibleBlocksRequest): BlockDetails {
  const visible = fetchVisibleBlocks(db, request);
  const places = placeTexts(
    db,
    visible.map(({ block }) => block._id),
    request.reader,
  );
  const continued = continueTexts(
    db,
    visible.map(({ block }) => block),
    { reader: request.reader, mostChars: CONTENT_LENGTH },
  );
  const blocks = visible.map((found) => {
    const { _id } = found.block;
    // The assertion relies on placeTexts having an entry for each id it was handed.
    return { ...places.get(_id)!, ...toDetail(found, continued.get(_id)) };
  });
  const found = new Set(blocks.map(({ id }) => id));
  // Hidden and nonexistent ids end up here alike, without telling which is which. Filtering the
  // request keeps its order, and a missing id asked for twice is listed twice.
  return { blocks, notFound: request.blockIds.filter((id) => !found.has(id)) };
}

function toDetail(
  { block, datastore }: BlockWithDatastore,
  continued: ContinuedText | undefined,
): Omit<BlockDetail, keyof PlacedHit> {
  const metadata = parseMetadata(block.metadata);
  // Where continueTexts has nothing for a block, its own text is taken and the length alone
  // decides: 2001 characters give rest "here", 2000 give none.
  const { text, goesOn } = continued ?? { text: block.content, goesOn: false };
  const isPart = goesOn || text.length > CONTENT_LENGTH;
  return {
    id: block._id,
    sourceUid: block.source_uid,
    content: beginningToRead(text, CONTENT_LENGTH),
    ...(isPart && { rest: continued ? "below" : "here" }),
    excerpt: excerptOf(text, EXCERPT_LENGTH),
    datastoreName: datastore.name,
    datastoreId: datastore._id,
    sourceDomain: datastore.source_domain,
    sourceUri: datastore.source_uri,
    createdAt: toIsoText(block.ctime),
    modifiedAt: toIsoText(block.mtime),
    hasParent: block.container !== null,
    parentId: block.container,
    rootId: block.root_id,
    ...(metadata && { metadata }),
  };
}

function parseMetadata(json: string | null): BlockDetail["metadata"] {
  const metadata = parseRecord(json);
  // Each field is judged by itself, so one that is nested too deep is dropped while its neighbours
  // stay. Where parseRecord gives no record, toDetail leaves metadata out.
  return (
    metadata && Object.fromEntries(Object.entries(metadata).filter(([, field]) => !isDeeplyNested(field)))
  );
}
