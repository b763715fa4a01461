import type { ProviderInstance } from "../../../../../shared/external-agent/provider-instance.ts";
import { parseStoredApiKey } from "../../secrets/parse-stored-api-key.ts";
import type { SecretStore } from "../../secrets/secret-store.ts";
import { PROVIDER_KEY_VARIABLES, type RuntimeEnvironment } from "../runtime/resolve-billing-source.ts";

/** The environment with the key that the instance names in the secret store, for programs that are paid by key. */
export async function addStoredKey(
  { providerKind, billingPreference, secretRefs }: ProviderInstance,
  env: RuntimeEnvironment,
  secrets: Pick<SecretStore, "fetchSecret">,
): Promise<RuntimeEnvironment> {
  const variable = PROVIDER_KEY_VARIABLES[providerKind];
  const scope = secretRefs.find((ref) => ref.toUpperCase().includes(variable));
  if (billingPreference !== "api_billed" || !scope) return env;
  const key = parseStoredApiKey(await secrets.fetchSecret(scope));
  return key ? { ...env, [variable]: key } : env;
}
