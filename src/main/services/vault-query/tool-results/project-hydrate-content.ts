import { VaultQueryEnvelopeSchema } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import { escapeSourceText } from "../projections/escape-source-text.ts";
import { withPlace } from "../reading/with-place.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";
import { renderHandledBlocks } from "./render-handled-blocks.ts";

/** Nothing for whatever is no answer of a query. */
export function projectHydrateContent(result: unknown): ProjectedToolResult | undefined {
  const { data: envelope } = VaultQueryEnvelopeSchema.safeParse(result);
  if (!envelope) return undefined;
  const { hits, limitations } = envelope;
  const blocks = hits.map(({ id, content, speaker, date, ...place }) => {
    const heading = speaker ? `${[speaker, date].filter(Boolean).join(", ")}: ` : "";
    const whole = typeof content === "string" ? `${heading}${content}` : "";
    return { handle: `B${id}`, content: escapeSourceText(withPlace(whole, place)).text };
  });
  const hasLimitations = limitations.length > 0;
  const header = `Hydrated ${hits.length} block(s). Each block's content is shown below. Use each B<id> label only within this tool result; if the block came from a projected source, cite the original S# handle in final answers, not B<id> or raw ids.`;
  return {
    structuredContent: { blocks, ...(hasLimitations && { limitations }) },
    text: renderHandledBlocks(
      hasLimitations ? `${header}\nLimitations: ${limitations.join(", ")}.` : header,
      blocks,
    ),
    _meta: {
      canonicalResult: result,
      fullRecordsByBlockId: Object.fromEntries(hits.map((hit) => [String(hit.id), hit])),
      projectionVersion: "hydrate-content.v1",
    },
  };
}
