import { staticModelsForProvider } from "../../../../../shared/models/static-models.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { errorTypeOf } from "../../../libs/error-type-of.ts";
import type { ModelFactory } from "../../local-models/language-model.ts";
import type { SecretStore } from "../../secrets/secret-store.ts";
import { getProviderCredential } from "../credentials/get-provider-credential.ts";
import {
  type CloudProviderType,
  credentialScope,
  PROVIDER_CREDENTIALS,
  type ProviderCredential,
} from "../credentials/provider-credentials.ts";
import { CREDENTIAL_INVALID_ERRORS } from "../errors/credential-errors.ts";
import { buildLocalServerProvider, LOCAL_SERVER_KEY, registrationsOf } from "./build-provider.ts";
import { describeLocalGemma } from "./describe-local-gemma.ts";
import type { LocalGemmaConfig } from "./local-provider-options.ts";
import type { LocalServerConnectionConfig } from "./local-server-locator.ts";
import { connectToCloudProvider } from "./provider-instance.ts";
import { ProviderRegistry } from "./provider-registry.ts";

export interface ProviderSetupParts {
  readonly secrets: Pick<SecretStore, "hasSecret" | "retrieveSecret">;
  /** Whether keys can be read without asking the user to unlock anything. */
  readonly isSecureStorageOpen: () => boolean;
  readonly baseUrls: Readonly<Record<CloudProviderType, string>>;
  readonly resolveLocalServerConfig: () => Promise<LocalServerConnectionConfig | undefined>;
  readonly resolveLocalGemmaConfig: () => Promise<LocalGemmaConfig | undefined>;
  readonly createLocalGemmaModelFactory?: (config: LocalGemmaConfig) => ModelFactory | Promise<ModelFactory>;
}

export interface ProviderSetup {
  readonly registry: ProviderRegistry;
  /** Of the providers that failed. */
  readonly errors: ReadonlyMap<string, Error>;
  /** Whether there are keys that can't be read until the user opens the secure storage. */
  readonly hasLockedKeys: boolean;
}

const LOCAL_GEMMA_KEY = "local-gemma";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.providers");

/** Connects to every provider that can be had. One that fails doesn't keep the others back. */
export async function setUpProviders(parts: ProviderSetupParts): Promise<ProviderSetup> {
  const registry = new ProviderRegistry();
  const errors = new Map<string, Error>();
  const attempt = async (providerKey: string, work: () => Promise<void>) => {
    try {
      await work();
    } catch (error) {
      errors.set(providerKey, error instanceof Error ? error : new Error(String(error)));
      logger.warn(`Could not set up provider: ${providerKey}`, { errorType: errorTypeOf(error) });
    }
  };

  const stored = PROVIDER_CREDENTIALS.filter(({ credentialProvider }) =>
    parts.secrets.hasSecret(credentialScope(credentialProvider)),
  );
  const isOpen = parts.isSecureStorageOpen();
  if (isOpen) {
    for (const credential of stored) {
      await attempt(credential.providerId, () => setUpCloudProvider(registry, credential, parts));
    }
  }
  await attempt(LOCAL_SERVER_KEY, () => setUpLocalServer(registry, parts));
  await attempt(LOCAL_GEMMA_KEY, () => setUpLocalGemma(registry, parts));
  return { registry, errors, hasLockedKeys: !isOpen && stored.length > 0 };
}

async function setUpCloudProvider(
  registry: ProviderRegistry,
  { credentialProvider, providerId, type, modelProvider }: ProviderCredential,
  { secrets, baseUrls }: ProviderSetupParts,
): Promise<void> {
  const apiKey = readKey(credentialProvider, type, secrets);
  const instance = await connectToCloudProvider(type, { apiKey, baseURL: baseUrls[type] });
  const models = staticModelsForProvider(modelProvider);
  registry.set(providerId, { id: providerId, type, apiKey, models }, instance);
}

function readKey(
  credentialProvider: string,
  type: CloudProviderType,
  secrets: ProviderSetupParts["secrets"],
): string {
  try {
    return getProviderCredential(credentialProvider, secrets).trim();
  } catch {
    // It is there, and can't be read: only another one helps.
    throw new CREDENTIAL_INVALID_ERRORS[type]();
  }
}

async function setUpLocalServer(
  registry: ProviderRegistry,
  { resolveLocalServerConfig }: ProviderSetupParts,
): Promise<void> {
  const server = await resolveLocalServerConfig();
  if (!server) return;
  for (const registration of registrationsOf(server)) {
    const { config, instance } = await buildLocalServerProvider(registration);
    registry.set(registration.providerKey, config, instance);
  }
}

async function setUpLocalGemma(
  registry: ProviderRegistry,
  { resolveLocalGemmaConfig, createLocalGemmaModelFactory }: ProviderSetupParts,
): Promise<void> {
  const gemma = await resolveLocalGemmaConfig();
  if (!gemma) return;
  if (!createLocalGemmaModelFactory) {
    throw new Error("LOCAL_GEMMA_RUNTIME_ERROR: nothing here can run a local Gemma model");
  }
  const instance = await createLocalGemmaModelFactory(gemma);
  const models = [describeLocalGemma(gemma.modelId)];
  registry.set(LOCAL_GEMMA_KEY, { id: LOCAL_GEMMA_KEY, type: "local-gemma", models }, instance);
}
