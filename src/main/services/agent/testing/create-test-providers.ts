import {
  ProviderManager,
  type ProviderManagerOptions,
  type ProviderManagerParts,
} from "../providers/provider-manager.ts";
import type { ModelServices } from "./model-services.ts";

export const TEST_KEYS: Readonly<Record<string, string>> = {
  "api-token:openai": "sk-openai-1",
  "api-token:gemini": "google-1",
  "api-token:anthropic": "sk-ant-1",
  "api-token:xai": "xai-1",
};

/** A provider manager over stand-ins, with a key for each provider on the internet and a local server beside them. */
export function createTestProviders(
  services: ModelServices,
  {
    keys = TEST_KEYS,
    options = {},
    ...parts
  }: Partial<ProviderManagerParts> & {
    readonly keys?: Readonly<Record<string, string>>;
    readonly options?: ProviderManagerOptions;
  } = {},
): ProviderManager {
  return new ProviderManager(options, {
    secrets: { hasSecret: (scope) => scope in keys, retrieveSecret: (scope) => keys[scope] ?? null },
    isSecureStorageOpen: () => true,
    getFlags: () => undefined,
    getSettings: () => undefined,
    getWorkerPool: () => undefined,
    baseUrls: services.baseUrls,
    environment: { LOCAL_SERVER_BASE_URL: services.baseUrls.local },
    ...parts,
  });
}
