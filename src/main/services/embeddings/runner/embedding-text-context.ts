import type { PlainRecord } from "../../../../../shared/values.ts";
import { BLOCK_MARKER } from "../../../features/import-v2/parsing/annotation-types.ts";

/** What is read of a block to embed it. */
export interface EmbeddedBlock {
  readonly source_uid: string;
  readonly content: string;
  readonly annotations_text: string | null;
  /** JSON. */
  readonly metadata: string | null;
  readonly is_boundary: number;
  readonly container: string | null;
  readonly structure_type: string | null;
}

export interface HierarchyAncestor extends EmbeddedBlock {
  /** 1 for a root. */
  readonly level: number;
  readonly parsedMeta: PlainRecord;
}

/** Where a block stands, the nearest ancestor first. */
export interface HierarchyContext {
  /** Those among the ancestors that are documents, conversations and the like. */
  readonly boundaryChain: readonly HierarchyAncestor[];
  readonly idPathAncestors: readonly HierarchyAncestor[];
}

/** All that the text of a block's vector can be made of. */
export interface EmbeddingTextContext extends HierarchyContext {
  readonly block: EmbeddedBlock;
  readonly blockMeta: PlainRecord;
  readonly datasourceName: string;
}

/**
 * What the block says. An import knows its text only as the source has it, so that comes first: a block's text has to be
 * the same wherever it is read, or it would be embedded again and again.
 */
export function bodyTextOf({ annotations_text, content }: EmbeddedBlock): string {
  return withoutMarkers(content) || withoutMarkers(annotations_text ?? "");
}

function withoutMarkers(text: string): string {
  return text.replaceAll(BLOCK_MARKER, "").trim();
}
