import type { BusEvent } from "../bus-event.ts";

export interface BatchStrategy {
  /** Events per batch. */
  readonly maxSize: number;
  /** How long an open batch waits at most; 0 starts no timer. */
  readonly maxWaitMs: number;
  /** What a new event does to the batch: take its place, take the place of its older version, or join. */
  readonly combineStrategy: "replace" | "merge" | "array";
}

export const BATCH_STRATEGIES = {
  notification: { maxSize: 10, maxWaitMs: 500, combineStrategy: "array" },
  "data-update": { maxSize: 1, maxWaitMs: 100, combineStrategy: "merge" },
  coordination: { maxSize: 1, maxWaitMs: 0, combineStrategy: "replace" },
  default: { maxSize: 5, maxWaitMs: 200, combineStrategy: "array" },
} as const satisfies Record<string, BatchStrategy>;

export type BatchCategory = keyof typeof BATCH_STRATEGIES;

const CATEGORIES: ReadonlyMap<string, BatchCategory> = new Map([
  ["notification", "notification"],
  ["data-update", "data-update"],
  ["coordination", "coordination"],
  // What the person looks at or waits for shows at once.
  ["UI", "data-update"],
  ["STATE", "data-update"],
  ["HITL", "coordination"],
]);

export function batchCategory(event: BusEvent): BatchCategory {
  return CATEGORIES.get(event.category) ?? "default";
}

export function isBatchable({ metadata }: BusEvent): boolean {
  return metadata?.batching !== false && metadata?.priority !== "high";
}
