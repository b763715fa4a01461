import { parseStoredApiKey } from "../../secrets/parse-stored-api-key.ts";
import type { SecretStore } from "../../secrets/secret-store.ts";
import type { EmbeddingProviderName } from "../providers/embedding-provider.ts";
import { SecureStorageLockedError } from "./secure-storage-locked-error.ts";

type SecretReader = Pick<SecretStore, "retrieveSecret">;

export interface EmbeddingSecretAccess {
  readonly secretStore?: SecretReader | undefined;
  readonly getSecretStore?: (() => SecretReader | undefined) | undefined;
  /** Whether secrets can be read without asking the user to unlock anything. */
  readonly isCloudSecretAccessReady?: (() => boolean) | undefined;
  /** Has secrets readable from now on, where that asks the user nothing. */
  readonly openSilently?: (() => Promise<unknown>) | undefined;
}

const SECRET_NAMES = new Map<EmbeddingProviderName, string>([
  ["gemini", "api-token:gemini"],
  ["openai", "api-token:openai"],
]);

/**
 * The key of a service on the internet. Local models need none. A keyring that is open already is used without a question; a
 * locked one stays locked.
 */
export async function resolveEmbeddingApiKey(
  provider: EmbeddingProviderName,
  { secretStore, getSecretStore, isCloudSecretAccessReady, openSilently }: EmbeddingSecretAccess,
): Promise<string | undefined> {
  const secretName = SECRET_NAMES.get(provider);
  if (!secretName) return undefined;
  await openSilently?.();
  if (isCloudSecretAccessReady?.() !== true) throw new SecureStorageLockedError(provider, secretName);
  const store = secretStore ?? getSecretStore?.();
  if (!store) {
    throw new Error(`SecretStore not available for provider '${provider}' (secret: ${secretName})`);
  }
  const apiKey = parseStoredApiKey(store.retrieveSecret(secretName));
  if (!apiKey) throw new Error(`API key not configured for provider '${provider}' (secret: ${secretName})`);
  return apiKey;
}
