import { Store } from "../../bridge/store.ts";

/** An answer that somebody wants to know more about. */
export interface LookedAtAnswer {
  readonly kind: "grade" | "compare";
  /** Names the answer's run. */
  readonly executionId: string;
}

export const lookedAtAnswer = new Store<LookedAtAnswer | null>(null);
