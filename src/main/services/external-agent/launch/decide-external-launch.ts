/*
 * Decides whether a program may be started, from how it is isolated, how it is set up and paid,
 * what the user has agreed to and whether its controls passed the preflight. The decision is a
 * pure function whose checks run in a fixed order, and the first that applies gives the result.
 * `launchBlockDiagnostic` then turns a reason for blocking into what the user is told to do next.
 */
import type { RuntimeDiagnostic } from "../../../../../shared/external-agent/external-runtime-status.ts";
import type { ProviderInstance } from "../../../../../shared/external-agent/provider-instance.ts";
import { isDevelopmentMode } from "../../../core/platform/is-development-mode.ts";

/** What keeps a program that we start from the rest of the computer. */
export interface ProcessIsolation {
  readonly production: boolean;
  readonly platformConfinementReady: boolean;
  readonly vaultOrAppPrivatePathReachable: boolean;
}

export type LaunchBlockReason =
  "process_confinement_required" | "local_runtime_trust_required" | "managed_runtime_preflight_failed";

/**
 * The reason for an allowed launch is set only where it rests on consent and a passed preflight.
 */
export type LaunchDecision =
  | { readonly allowed: true; readonly reason?: "trusted_managed_runtime" }
  | { readonly allowed: false; readonly reason: LaunchBlockReason };

export interface LaunchQuestion {
  readonly instance: Pick<ProviderInstance, "experimental" | "billingPreference">;
  readonly isolation: ProcessIsolation;
  /** Whether the user has said for this conversation that they trust the program. */
  readonly localRuntimeTrustGranted: boolean;
  readonly managedRuntimeControlsReady: boolean;
}

/** A program that we start runs as the user: nothing confines it to less than what they may open themselves. */
export function describeProcessIsolation(): ProcessIsolation {
  // With these values, a production build allows just one case: an experimental instance paid by
  // subscription, with the user's trust and a passed preflight.
  return {
    production: !isDevelopmentMode(),
    platformConfinementReady: false,
    vaultOrAppPrivatePathReachable: true,
  };
}

export function decideExternalLaunch(question: LaunchQuestion): LaunchDecision {
  const { instance, isolation, localRuntimeTrustGranted, managedRuntimeControlsReady } = question;
  // In development or under confinement, neither consent nor the preflight counts.
  if (!isolation.production || isolation.platformConfinementReady) return { allowed: true };
  if (!instance.experimental) return { allowed: false, reason: "process_confinement_required" };
  if (!isolation.vaultOrAppPrivatePathReachable) return { allowed: true };
  // Consent can't make up for this: an instance paid by key stays blocked while private paths can
  // be reached.
  if (instance.billingPreference !== "subscription") {
    return { allowed: false, reason: "process_confinement_required" };
  }
  // Comes before the preflight, so when both are missing the reason is the missing trust. Whoever
  // needs to know about the preflight has to ask again with trust granted.
  if (!localRuntimeTrustGranted) return { allowed: false, reason: "local_runtime_trust_required" };
  return managedRuntimeControlsReady
    ? { allowed: true, reason: "trusted_managed_runtime" }
    : { allowed: false, reason: "managed_runtime_preflight_failed" };
}

export function launchBlockDiagnostic(
  reason: LaunchBlockReason,
  failedControls: readonly string[] = [],
): RuntimeDiagnostic {
  // Only missing trust is recoverable, as the user can grant it on the spot. The failed controls
  // appear in the detail of a failed preflight and are ignored for the other reasons.
  switch (reason) {
    case "local_runtime_trust_required":
      return {
        diagnosticCode: "external_runtime_local_trust_required",
        recoverable: true,
        nextAction: "approve_first_run_external_runtime_trust",
      };
    case "managed_runtime_preflight_failed":
      return {
        diagnosticCode: "external_runtime_managed_preflight_failed",
        recoverable: false,
        nextAction: "update_external_runtime_configuration",
        ...(failedControls.length > 0 && { detail: failedControls.join(",") }),
      };
    case "process_confinement_required":
      return {
        diagnosticCode: "external_runtime_process_confinement_required",
        recoverable: false,
        nextAction: "enable_platform_process_confinement",
      };
  }
}
