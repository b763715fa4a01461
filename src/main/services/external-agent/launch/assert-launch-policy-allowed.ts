/*
 * Turns the launch decision into an exception, for callers that are about to start a program. It
 * runs the preflight, asks `decideExternalLaunch` with the user's actual consent, and returns
 * silently if the launch is allowed. Otherwise it logs the circumstances and throws.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { LaunchSetting } from "./assess-launch-eligibility.ts";
import { decideExternalLaunch } from "./decide-external-launch.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.external-agent");

/** Throws where a program may not be started with what the user has agreed to. */
export function assertLaunchPolicyAllowed(
  { instance, isolation, runPreflight }: LaunchSetting,
  localRuntimeTrustGranted: boolean,
): void {
  const { ready: managedRuntimeControlsReady, failedControls } = runPreflight(instance);
  const trust = { localRuntimeTrustGranted, managedRuntimeControlsReady };
  const decision = decideExternalLaunch({ instance, isolation, ...trust });
  if (decision.allowed) return;
  const { id: instanceId, providerKind, experimental, billingPreference } = instance;
  const { reason } = decision;
  logger.warn("External runtime diagnostic", {
    kind: "launch_policy",
    instanceId,
    providerKind,
    reason,
    experimental,
    billingPreference,
    ...trust,
    failedControls,
  });
  // The preflight runs before the decision, so failed controls are named even when the reason is
  // another one. Two of them, `a` and `b`, give " (a,b)".
  const controls = failedControls.length > 0 ? ` (${failedControls.join(",")})` : "";
  throw new Error(`External runtime process isolation policy blocked ${providerKind}: ${reason}${controls}`);
}
