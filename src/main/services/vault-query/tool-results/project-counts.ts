import { z } from "zod";
import { VaultQueryEnvelopeSchema } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import { tellUndated } from "../filtering/undated-limitation.ts";
import { escapeSourceText } from "../projections/escape-source-text.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";

const CountsSchema = z.array(
  z.object({ key: z.union([z.string(), z.number()]).nullish(), count: z.number().catch(0) }),
);
const CountEnvelopeSchema = VaultQueryEnvelopeSchema.extend({
  summary: z.object({ total: z.number().catch(0), breakdown: CountsSchema.optional() }),
});
const BucketEnvelopeSchema = VaultQueryEnvelopeSchema.extend({
  summary: z.object({ buckets: CountsSchema, dimension: z.string().catch("unknown") }),
});

type Counts = z.output<typeof CountsSchema>;

/** Nothing for whatever is no answer of the count action. */
export function projectQueryCount(result: unknown): ProjectedToolResult | undefined {
  const envelope = CountEnvelopeSchema.safeParse(result);
  if (!envelope.success) return undefined;
  const { summary, limitations } = envelope.data;
  const { total, breakdown } = summary;
  const counts = breakdown && escapeKeys(breakdown);
  const list = counts ? listCounts(counts) : "";
  return {
    structuredContent: { total, ...(counts && { breakdown: counts }) },
    text: tellUndated(list ? `${total} total. Breakdown: ${list}` : `${total} total.`, limitations),
    _meta: { canonicalResult: result, projectionVersion: "vault-query-count.v1" },
  };
}

export function projectAggregateTemporal(result: unknown): ProjectedToolResult | undefined {
  const envelope = BucketEnvelopeSchema.safeParse(result);
  if (!envelope.success) return undefined;
  const buckets = escapeKeys(envelope.data.summary.buckets);
  return {
    structuredContent: { buckets },
    text: tellUndated(`Temporal buckets: ${listCounts(buckets) || "(none)"}`, envelope.data.limitations),
    _meta: { canonicalResult: result, projectionVersion: "vault-aggregate-temporal.v1" },
  };
}

export function projectAggregateDimension(result: unknown): ProjectedToolResult | undefined {
  const envelope = BucketEnvelopeSchema.safeParse(result);
  if (!envelope.success) return undefined;
  const { dimension, buckets: counts } = envelope.data.summary;
  const buckets = escapeKeys(counts);
  return {
    structuredContent: { dimension, buckets },
    text: tellUndated(
      `Buckets by ${dimension}: ${listCounts(buckets) || "(none)"}`,
      envelope.data.limitations,
    ),
    _meta: { canonicalResult: result, projectionVersion: "vault-aggregate-dimension.v1" },
  };
}

function escapeKeys(counts: Counts) {
  return counts.map(({ key, count }) => ({ key: escapeSourceText(String(key ?? "")).text, count }));
}

function listCounts(counts: ReturnType<typeof escapeKeys>): string {
  return counts.map(({ key, count }) => `${key}=${count}`).join(", ");
}
