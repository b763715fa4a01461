import { z } from "zod";
import { VaultQueryEnvelopeSchema } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import type { VaultReply } from "../ask-vault.ts";
import { explainLimitations, tellLimitations } from "../filtering/undated-limitation.ts";
import { escapeSourceText } from "../projections/escape-source-text.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";

const NumberSchema = z.number().catch(0);
const CountsSchema = z.array(
  z.object({ key: z.union([z.string(), z.number()]).nullish(), count: NumberSchema, entries: NumberSchema }),
);
const CountEnvelopeSchema = VaultQueryEnvelopeSchema.extend({
  summary: z.object({ total: NumberSchema, entries: NumberSchema, breakdown: CountsSchema.optional() }),
});
const BucketEnvelopeSchema = VaultQueryEnvelopeSchema.extend({
  summary: z.object({ buckets: CountsSchema, dimension: z.string().catch("unknown") }),
});

type Counts = z.output<typeof CountsSchema>;

/** Then the numbers of the answer say nothing. */
const FAILURES: readonly string[] = [
  "vault-access-denied",
  "vault-db-error",
  "query-error",
] satisfies Extract<VaultReply<unknown>, { limitation: string }>["limitation"][];

/** Nothing for whatever is no answer of the count action. */
export function projectQueryCount(result: unknown): ProjectedToolResult | undefined {
  const envelope = CountEnvelopeSchema.safeParse(result);
  if (!envelope.success) return undefined;
  const { summary, limitations } = envelope.data;
  const { total, entries, breakdown } = summary;
  const counts = breakdown && escapeKeys(breakdown);
  const list = counts ? listCounts(counts) : "";
  const sum = `${nameCount(total, entries)}.`;
  return tellCounts(result, limitations, {
    projectionVersion: "vault-query-count.v1",
    numbers: { total, entries, ...(counts && { breakdown: counts }) },
    text: list ? `${sum} Breakdown: ${list}` : sum,
  });
}

export function projectAggregateTemporal(result: unknown): ProjectedToolResult | undefined {
  const envelope = BucketEnvelopeSchema.safeParse(result);
  if (!envelope.success) return undefined;
  const buckets = escapeKeys(envelope.data.summary.buckets);
  return tellCounts(result, envelope.data.limitations, {
    projectionVersion: "vault-aggregate-temporal.v1",
    numbers: { buckets },
    text: `Temporal buckets: ${listCounts(buckets) || "(none)"}`,
  });
}

export function projectAggregateDimension(result: unknown): ProjectedToolResult | undefined {
  const envelope = BucketEnvelopeSchema.safeParse(result);
  if (!envelope.success) return undefined;
  const { dimension, buckets: counts } = envelope.data.summary;
  const buckets = escapeKeys(counts);
  return tellCounts(result, envelope.data.limitations, {
    projectionVersion: "vault-aggregate-dimension.v1",
    numbers: { dimension, buckets },
    text: `Buckets by ${dimension}: ${listCounts(buckets) || "(none)"}`,
  });
}

interface ToldCounts {
  readonly projectionVersion: string;
  readonly numbers: Readonly<Record<string, unknown>>;
  readonly text: string;
}

function tellCounts(
  result: unknown,
  limitations: readonly string[],
  { projectionVersion, numbers, text }: ToldCounts,
): ProjectedToolResult {
  const isFailure = limitations.some((limitation) => FAILURES.includes(limitation));
  return {
    structuredContent: {
      ...(!isFailure && numbers),
      ...(limitations.length > 0 && { limitations: explainLimitations(limitations) }),
    },
    text: tellLimitations(isFailure ? "Nothing could be counted." : text, limitations),
    _meta: { canonicalResult: result, projectionVersion },
  };
}

function escapeKeys(counts: Counts) {
  return counts.map(({ key, ...count }) => ({ key: escapeSourceText(String(key ?? "")).text, ...count }));
}

function listCounts(counts: ReturnType<typeof escapeKeys>): string {
  return counts.map(({ key, count, entries }) => `${key}=${nameCount(count, entries)}`).join(", ");
}

/** "15 blocks in 3 entries": people mean entries. */
function nameCount(blocks: number, entries: number): string {
  return `${blocks} ${blocks === 1 ? "block" : "blocks"} in ${entries} ${entries === 1 ? "entry" : "entries"}`;
}
