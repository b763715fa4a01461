import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { parseStoredApiKey } from "../../secrets/parse-stored-api-key.ts";
import type { SecretStore } from "../../secrets/secret-store.ts";
import { credentialScope } from "./provider-credentials.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.credentials");

/** No header takes anything else, and the error that says so would quote the key. */
export const isSendableKey = (key: string): boolean => /^[\x20-\x7e]+$/.test(key.trim());

/**
 * The key of a provider on the internet, by its name among the secrets ("gemini", not "google"). Fails while the keyring is
 * locked.
 */
export function getProviderCredential(
  credentialProvider: string,
  secrets: Pick<SecretStore, "retrieveSecret"> = DIContainer.getInstance().resolve(ServiceTokens.SecretStore),
): string {
  const scope = credentialScope(credentialProvider);
  logger.debug(`Fetching credential for provider: ${credentialProvider}`, { scope });
  const stored = secrets.retrieveSecret(scope);
  if (!stored) {
    logger.error(`No credential found for provider: ${credentialProvider}`, { scope });
    throw new Error(
      `Missing API credential for provider '${credentialProvider}'. Please configure your API key in Settings > API Keys.`,
    );
  }
  const key = parseStoredApiKey(stored);
  if (!key || !isSendableKey(key)) {
    throw new Error(`Invalid credential format for provider '${credentialProvider}'`);
  }
  logger.info(
    key === stored
      ? `Retrieved raw credential for provider: ${credentialProvider}`
      : `Successfully retrieved credential for provider: ${credentialProvider}`,
  );
  return key;
}
