import { parseRecord } from "../../../../../shared/values.ts";
import type { PlacedHit } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { fetchVisibleBlocks, type VisibleBlocksRequest } from "../../reading-scope/fetch-visible-blocks.ts";
import type { BlockWithDatastore } from "../../vault-query/fetch-blocks-by-id.ts";
import { placeTexts } from "../../vault-query/reading/place-texts.ts";
import { excerptOf } from "../../vault-query/shorten-content.ts";
import { toIsoText } from "../../vault-query/to-research-hit.ts";
import { beginningOf } from "../beginning-of.ts";
import { isDeeplyNested } from "./is-deeply-nested.ts";

export interface BlockDetail extends PlacedHit {
  readonly id: number;
  readonly sourceUid: string;
  /** Its beginning, where it is long. */
  readonly content: string;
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
  );
  const blocks = visible.map((found) => ({ ...places.get(found.block._id)!, ...toDetail(found) }));
  const found = new Set(blocks.map(({ id }) => id));
  return { blocks, notFound: request.blockIds.filter((id) => !found.has(id)) };
}

function toDetail({ block, datastore }: BlockWithDatastore): Omit<BlockDetail, keyof PlacedHit> {
  const metadata = parseMetadata(block.metadata);
  return {
    id: block._id,
    sourceUid: block.source_uid,
    content: beginningOf(block.content, CONTENT_LENGTH),
    excerpt: excerptOf(block.content, EXCERPT_LENGTH),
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
  return (
    metadata && Object.fromEntries(Object.entries(metadata).filter(([, field]) => !isDeeplyNested(field)))
  );
}
