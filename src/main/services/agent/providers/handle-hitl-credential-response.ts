import { z } from "zod";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { errorTypeOf } from "../../../libs/error-type-of.ts";
import type { SecretStore } from "../../secrets/secret-store.ts";
import { credentialScope, PROVIDER_CREDENTIALS } from "../credentials/provider-credentials.ts";

/** A question that was put to the user, as far as it tells of a missing or refused key. */
const CredentialRequestSchema = z.object({
  metadata: z.object({
    errorNotification: z.object({
      requiresConfigChange: z.literal(true),
      technicalDetails: z
        .object({ metadata: z.object({ providerType: z.string().optional() }).optional() })
        .optional(),
    }),
  }),
});

export interface CredentialAnswer {
  readonly data?: { readonly inputValue?: unknown; readonly userInitiated?: unknown } | undefined;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.credentials");

/**
 * Stores the key that the user has typed where the assistant asked for one, and does nothing for answers to other
 * questions. Fails where the key was not stored, with the reason for the user.
 */
export async function handleHITLCredentialResponse(
  request: unknown,
  { data }: CredentialAnswer,
  getSecretStore: () => Pick<SecretStore, "saveSecret">,
): Promise<void> {
  const asked = CredentialRequestSchema.safeParse(request);
  if (!asked.success) return;
  const { technicalDetails } = asked.data.metadata.errorNotification;
  const providerType = technicalDetails?.metadata?.providerType;
  const apiKey = typeof data?.inputValue === "string" ? data.inputValue.trim() : "";
  if (!providerType || !apiKey) {
    logger.warn("HITL credential response missing provider type or API key", {
      hasProviderType: Boolean(providerType),
      hasApiKey: Boolean(apiKey),
    });
    throw new Error("There was no API key to store. Please add it in Settings > API Keys.");
  }
  if (data?.userInitiated !== true) {
    logger.warn("Rejected HITL credential storage without user-initiated access", { providerType });
    throw new Error("Secure storage access requires a user-initiated action");
  }
  const credential = PROVIDER_CREDENTIALS.find(({ type }) => type === providerType.toLowerCase());
  if (!credential) {
    const knownTypes = PROVIDER_CREDENTIALS.map(({ type }) => type);
    logger.warn("HITL credential response has unrecognized provider type, cannot store", {
      providerType,
      knownTypes,
    });
    throw new Error("It is not clear whose API key this is. Please add it in Settings > API Keys.");
  }
  const scope = credentialScope(credential.credentialProvider);
  try {
    await getSecretStore().saveSecret(scope, apiKey);
  } catch (error) {
    logger.error("Failed to store credential from HITL response", {
      providerType,
      errorType: errorTypeOf(error),
    });
    throw new Error("The API key could not be stored. Please try again in Settings > API Keys.");
  }
  logger.info("Credential stored via HITL response", { providerType, scope });
}
