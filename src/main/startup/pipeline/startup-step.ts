import { ErrorSeverity } from "./error-severity.ts";
import type { StartupContext } from "./startup-context.ts";

export interface StartupStepConfig {
  /** Shown as progress once the step is done. */
  readonly displayName: string;
  /** Allowed to each attempt. */
  readonly timeoutMs: number;
  readonly retryable: boolean;
  /** After the first attempt; three attempts in all are the most. */
  readonly maxRetries: number;
  readonly severity: ErrorSeverity;
  /** Ids of the steps that must be done before this one when steps run side by side. */
  readonly dependencies: readonly string[];
  /** The step's share of the progress. */
  readonly weight: number;
}

/**
 * One named part of the application's start. Its class declares what it needs once, as
 * `static readonly config: Partial<StartupStepConfig>`.
 */
export interface StartupStep {
  /** In kebab-case, unique among the steps. */
  readonly id: string;
  /** What the step needs from outside the start. The wait counts neither as its time nor as its failure. */
  whenPossible?(): Promise<void>;
  run(context: StartupContext): Promise<void>;
}

export const DEFAULT_STEP_CONFIG: StartupStepConfig = {
  displayName: "Initializing...",
  timeoutMs: 30_000,
  retryable: false,
  maxRetries: 0,
  severity: ErrorSeverity.FATAL,
  dependencies: [],
  weight: 1,
};
