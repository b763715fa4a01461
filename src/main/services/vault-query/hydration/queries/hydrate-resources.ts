import { isRecord, parseRecord } from "../../../../../../shared/values.ts";
import type { ResearchHit } from "../../../../../../shared/vault-query/vault-query-envelope.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { toWholeBlock } from "../../../block-navigation/queries/query-block-content.ts";
import {
  fetchVisibleBlocks,
  type VisibleBlocksRequest,
} from "../../../reading-scope/fetch-visible-blocks.ts";
import type { BlockWithDatastore } from "../../fetch-blocks-by-id.ts";
import { type HydrationAnswer, toHydrationHit } from "./hydration-hit.ts";

interface ResourcesHit extends ResearchHit {
  /** Their addresses, each once. */
  readonly resources: readonly string[];
}

type Block = BlockWithDatastore["block"];

const RESOURCE_URI = /res:\/\/[0-9a-f]{64}(?:\.[\w-]+)?/g;

export function hydrateResources(
  db: QueryConnection,
  request: VisibleBlocksRequest,
): HydrationAnswer<ResourcesHit> {
  const scanned = fetchVisibleBlocks(db, request).map((found) => ({ found, ...scan(found.block) }));
  return {
    hits: scanned.map(({ found, resources }) => ({ ...toHydrationHit(toWholeBlock(found)), resources })),
    extraLimitations: scanned
      .filter(({ areOwnedByCells }) => areOwnedByCells)
      .map(({ found }) => `word-descendant-resources-owned-by-child-blocks:${found.block._id}`),
  };
}

function scan(block: Block): { readonly resources: readonly string[]; readonly areOwnedByCells: boolean } {
  const { content, annotations_marks, annotations_blocks, metadata } = block;
  const own = findResources(content, annotations_marks);
  const further = findResources(annotations_blocks, metadata);
  // These also tell of what lies in the table's cells, which are blocks of their own.
  return isWordTable(block)
    ? { resources: own, areOwnedByCells: further.length > 0 }
    : { resources: [...new Set([...own, ...further])], areOwnedByCells: false };
}

function findResources(...texts: readonly (string | null)[]): string[] {
  return [...new Set(texts.flatMap((text) => text?.match(RESOURCE_URI) ?? []))];
}

function isWordTable({ metadata }: Block): boolean {
  const { processed_data, original, entity } = parseRecord(metadata) ?? {};
  const processed = isRecord(processed_data) ? processed_data : {};
  const isOfWord =
    processed.datasource === "word" || (isRecord(original) && original.source === "word-ooxml");
  const blockType = processed.blockType ?? (isRecord(entity) ? entity.variant : undefined);
  return isOfWord && (blockType === "table" || blockType === "table-row");
}
