/*
 * Tells in advance how a launch would end, without starting anything or needing the user's
 * consent. It puts the same question to `decideExternalLaunch` without and then with consent, and
 * reads from the two answers whether consent is all that is missing.
 */
import type {
  ExternalRuntimeStatus,
  LaunchEligibility,
  ManagedRuntimePreflight,
} from "../../../../../shared/external-agent/external-runtime-status.ts";
import type { ProviderInstance } from "../../../../../shared/external-agent/provider-instance.ts";
import {
  decideExternalLaunch,
  launchBlockDiagnostic,
  type ProcessIsolation,
} from "./decide-external-launch.ts";

export interface LaunchSetting {
  readonly instance: ProviderInstance;
  readonly isolation: ProcessIsolation;
  runPreflight(instance: ProviderInstance): ManagedRuntimePreflight;
}

/** Whether a program could be started now, whatever the user has agreed to so far. */
export function assessLaunchEligibility(
  { runtimeState, diagnostic }: Pick<ExternalRuntimeStatus, "runtimeState" | "diagnostic">,
  { instance, isolation, runPreflight }: LaunchSetting,
): LaunchEligibility {
  // A program that isn't ready is blocked before the preflight runs, and its own diagnostic is
  // passed on.
  if (runtimeState !== "ready") return { state: "blocked", ...(diagnostic && { diagnostic }) };
  const managedRuntimePreflight = runPreflight(instance);
  const { ready: managedRuntimeControlsReady, failedControls } = managedRuntimePreflight;
  const decide = (localRuntimeTrustGranted: boolean) =>
    decideExternalLaunch({ instance, isolation, localRuntimeTrustGranted, managedRuntimeControlsReady });
  if (decide(false).allowed) return { state: "launchable", managedRuntimePreflight };
  // Without consent the answer was no. If it is yes now, asking the user helps; if not, the reason
  // given here is one that consent can't remove.
  const trusted = decide(true);
  return trusted.allowed
    ? {
        state: "requires_first_run_consent",
        diagnostic: launchBlockDiagnostic("local_runtime_trust_required"),
        managedRuntimePreflight,
      }
    : {
        state: "blocked",
        diagnostic: launchBlockDiagnostic(trusted.reason, failedControls),
        managedRuntimePreflight,
      };
}
