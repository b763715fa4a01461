import { AuthenticationError } from "../../../core/errors/authentication-error.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { SECURE_STORAGE_LOCKED } from "../../augmentation/jobs/augmentation-runner.ts";
import type { EmbeddingProviderName } from "../providers/embedding-provider.ts";
import { type EmbeddingSecretAccess, resolveEmbeddingApiKey } from "./resolve-embedding-api-key.ts";

/** For who has to tell a key that the user must enter from one that only has to be unlocked. */
export async function requireEmbeddingApiKey(
  provider: EmbeddingProviderName,
  secrets: EmbeddingSecretAccess,
): Promise<string | undefined> {
  try {
    return await resolveEmbeddingApiKey(provider, secrets);
  } catch (error) {
    if (hasErrorCode(error, SECURE_STORAGE_LOCKED)) throw error;
    throw new AuthenticationError(messageOf(error), "not_configured", error);
  }
}
