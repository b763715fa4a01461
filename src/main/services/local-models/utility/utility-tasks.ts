import type { UtilityOutputKind } from "./utility-request.ts";

/** The most that a kind of task may take. */
export interface UtilityTaskProfile {
  readonly allowedOutputKinds: readonly UtilityOutputKind[];
  readonly maxInputChars: number;
  readonly maxOutputTokens: number;
  readonly timeoutMs: number;
}

const SHORT_ANSWER = { maxInputChars: 8000, maxOutputTokens: 64, timeoutMs: 60_000 };
const LONG_ANSWER = { maxInputChars: 12_000, maxOutputTokens: 512, timeoutMs: 120_000 };

export const UTILITY_TASKS = {
  classify: { ...SHORT_ANSWER, allowedOutputKinds: ["enum"] },
  route: { ...SHORT_ANSWER, allowedOutputKinds: ["enum"] },
  label: { ...SHORT_ANSWER, allowedOutputKinds: ["enum", "list"] },
  title: { ...SHORT_ANSWER, allowedOutputKinds: ["text"] },
  extract: { ...LONG_ANSWER, allowedOutputKinds: ["json_object", "list"] },
  metadata: { ...LONG_ANSWER, allowedOutputKinds: ["json_object"] },
  summarize: { ...LONG_ANSWER, allowedOutputKinds: ["text"] },
  // As long as its input.
  translate: { maxInputChars: 6000, maxOutputTokens: 2048, timeoutMs: 180_000, allowedOutputKinds: ["text"] },
} as const satisfies Readonly<Record<string, UtilityTaskProfile>>;

export type UtilityTaskKind = keyof typeof UTILITY_TASKS;

export const UTILITY_TASK_KINDS = Object.keys(UTILITY_TASKS) as readonly UtilityTaskKind[];

/** Whatever the model could do: the memory that it takes up grows with its context. */
export const DEFAULT_UTILITY_LIMITS = { maxContextTokens: 4096, maxQueueDepth: 1 };
