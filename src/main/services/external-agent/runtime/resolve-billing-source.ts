/*
 * Decides which source pays by combining the stated preference, the secret references, two
 * environments and a local sign-in.
 */
import type { BillingSource } from "../../../../../shared/external-agent/external-runtime-status.ts";
import type {
  ProviderInstance,
  ProviderKind,
} from "../../../../../shared/external-agent/provider-instance.ts";

export type RuntimeEnvironment = Readonly<Record<string, string | undefined>>;

export const PROVIDER_KEY_VARIABLES: Readonly<Record<ProviderKind, string>> = {
  codex: "OPENAI_API_KEY",
  claude: "ANTHROPIC_API_KEY",
};

export interface BillingInput extends Pick<ProviderInstance, "providerKind" | "billingPreference"> {
  readonly secretRefs: readonly string[];
  /** Whether somebody is signed in to a subscription on this computer. */
  readonly hasLocalAuth: boolean;
  readonly inheritedEnv: RuntimeEnvironment;
  readonly overlayEnv?: RuntimeEnvironment;
}

/** Who pays for what the program answers. */
export function resolveBillingSource(input: BillingInput): BillingSource {
  const { providerKind, billingPreference, secretRefs, hasLocalAuth, inheritedEnv, overlayEnv } = input;
  const name = PROVIDER_KEY_VARIABLES[providerKind];
  // Part of a reference is enough, in any case: "my-openai_api_key" holds OPENAI_API_KEY once
  // raised to capitals.
  const isInSecrets = secretRefs.some((ref) => ref.toUpperCase().includes(name));
  const isInEnv = Boolean(inheritedEnv[name] || overlayEnv?.[name]);
  // A stored secret is named before an environment key when both exist.
  const ofKey = isInSecrets ? "api_key_secret_ref" : isInEnv ? "api_key_env" : undefined;
  // A sign-in is disregarded here, so without a key the answer is "api_key_billed" even for
  // somebody signed in.
  if (billingPreference === "api_billed") return ofKey ?? "api_key_billed";
  // Either kind of key beside a sign-in is a conflict.
  if (hasLocalAuth) return ofKey ? "billing_conflict" : "subscription_local_auth";
  return ofKey ?? "unknown";
}
