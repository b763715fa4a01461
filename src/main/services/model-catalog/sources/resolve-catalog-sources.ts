/*
 * Puts together the sources that the catalogue reads its models from. The cloud sources are built
 * once, when the resolver is created, one for each entry of PROVIDER_CREDENTIALS, while the
 * external runtimes are looked up anew at every call of the resolver. The order of the result is
 * fixed: cloud, then local, then external.
 */
import { resolveLegacyModelId, staticModelsForProvider } from "../../../../../shared/models/static-models.ts";
import type { DIContainer } from "../../../core/container/di-container.ts";
import { getProviderCredential } from "../../agent/credentials/get-provider-credential.ts";
import {
  credentialScope,
  PROVIDER_CREDENTIALS,
  type ProviderCredential,
} from "../../agent/credentials/provider-credentials.ts";
import type { SecretStore } from "../../secrets/secret-store.ts";
import type { CatalogSource } from "../catalog-source.ts";
import { createCachedCloudModelLister } from "./cloud-model-lister.ts";
import { enumerateInternalCloudModels } from "./enumerate-internal-cloud-models.ts";
import { resolveExternalRuntimeSources } from "./resolve-external-runtime-sources.ts";

export interface CatalogSourceParts {
  /** Of the models on the user's computer. */
  readonly local: CatalogSource;
  readonly container: Pick<DIContainer, "hasBinding" | "resolve">;
  readonly secrets: Pick<SecretStore, "hasSecret" | "retrieveSecret">;
  /** Whether a key can be read without asking the user to unlock anything. */
  readonly isSecureStorageOpen: () => boolean;
  readonly fetch?: typeof fetch;
}

/** Gives an operation that finds out which sources there are at the moment. */
export function createSourceResolver(parts: CatalogSourceParts): () => Promise<CatalogSource[]> {
  // Built outside the returned function, so that the same listers serve every call; built inside,
  // each call would start with new ones.
  const cloud = PROVIDER_CREDENTIALS.map((credential) => createCloudSource(credential, parts));
  return async () => [...cloud, parts.local, ...(await resolveExternalRuntimeSources(parts.container))];
}

function createCloudSource(
  { credentialProvider, providerId, modelProvider }: ProviderCredential,
  { secrets, isSecureStorageOpen, fetch }: CatalogSourceParts,
): CatalogSource {
  const listLive = createCachedCloudModelLister({
    providerId,
    // A function and not a key, so that a key stored or changed later is found without building
    // the source again.
    getApiKey: () => getProviderCredential(credentialProvider, secrets),
    ...(fetch && { fetch }),
  });
  return {
    label: `internal-cloud:${providerId}`,
    // The storage is checked at each enumeration. While it is closed listLive is undefined and the
    // static models have to do, because the live list needs the key.
    enumerate: () =>
      enumerateInternalCloudModels({
        providerId,
        hasCredential: () => secrets.hasSecret(credentialScope(credentialProvider)),
        // Older names would offer the same models twice.
        listModels: () =>
          staticModelsForProvider(modelProvider).filter(({ id }) => resolveLegacyModelId(id) === id),
        listLive: isSecureStorageOpen() ? listLive : undefined,
      }),
  };
}
