import type { ZodType } from "zod";
import type { SecretStore } from "../secrets/secret-store.ts";
import { isKnownProvider } from "./known-providers.ts";
import {
  type OAuthCredentials,
  OAuthCredentialsSchema,
  type OAuthMetadata,
  OAuthMetadataSchema,
  type OAuthStateData,
  OAuthStateDataSchema,
} from "./oauth-records.ts";
import { parseJsonRecord } from "./parse-json-record.ts";

const PREFIX = "oauth:";
const CREDENTIALS_SUFFIX = ":credentials";

/** What signing in has to remember between two steps or two runs, each record an encrypted secret. */
export class OAuthStorage {
  readonly #secretStore: SecretStore;

  constructor(secretStore: SecretStore) {
    this.#secretStore = secretStore;
  }

  async saveCredentials(provider: string, credentials: OAuthCredentials): Promise<void> {
    const { expiresAt } = credentials;
    await this.#orThrow(`Failed to save credentials for ${provider}:`, () =>
      this.#secretStore.saveSecret(buildCredentialsScope(provider), JSON.stringify(credentials), {
        type: "oauth-credentials",
        service: provider,
        expiresAt: expiresAt ? new Date(expiresAt) : null,
      }),
    );
  }

  /** Also gives credentials whose access token has lapsed: they can be refreshed. */
  async getCredentials(provider: string): Promise<OAuthCredentials | null> {
    return this.#orElse(null, `Failed to retrieve credentials for ${provider}:`, () =>
      this.#read(buildCredentialsScope(provider), OAuthCredentialsSchema),
    );
  }

  /** In whole seconds, and without decrypting anything: nobody is asked to unlock the keyring. */
  async getCredentialsExpiry(provider: string): Promise<number | undefined> {
    return this.#secretStore.getSecretMetadata(buildCredentialsScope(provider))?.expiresAt?.getTime();
  }

  /** Whether reading credentials would have the user asked for a password. */
  isLocked(): Promise<boolean> {
    return this.#secretStore.isKnownToBeLocked();
  }

  async deleteCredentials(provider: string): Promise<true> {
    return this.#orElse(true, `Failed to delete credentials for ${provider}:`, () => {
      this.#secretStore.deleteSecret(buildCredentialsScope(provider));
      return true;
    });
  }

  async hasCredentials(provider: string): Promise<boolean> {
    return this.#orElse(false, `Failed to check credentials for ${provider}:`, () =>
      this.#secretStore.hasSecret(buildCredentialsScope(provider)),
    );
  }

  async saveMetadata(provider: string, metadata: OAuthMetadata): Promise<void> {
    await this.#orThrow(`Failed to save metadata for ${provider}:`, () =>
      this.#secretStore.saveSecret(buildMetadataScope(provider), JSON.stringify(metadata), {
        type: "oauth-metadata",
        service: provider,
      }),
    );
  }

  async getMetadata(provider: string): Promise<OAuthMetadata | null> {
    return this.#orElse(null, `Failed to retrieve metadata for ${provider}:`, () =>
      this.#read(buildMetadataScope(provider), OAuthMetadataSchema),
    );
  }

  async saveState(state: string, data: OAuthStateData, timeToLiveMs: number): Promise<void> {
    await this.#orThrow("Failed to save state [redacted]:", () =>
      this.#secretStore.saveSecret(buildStateScope(state), JSON.stringify(data), {
        type: "oauth-state",
        service: data.provider,
        expiresAt: new Date(Date.now() + timeToLiveMs),
      }),
    );
  }

  async getState(state: string): Promise<OAuthStateData | null> {
    return this.#orElse(null, "Failed to retrieve state [redacted]:", () => {
      const scope = buildStateScope(state);
      return this.#dropExpired(scope) ? null : this.#read(scope, OAuthStateDataSchema);
    });
  }

  async deleteState(state: string): Promise<void> {
    await this.#orElse(false, "Failed to delete state [redacted]:", () =>
      this.#secretStore.deleteSecret(buildStateScope(state)),
    );
  }

  async saveCodeVerifier(state: string, codeVerifier: string, timeToLiveMs: number): Promise<void> {
    await this.#orThrow("Failed to save code verifier for [redacted]:", () =>
      this.#secretStore.saveSecret(buildPkceScope(state), codeVerifier, {
        type: "oauth-pkce",
        service: "oauth",
        expiresAt: new Date(Date.now() + timeToLiveMs),
      }),
    );
  }

  async getCodeVerifier(state: string): Promise<string | null> {
    return this.#orElse(null, "Failed to retrieve code verifier for [redacted]:", () => {
      const scope = buildPkceScope(state);
      return this.#dropExpired(scope) ? null : this.#secretStore.fetchSecret(scope);
    });
  }

  async deleteCodeVerifier(state: string): Promise<void> {
    await this.#orElse(false, "Failed to delete code verifier for [redacted]:", () =>
      this.#secretStore.deleteSecret(buildPkceScope(state)),
    );
  }

  /** The known providers at which the user is signed in. */
  async listProviders(): Promise<string[]> {
    return this.#orElse([], "Failed to list providers:", () => {
      const providers = this.#listScopes()
        .filter((scope) => scope.endsWith(CREDENTIALS_SUFFIX))
        .map((scope) => scope.split(":")[1]!);
      return [...new Set(providers.filter(isKnownProvider))];
    });
  }

  async clearAll(): Promise<void> {
    await this.#orThrow("Failed to clear all OAuth secrets:", async () => {
      for (const scope of this.#listScopes()) this.#secretStore.deleteSecret(scope);
    });
  }

  #listScopes(): string[] {
    return this.#secretStore.listSecretScopes().filter((scope) => scope.startsWith(PREFIX));
  }

  async #read<Result>(scope: string, schema: ZodType<Result>): Promise<Result | null> {
    const text = await this.#secretStore.fetchSecret(scope);
    return text === null ? null : parseJsonRecord(text, schema);
  }

  // The secret store itself also gives what has expired.
  #dropExpired(scope: string): boolean {
    const expiresAt = this.#secretStore.getSecretMetadata(scope)?.expiresAt;
    if (!expiresAt || expiresAt.getTime() >= Date.now()) return false;
    this.#secretStore.deleteSecret(scope);
    return true;
  }

  async #orThrow(failure: string, work: () => Promise<void>): Promise<void> {
    try {
      await work();
    } catch (error) {
      console.error(failure, error);
      throw error;
    }
  }

  async #orElse<Result>(
    fallback: Result,
    failure: string,
    work: () => Result | Promise<Result>,
  ): Promise<Result> {
    try {
      return await work();
    } catch (error) {
      console.error(failure, error);
      return fallback;
    }
  }
}

function buildCredentialsScope(provider: string): string {
  return `${PREFIX}${provider}${CREDENTIALS_SUFFIX}`;
}

function buildMetadataScope(provider: string): string {
  return `${PREFIX}${provider}:metadata`;
}

function buildStateScope(state: string): string {
  return `${PREFIX}state:${state}`;
}

function buildPkceScope(state: string): string {
  return `${PREFIX}pkce:${state}`;
}
