/*
 * Works out, without starting the program, whether an instance could run a turn, and reports it as
 * a status. The probe gathers the policy, the sign-in found on the computer and the fingerprint of
 * a prepared launch. Policy and sign-in together decide the state, and policy goes first. An API
 * key changes nothing about the state and only adds a warning.
 */
import type {
  ExternalRuntimeStatus,
  RuntimeDiagnostic,
} from "../../../../../../shared/external-agent/external-runtime-status.ts";
import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import { buildRuntimeStatus, type RuntimeStatusInput } from "../../runtime/build-runtime-status.ts";
import { type RuntimeEnvironment, resolveBillingSource } from "../../runtime/resolve-billing-source.ts";
import {
  type ClaudeSubscriptionPolicy,
  ClaudeSubscriptionPolicyGate,
} from "./claude-subscription-policy-gate.ts";
import {
  type ClaudeLocalAuth,
  detectClaudeLocalAuth,
  selectClaudeSignIn,
} from "./detect-claude-local-auth.ts";
import { type ClaudeRuntimeOptions, prepareClaudeLaunch } from "./prepare-claude-launch.ts";

export interface ClaudeProbeOptions extends ClaudeRuntimeOptions {
  readonly policyGate?: ClaudeSubscriptionPolicyGate | undefined;
  /** Looked up on the computer unless it is given. */
  readonly localAuth?: ClaudeLocalAuth | undefined;
}

const KEY_IGNORED: RuntimeDiagnostic = {
  diagnosticCode: "claude_api_key_ignored_for_subscription_runtime",
  recoverable: true,
  nextAction: "remove_anthropic_api_key_or_use_internal_claude_provider",
  detail:
    "The Claude external runtime is subscription-backed in this release; API keys are stripped from the SDK child environment.",
};

const CAPABILITIES = { supportsMcp: true, supportsDynamicTools: true, supportsCancellation: true };

/** Whether the subscription may be used, and who is signed in to it. The program isn't started for it. */
export async function probeClaudeRuntime(
  instance: ProviderInstance,
  options: ClaudeProbeOptions = {},
): Promise<ExternalRuntimeStatus> {
  // The whole options object goes on to prepareClaudeLaunch, which falls back to process.env in
  // the same way, so the sign-in, the key check and the launch all look at one environment.
  const { inheritedEnv = process.env, platform } = options;
  const policyGate = options.policyGate ?? new ClaudeSubscriptionPolicyGate();
  const policy = policyGate.resolve();
  const localAuth =
    options.localAuth ?? (await detectClaudeLocalAuth(selectClaudeSignIn(instance, inheritedEnv), platform));
  // More than a calculation: with a root path this creates the instance's folders and links or
  // removes its credentials file. If that fails, the probe rejects instead of returning a status.
  const { fingerprintMaterial } = await prepareClaudeLaunch(instance, options);
  const billingSource = resolveBillingSource({
    ...instance,
    inheritedEnv,
    overlayEnv: instance.environmentOverlay,
    hasLocalAuth: localAuth.hasLocalSubscriptionAuth,
  });
  return buildRuntimeStatus({
    ...describeReadiness(instance, policy, localAuth),
    billingSource,
    fingerprintMaterial,
    policySource: { ...policy },
    ...(hasApiKey(instance, inheritedEnv) && { warnings: [KEY_IGNORED] }),
  });
}

function describeReadiness(
  { billingPreference }: ProviderInstance,
  policy: ClaudeSubscriptionPolicy,
  { hasLocalSubscriptionAuth, accountLabel }: ClaudeLocalAuth,
): Omit<RuntimeStatusInput, "billingSource" | "fingerprintMaterial"> {
  // Must stay ahead of the sign-in check: a signed-in user whose policy isn't "permitted" gets
  // "policy_disabled", never "ready". With any other billing preference the policy is passed over
  // and the sign-in alone decides.
  if (policy.status !== "permitted" && billingPreference === "subscription") {
    // The default code stands in only where the policy brings none of its own.
    const { status, diagnosticCode = "claude_subscription_policy_disabled", recoverable } = policy;
    const nextAction =
      status === "unknown_needs_refresh"
        ? "refresh_claude_subscription_policy_source"
        : "wait_for_policy_approval";
    return { runtimeState: "policy_disabled", diagnosticCode, recoverable, nextAction };
  }
  if (hasLocalSubscriptionAuth) {
    return { runtimeState: "ready", capabilities: CAPABILITIES, ...(accountLabel && { accountLabel }) };
  }
  return {
    runtimeState: "needs_auth",
    capabilities: CAPABILITIES,
    diagnosticCode: "claude_needs_local_auth",
    nextAction: "run_claude_login",
  };
}

/**
 * References to secrets are judged by their name alone, in any case and at any position, so
 * "team/Anthropic_Api_Key" counts. An empty variable doesn't count as a key.
 */
function hasApiKey({ environmentOverlay, secretRefs }: ProviderInstance, env: RuntimeEnvironment): boolean {
  return Boolean(
    env.ANTHROPIC_API_KEY ||
      environmentOverlay.ANTHROPIC_API_KEY ||
      secretRefs.some((ref) => /anthropic_api_key/i.test(ref)),
  );
}
