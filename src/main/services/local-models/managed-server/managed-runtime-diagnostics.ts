/*
 * Describes what the runtime tells others: its current state and last failure, the outcome of a
 * start, and the events it sends out while it runs.
 */
import type { ManagedRuntimeAuth } from "./create-managed-runtime-security-policy.ts";
import type { ManagedRuntimeResourcePolicyView } from "./to-resource-policy-diagnostics.ts";

/**
 * A usual life goes idle, starting, ready, stopping, idle. A failed runtime can be started again
 * without a shutdown.
 */
export type ManagedRuntimeState = "idle" | "starting" | "ready" | "stopping" | "failed";

export interface ManagedRuntimeFailure {
  readonly reason: string;
  readonly message: string;
  /** What the user can do. */
  readonly remediation: string;
  readonly artifactId?: string | undefined;
  readonly modelId?: string | undefined;
  /** When it happened, before it changed anything. */
  readonly lifecycleState: ManagedRuntimeState;
  readonly elapsedMs?: number | undefined;
  readonly cause?: string | undefined;
  /**
   * After a crash with code 7 this is 7 and `signal` is null; for a process ended by a signal it
   * is the other way round.
   */
  readonly exitCode?: number | null | undefined;
  readonly signal?: NodeJS.Signals | null | undefined;
}

export interface ManagedRuntimeLifecycleTransition {
  readonly from: ManagedRuntimeState;
  readonly to: ManagedRuntimeState;
  readonly reason: string;
  /**
   * Read from the journal's clock, which by default gives milliseconds since the epoch.
   */
  readonly at: number;
  readonly failure?: ManagedRuntimeFailure;
}

/** Holds neither the server's key nor the place of the model. */
export interface ManagedRuntimeDiagnostics {
  readonly state: ManagedRuntimeState;
  readonly artifact?: { readonly artifactId: string; readonly version: string; readonly backend: string };
  readonly resourcePolicy?: ManagedRuntimeResourcePolicyView;
  readonly process?: {
    readonly pid?: number | undefined;
    readonly exitCode?: number | null;
    readonly signal?: NodeJS.Signals | null;
  };
  /**
   * Stays through later transitions, even a successful start, until another failure replaces it;
   * so its presence doesn't mean that the runtime is failing now.
   */
  readonly lastFailure?: ManagedRuntimeFailure;
}

/**
 * Callers must check `ok` before they use the address or the failure. The diagnostics are those at
 * the moment of the answer.
 */
export type ManagedRuntimeStartResult =
  | {
      readonly ok: true;
      readonly baseUrl: string;
      readonly auth: ManagedRuntimeAuth;
      readonly diagnostics: ManagedRuntimeDiagnostics;
    }
  | {
      readonly ok: false;
      readonly failure: ManagedRuntimeFailure;
      readonly diagnostics: ManagedRuntimeDiagnostics;
    };

export type ManagedRuntimeEvent =
  | {
      readonly type: "managed-runtime:lifecycle-transition";
      readonly transition: ManagedRuntimeLifecycleTransition;
    }
  | { readonly type: "managed-runtime:stdout" | "managed-runtime:stderr"; readonly chunk: string };
