import { z } from "zod";

const DollarsSchema = z.number().positive().finite().nullable();

/** What the assistant may spend on models, in US dollars. Null is no limit. */
export const SpendingLimitsSchema = z.object({
  /** All answers of one day together. */
  dailyMaxUsd: DollarsSchema,
  /** One answer. */
  maxCostUsd: DollarsSchema,
});
export type SpendingLimits = z.infer<typeof SpendingLimitsSchema>;

export const NO_SPENDING_LIMITS: SpendingLimits = { dailyMaxUsd: null, maxCostUsd: null };

export interface SpendingShare {
  readonly costUsd: number;
  readonly totalTokens: number;
}

/** What models have cost, as estimated from their prices. */
export interface Spending {
  readonly todayUsd: number;
  readonly monthUsd: number;
  /** Of this month, the most expensive first. */
  readonly byModel: readonly (SpendingShare & { readonly provider: string; readonly model: string })[];
  readonly byActor: readonly (SpendingShare & { readonly actorType: string; readonly actorId: string })[];
}
