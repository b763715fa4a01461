import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { numberText, readableText } from "../../../database/vault/schema/readable-text.ts";
import type { SelectedText } from "../resolved-source-set.ts";

/** How much of the included sources is read. */
export interface TextLimits {
  readonly maxSources: number;
  /** Of a longer text one character more is read, so that it can be told from one that fits. */
  readonly maxCharsPerSource: number;
}

const TEXTS = `
  SELECT block._id AS blockId, 'block' AS sourceType, substr(${readableText("block")}, 1, ? + 1) AS content,
    block.ctime, block.mtime, block.metadata
  FROM json_each(?) AS wanted JOIN block ON block._id = wanted.value
  ORDER BY wanted.key`;

export function readSelectedTexts(
  vault: QueryConnection,
  blockIds: readonly number[],
  { maxSources, maxCharsPerSource }: TextLimits,
): SelectedText[] {
  const wanted = JSON.stringify(blockIds.slice(0, maxSources));
  return vault
    .all<SelectedText & { readonly metadata: string | null }>(TEXTS, maxCharsPerSource, wanted)
    .map(({ metadata, ...text }) => ({ ...text, content: numberText(text.content, metadata) }));
}
