import {
  type VaultQueryEnvelope,
  VaultQueryEnvelopeSchema,
} from "../../../../../shared/vault-query/vault-query-envelope.ts";
import { escapeVaultTexts } from "./escape-vault-texts.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";

interface StripEntry {
  /** Says in one sentence what was found. */
  readonly narrate?: (envelope: VaultQueryEnvelope) => string;
}

/** The actions whose hits nobody cites. */
const ENTRIES: ReadonlyMap<string, StripEntry> = new Map([
  ["block.hydrate.provenance", { narrate: ({ hits }) => `Provenance of ${hits.length} block(s).` }],
  ["block.hydrate.meaning", { narrate: ({ hits }) => `Tags and projects of ${hits.length} block(s).` }],
  ["block.hydrate.resources", { narrate: ({ hits }) => `Stored files of ${hits.length} block(s).` }],
]);

/** What was found, without how it was searched for. */
export function projectEnvelopeStrip(actionId: string, result: unknown): ProjectedToolResult | undefined {
  const entry = ENTRIES.get(actionId);
  const { data: envelope } = VaultQueryEnvelopeSchema.safeParse(result);
  if (!entry || !envelope) return undefined;
  const { hits, limitations, summary } = escapeVaultTexts(envelope);
  const narration = entry.narrate?.(envelope) ?? `${hits.length} hit(s).`;
  const hasLimitations = limitations.length > 0;
  const sentence = hasLimitations ? `${narration} Limitations: ${limitations.join(", ")}.` : narration;
  return {
    structuredContent: { hits, ...(hasLimitations && { limitations }), ...(summary && { summary }) },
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
