import type { ProviderInstance } from "./provider-instance.ts";

/** What is wrong, and what the user can do about it. Codes and actions are in snake_case. */
export interface RuntimeDiagnostic {
  readonly diagnosticCode: string;
  readonly recoverable: boolean;
  readonly nextAction?: string;
  readonly detail?: string;
}

export type BillingSource =
  | "subscription_local_auth"
  | "api_key_secret_ref"
  | "api_key_env"
  | "api_key_billed"
  /** There is a key beside the subscription, and nobody can tell which one would pay. */
  | "billing_conflict"
  | "unknown";

export interface RuntimeCapabilities {
  readonly supportsAppServer: boolean;
  readonly supportsMcp: boolean;
  readonly supportsDynamicTools: boolean;
  readonly supportsCancellation: boolean;
}

/** Whether a program is held to what the application allows it, control by control. */
export interface ManagedRuntimePreflight {
  readonly ready: boolean;
  readonly controls: readonly string[];
  readonly failedControls: readonly string[];
  readonly diagnostic?: RuntimeDiagnostic;
}

export interface LaunchEligibility {
  readonly state: "launchable" | "requires_first_run_consent" | "blocked";
  readonly diagnostic?: RuntimeDiagnostic;
  readonly managedRuntimePreflight?: ManagedRuntimePreflight;
}

/** What was found out about a program the last time. */
export interface ExternalRuntimeStatus {
  readonly runtimeState: "ready" | "needs_auth" | "not_installed" | "failed" | "policy_disabled" | "stopped";
  readonly billingSource: BillingSource;
  /** The account that is signed in, or its kind. */
  readonly accountLabel?: string;
  /** Milliseconds since the epoch. */
  readonly lastProbedAt: number;
  readonly capabilities: RuntimeCapabilities;
  readonly diagnostic?: RuntimeDiagnostic;
  readonly warnings?: readonly RuntimeDiagnostic[];
  /** Why the maker's terms allow the subscription to be used. */
  readonly policySource?: Readonly<Record<string, unknown>>;
  /** Changes with whatever the program is started with. */
  readonly fingerprint: string;
  readonly launchEligibility?: LaunchEligibility;
}

export interface ExternalRuntimeProbe {
  /** Whoever sets environment variables may have put secrets into them. */
  readonly instance: Omit<ProviderInstance, "environmentOverlay">;
  readonly status: ExternalRuntimeStatus;
  /** Whether it may offer other models than those that were listed last. */
  readonly modelsMayHaveChanged: boolean;
}
