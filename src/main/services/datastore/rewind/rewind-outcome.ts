import type { DerivedStateClearPlan } from "./rewind-marker.ts";

export interface RewindStats {
  readonly resurrected: number;
  readonly modified: number;
  /** Without those that only went because what they hung on did. */
  readonly deleted: number;
  readonly unchanged: number;
  readonly blockCountAfter: number;
}

export interface CompletedRewind {
  readonly status: "completed";
  readonly newEventSequence: number;
  readonly targetSequence: number;
  readonly sourceTipSequence: number;
  readonly stats: RewindStats;
  readonly cascadeDeletedBlocks: number;
  readonly resourcesCarriedForward: number;
  /** Absent when nothing has to be derived anew. */
  readonly derivedStateClearPlan: DerivedStateClearPlan | null;
}

/** Nothing has been written. */
export interface UnconfirmedRewind {
  readonly status: "confirmation-required";
  readonly cascadeInclusiveCount: number;
  readonly previousCount: number;
  readonly targetSequence: number;
  readonly sourceTipSequence: number;
  readonly reason: string;
}

export type RewindOutcome = CompletedRewind | UnconfirmedRewind;
