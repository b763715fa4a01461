/*
 * Turns one configured instance into a status: it looks for the executable, asks the program who
 * is signed in, and weighs the answer against the way the instance is to be billed. A missing
 * executable ends the probe before a launch is prepared. An error while the program is being asked
 * becomes a status as well. The statuses carry fingerprint material with the executable's path and
 * the way it was found.
 */
import type {
  ExternalRuntimeStatus,
  RuntimeCapabilities,
} from "../../../../../../shared/external-agent/external-runtime-status.ts";
import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import { isRecord } from "../../../../../../shared/values.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { sanitizeErrorText } from "../../../../libs/sanitize-error-text.ts";
import { sanitizeRuntimeEnvironment } from "../../launch/sanitize-runtime-environment.ts";
import { buildRuntimeStatus, type RuntimeStatusInput } from "../../runtime/build-runtime-status.ts";
import { resolveBillingSource } from "../../runtime/resolve-billing-source.ts";
import {
  askCodex,
  type CodexLaunch,
  type CodexRuntimeOptions,
  prepareCodexLaunch,
} from "./open-codex-client.ts";
import { resolveCodexExecutable } from "./resolve-codex-executable.ts";

const NOT_INSTALLED = {
  runtimeState: "not_installed",
  diagnosticCode: "codex_not_installed",
  nextAction: "install_codex_cli",
} as const;
const PROBE_FAILED = {
  runtimeState: "failed",
  diagnosticCode: "codex_probe_failed",
  nextAction: "refresh_status",
} as const;

/** Whether the program is there, and who is signed in to it. */
export async function probeCodexRuntime(
  configured: ProviderInstance,
  options: CodexRuntimeOptions = {},
): Promise<ExternalRuntimeStatus> {
  const { inheritedEnv, processAdapter } = options;
  const executable = await resolveCodexExecutable(configured, { inheritedEnv });
  const { executablePath, source: executableSource, searchedPaths } = executable;
  if (!executable.found) {
    const { fingerprintMaterial } = sanitizeRuntimeEnvironment(configured, { inheritedEnv });
    return buildRuntimeStatus({
      ...NOT_INSTALLED,
      billingSource: "unknown",
      detail: `Codex executable was not found in ${searchedPaths.length} searched location(s).`,
      fingerprintMaterial: { ...fingerprintMaterial, executablePath, executableSource },
    });
  }

  // Stays outside the try: an error in preparing the launch rejects the promise instead of being
  // told as a failed probe.
  const launch = await prepareCodexLaunch(configured, options);
  const fingerprintMaterial = { ...launch.fingerprintMaterial, executablePath, executableSource };
  try {
    const authStatus = await askCodex(executablePath, launch, processAdapter, async (client) => {
      await client.initialize({ experimentalApi: false });
      return client.getAuthStatus();
    });
    return buildRuntimeStatus({ ...describeSignIn(authStatus, launch), fingerprintMaterial });
  } catch (error) {
    const message = messageOf(error);
    // The message decides the case: "spawn codex ENOENT" counts as not installed although the
    // lookup found a file, while "timed out" gives codex_probe_failed.
    return buildRuntimeStatus({
      ...(/ENOENT|not found|spawn/i.test(message) ? NOT_INSTALLED : PROBE_FAILED),
      billingSource: "unknown",
      detail: sanitizeErrorText(message),
      fingerprintMaterial,
    });
  }
}

function describeSignIn(
  authStatus: unknown,
  { instance, env }: CodexLaunch,
): Omit<RuntimeStatusInput, "fingerprintMaterial"> {
  // An answer that isn't a record leaves both fields undefined, which ends as needs_auth.
  const { authMethod, requiresOpenaiAuth } = isRecord(authStatus) ? authStatus : {};
  const accountLabel = typeof authMethod === "string" && authMethod ? authMethod : undefined;
  // Whoever is signed in with a key, of whatever kind, has no subscription.
  const hasLocalAuth = accountLabel !== undefined && !/key/i.test(accountLabel);
  // With the label "chatgpt" hasLocalAuth is true, with "apikey" it is false. The environment is
  // that of the launch, not of this process.
  const billingSource = resolveBillingSource({ ...instance, hasLocalAuth, inheritedEnv: env });
  // Without a label, nothing but an explicit false lifts the need to sign in: a missing
  // requiresOpenaiAuth still asks for it. Any label will do, even that of a key.
  const needsLogin = !accountLabel && requiresOpenaiAuth !== false;
  const capabilities: Partial<RuntimeCapabilities> = {
    supportsAppServer: true,
    supportsDynamicTools: !needsLogin,
    supportsCancellation: true,
  };
  if (needsLogin) {
    return {
      runtimeState: "needs_auth",
      billingSource,
      capabilities,
      diagnosticCode: "codex_needs_login",
      nextAction: "run_codex_login",
    };
  }
  const account = { billingSource, capabilities, ...(accountLabel && { accountLabel }) };
  // A conflict counts as failed but keeps the label and the capabilities, so the account can still
  // be shown.
  if (billingSource !== "billing_conflict") return { runtimeState: "ready", ...account };
  return {
    runtimeState: "failed",
    ...account,
    diagnosticCode: "codex_billing_conflict",
    nextAction: "choose_subscription_or_api_billed",
  };
}
