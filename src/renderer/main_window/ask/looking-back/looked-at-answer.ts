import { Store } from "../../bridge/store.ts";
import type { AnyAnswer } from "../transcript/any-answer.ts";

/** An answer that somebody wants to know more about. */
export interface LookedAtAnswer {
  readonly kind: "grade" | "compare";
  readonly threadId: string;
  /** Names the answer's run. */
  readonly executionId: string;
}

export const lookedAtAnswer = new Store<LookedAtAnswer | null>(null);

/** Only for answers that have a run. */
export const lookBackAt = ({ threadId, executionId }: AnyAnswer, kind: LookedAtAnswer["kind"]): void =>
  lookedAtAnswer.set({ kind, threadId, executionId: executionId! });
