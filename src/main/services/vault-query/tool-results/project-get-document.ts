import { z } from "zod";
import type { PlainRecord } from "../../../../../shared/values.ts";
import { escapeSourceText } from "../projections/escape-source-text.ts";
import { type HasTool, NOTHING_READS_ON, tellPart } from "../reading/tell-part.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";
import { byWholeBlock } from "./read-on-tools.ts";
import { renderHandledBlocks } from "./render-handled-blocks.ts";

const ShownBlockSchema = z
  .object({
    id: z.number().optional().catch(undefined),
    handle: z.string().optional().catch(undefined),
    depth: z.number().catch(0),
    content: z.string().catch(""),
    truncated: z.boolean().catch(false),
  })
  .transform(({ id, handle = `B${id ?? ""}`, depth, content, truncated }) => {
    return { id, handle, depth, content: escapeSourceText(content).text, truncated };
  });

/** A damaged block is shown as far as it goes: an answer without a form of its own would not be escaped. */
const ShownPageSchema = z.object({
  rootId: z.int(),
  totalCount: z.int(),
  hasMore: z.boolean(),
  nextOffset: z.int().nullable().default(null),
  limitations: z.array(z.unknown()).transform((texts) => texts.filter((text) => typeof text === "string")),
  // Documents have empty paragraphs, which tell a model nothing.
  blocks: z.array(ShownBlockSchema).transform((blocks) => blocks.filter(({ content }) => content.trim())),
});

/** Nothing for whatever is no page of a document. */
export function projectGetDocument(result: unknown, hasTool: HasTool): ProjectedToolResult | undefined {
  const { data: found } = ShownPageSchema.safeParse(result);
  if (!found) return undefined;
  const blocks = found.blocks.map(({ id, ...block }) => {
    const readsOn = id === undefined ? NOTHING_READS_ON : byWholeBlock(hasTool, id);
    return { ...block, content: tellPart(block.content, { goesOn: block.truncated, readsOn }) };
  });
  const page = { ...found, blocks };
  return {
    structuredContent: page,
    text: renderHandledBlocks(describePage(page), page.blocks),
    _meta: { canonicalResult: result, projectionVersion: "get-document.v1" },
  };
}

/** No text has such a line: it would be escaped. */
const HANDLE = /^\[B(\d+)\]$/gm;
/** The first line tells where the blocks go on that would have followed. */
const NEXT_PAGE = /^.*again with offset (\d+)/;

/** Where a document goes on of whose blocks a model had room only for these. The last of them may be cut. */
export function findRestOfDocument(beginning: string, { offset = 0, ...range }: PlainRecord): string {
  const [first, ...others] = beginning.matchAll(HANDLE);
  const target = Object.entries(range).map(([name, value]) => `${name} ${value}, `);
  const [, nextPage] = NEXT_PAGE.exec(beginning) ?? [];
  const goOnAt = (passed: number) =>
    `${target.join("")}offset ${Number(offset) + passed}${nextPage ? ` rather than ${nextPage}` : ""}`;
  if (others.length > 0 || !first) return goOnAt(others.length);
  return `${goOnAt(1)}, and for the block before that block.hydrate.content, ids [${first[1]}]`;
}

type ShownPage = Omit<z.output<typeof ShownPageSchema>, "blocks"> & { readonly blocks: readonly unknown[] };

function describePage({ rootId, blocks, totalCount, hasMore, nextOffset, limitations }: ShownPage): string {
  const listed = limitations.join(", ");
  if (blocks.length === 0 && listed) return `No document content returned for B${rootId} (${listed}).`;
  const sentences =
    blocks.length === 0
      ? [`Document rooted at B${rootId}: no blocks on this page (of ${totalCount} total).`]
      : [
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
