import type { ProviderType } from "../../../../../shared/models/model-info.ts";

export interface ProviderCredential {
  /** The provider's name among the stored secrets. */
  readonly credentialProvider: string;
  /** Under which the provider is registered and shown. */
  readonly providerId: CloudProviderType;
  readonly type: CloudProviderType;
  /** The `provider` of its models. */
  readonly modelProvider: CloudProviderType;
}

export type CloudProviderType = Exclude<ProviderType, "local-server" | "ollama-cloud" | "local-gemma">;

/** The providers on the internet, each of which needs a key. */
export const PROVIDER_CREDENTIALS: readonly ProviderCredential[] = [
  { credentialProvider: "openai", providerId: "openai", type: "openai", modelProvider: "openai" },
  { credentialProvider: "gemini", providerId: "google", type: "google", modelProvider: "google" },
  { credentialProvider: "anthropic", providerId: "anthropic", type: "anthropic", modelProvider: "anthropic" },
  { credentialProvider: "xai", providerId: "xai", type: "xai", modelProvider: "xai" },
];

export function credentialScope(credentialProvider: string): string {
  return `api-token:${credentialProvider}`;
}

/** The provider whose key is stored under this scope. Undefined for every other secret. */
export function findCredentialOfScope(scope: string): ProviderCredential | undefined {
  return PROVIDER_CREDENTIALS.find(({ credentialProvider }) => scope === credentialScope(credentialProvider));
}
