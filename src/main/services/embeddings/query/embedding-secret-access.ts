import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { EmbeddingSecretAccess } from "./resolve-embedding-api-key.ts";

/** Looks up the stores at each use: the keyring may be opened long after the start. */
export function embeddingSecretAccess(): EmbeddingSecretAccess {
  return {
    getSecretStore: () => findService(ServiceTokens.SecretStore),
    isCloudSecretAccessReady: () =>
      findService(ServiceTokens.EncryptionService)?.isEncryptionAvailable() ?? false,
    openSilently: async () => findService(ServiceTokens.EncryptionService)?.openSilently(),
  };
}
