import type { ServiceError } from "../service-error.ts";
import type { ErrorClassification } from "./error-classifier.ts";

/** What the caller says about the operation that failed. */
export interface RecoveryContext {
  readonly serviceId: string;
  readonly operation: string;
  readonly attempt: number;
  readonly batchSize?: number;
  readonly metadata?: Readonly<Record<string, unknown>>;
  /** What handlers add for those after them. */
  readonly [field: string]: unknown;
}

/** What the caller is advised to do. */
export type RecoveryAction =
  | { readonly type: "retry" | "skip" | "refresh_credentials" | "configure_credentials" | "switch_provider" }
  | {
      readonly type: "retry_with_backoff";
      readonly strategy: "exponential";
      readonly maxRetries: number;
      readonly baseDelayMs: number;
    }
  | { readonly type: "reduce_batch"; readonly factor: number }
  | { readonly type: "wait_for_quota"; readonly retryAfterMs: number }
  | { readonly type: "abort"; readonly reason: string }
  | {
      readonly type: "notify_user";
      readonly message: string;
      readonly severity: ErrorClassification["severity"];
    };

export interface RecoveryResult {
  readonly handled: boolean;
  readonly action?: RecoveryAction;
  readonly modifiedContext?: Readonly<Record<string, unknown>>;
}

export interface RecoveryHandler {
  readonly name: string;
  /** Lower ones are asked first; 100 unless given. */
  readonly priority?: number;
  matches(error: ServiceError, context: RecoveryContext): boolean;
  handle(error: ServiceError, context: RecoveryContext): Promise<RecoveryResult>;
}
