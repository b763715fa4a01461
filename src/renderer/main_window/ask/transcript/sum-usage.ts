import { z } from "zod";
import type { ThreadArtifact } from "../../../../../shared/agent/thread-artifact.ts";

const UsageSchema = z.object({
  usage: z.object({ promptTokens: z.number(), completionTokens: z.number() }),
  estimatedCost: z.number().catch(0),
});

export interface ConversationUsage {
  readonly readTokens: number;
  readonly writtenTokens: number;
  readonly costUsd: number;
}

/** Of an assistant outside, whose answers are paid by a subscription. */
export const isOfSubscription = ({ kind, source }: ThreadArtifact): boolean =>
  kind === "usage" && source.kind === "eventstore";

/** What the models have read and written for a conversation, and what they took for it. */
export function sumUsage(artifacts: readonly ThreadArtifact[]): ConversationUsage {
  const sum = { readTokens: 0, writtenTokens: 0, costUsd: 0 };
  for (const { kind, details } of artifacts) {
    const { data } = UsageSchema.safeParse(kind === "usage" ? details : undefined);
    if (!data) continue;
    sum.readTokens += data.usage.promptTokens;
    sum.writtenTokens += data.usage.completionTokens;
    sum.costUsd += data.estimatedCost;
  }
  return sum;
}
