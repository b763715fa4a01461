import type { Confidence } from "./action-capabilities.ts";

/** What an action is going to cost. */
export interface CostPreviewPayload {
  readonly actionId: string;
  /** In US dollars. */
  readonly runTotalEstimate: number;
  readonly confidence: Confidence;
}
