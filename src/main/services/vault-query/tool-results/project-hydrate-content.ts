/*
 * Turns the hits of a query answer into blocks that a model reads under B handles, one block per
 * hit and in the same order. Each hit gets its heading and place first, is then escaped, and last
 * gets the hint on how to read on. The same blocks serve the structured content and the text,
 * while the untouched hits stay in `_meta`.
 */
import { VaultQueryEnvelopeSchema } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import { escapeSourceText } from "../projections/escape-source-text.ts";
import { type HasTool, tellPart } from "../reading/tell-part.ts";
import { withPlace } from "../reading/with-place.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";
import { byDocument } from "./read-on-tools.ts";
import { renderHandledBlocks } from "./render-handled-blocks.ts";

/** Nothing for whatever is no answer of a query. */
export function projectHydrateContent(result: unknown, hasTool: HasTool): ProjectedToolResult | undefined {
  const { data: envelope } = VaultQueryEnvelopeSchema.safeParse(result);
  if (!envelope) return undefined;
  const { hits, limitations } = envelope;
  const blocks = hits.map(({ id, content, speaker, date, goesOn, ...place }) => {
    // A speaker "Ann" with date "2024-01-31" gives "Ann, 2024-01-31: ". A date without a speaker
    // gives no heading.
    const heading = speaker ? `${[speaker, date].filter(Boolean).join(", ")}: ` : "";
    const whole = typeof content === "string" ? `${heading}${content}` : "";
    // Escaping comes after the heading is joined on, so the speaker's name is escaped too, and
    // before `tellPart`, whose own words must stay as they are.
    const { text } = escapeSourceText(withPlace(whole, place));
    const rest = { goesOn: goesOn === true, readsOn: byDocument(hasTool, id) };
    return { handle: `B${id}`, content: tellPart(text, rest) };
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
