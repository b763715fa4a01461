import { type DocumentPage, DocumentPageSchema } from "../documents/document-page-schema.ts";
import { escapeSourceText } from "../projections/escape-source-text.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";
import { renderHandledBlocks } from "./render-handled-blocks.ts";

/** Nothing for whatever is no page of a document. */
export function projectGetDocument(result: unknown): ProjectedToolResult | undefined {
  const { data: page } = DocumentPageSchema.safeParse(result);
  if (!page) return undefined;
  const { rootId, totalCount, hasMore, nextOffset, limitations } = page;
  const blocks = page.blocks.map(({ handle, depth, content, truncated }) => {
    return { handle, depth, content: escapeSourceText(content).text, truncated };
  });
  return {
    structuredContent: { rootId, totalCount, hasMore, nextOffset, limitations, blocks },
    text: renderHandledBlocks(describePage(page), blocks),
    _meta: { canonicalResult: result, projectionVersion: "get-document.v1" },
  };
}

function describePage({
  rootId,
  blocks,
  totalCount,
  hasMore,
  nextOffset,
  limitations,
}: DocumentPage): string {
  const listed = limitations.join(", ");
  if (blocks.length === 0) {
    return listed
      ? `No document content returned for B${rootId} (${listed}).`
      : `Document rooted at B${rootId}: no blocks on this page (of ${totalCount} total).`;
  }
  const sentences = [
    `Document rooted at B${rootId}: ${blocks.length} block(s) on this page of ${totalCount} total, in document order.`,
    "Reference any block by its B<id> handle.",
  ];
  if (hasMore) {
    const offset = nextOffset ?? "?";
    sentences.push(`More blocks follow — call vault.getDocument again with offset ${offset} to continue.`);
  }
  if (listed) sentences.push(`Limitations: ${listed}.`);
  return sentences.join(" ");
}
