import {
  type VaultQueryEnvelope,
  VaultQueryEnvelopeSchema,
} from "../../../../../shared/vault-query/vault-query-envelope.ts";
import type { HasTool } from "../reading/tell-part.ts";
import { escapeVaultTexts } from "./escape-vault-texts.ts";
import { withKnownTimes } from "./known-times.ts";
import type { AnswerForModels, ProjectedToolResult } from "./projected-tool-result.ts";
import { endExcerpts } from "./read-on-tools.ts";

/** Says in one sentence what was found. */
type Narrate = (envelope: VaultQueryEnvelope) => string;

/** For actions that answer with a `VaultQueryEnvelope` whose hits nobody cites. */
export const plainHits = (narrate?: Narrate): AnswerForModels => ({
  project: (result, hasTool) => projectEnvelopeStrip(result, hasTool, narrate),
  readAs: "structuredContent",
});

/** What was found, without how it was searched for. */
function projectEnvelopeStrip(
  result: unknown,
  hasTool: HasTool,
  narrate?: Narrate,
): ProjectedToolResult | undefined {
  const { data: envelope } = VaultQueryEnvelopeSchema.safeParse(result);
  if (!envelope) return undefined;
  const { hits, limitations, summary } = escapeVaultTexts(envelope);
  const narration = narrate?.(envelope) ?? `${hits.length} hit(s).`;
  const hasLimitations = limitations.length > 0;
  const sentence = hasLimitations ? `${narration} Limitations: ${limitations.join(", ")}.` : narration;
  const rest = endExcerpts(hits, hasTool);
  return {
    structuredContent: {
      hits: hits.map(withKnownTimes),
      ...(rest && { rest }),
      ...(hasLimitations && { limitations }),
      ...(summary && { summary }),
    },
    // Some programs read nothing else.
    text: [sentence, ...hits.map(describeFinding)].join("\n"),
    _meta: { canonicalResult: result, projectionVersion: "envelope-strip.v1" },
  };
}

/** What an answer tells of a block, without what every answer does. */
function describeFinding({
  id,
  sourceUid,
  uri,
  ctime,
  mtime,
  excerpt,
  ...finding
}: VaultQueryEnvelope["hits"][number]): string {
  return `B${id}: ${JSON.stringify(finding)}`;
}
