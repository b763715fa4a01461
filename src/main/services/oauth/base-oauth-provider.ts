import { createHash, randomBytes } from "node:crypto";
import type { OAuthStorage } from "./oauth-storage.ts";

/** How one provider knows this application. */
export interface OAuthProviderConfig {
  /** Empty when the application is not registered with the provider. */
  readonly clientId: string;
  readonly clientSecret?: string;
  /** Begins with the provider's `oauthRedirectUri`, where the redirect is caught. */
  readonly redirectUri: string;
}

const RANDOM_BYTES = 32;

/** What the authorisation-code grant with PKCE (RFC 7636) needs whoever the provider is. */
export class BaseOAuthProvider {
  readonly #config: OAuthProviderConfig;
  readonly #storage: OAuthStorage;

  constructor(config: OAuthProviderConfig, storage: OAuthStorage) {
    this.#config = config;
    this.#storage = storage;
  }

  generateState(): string {
    return randomBytes(RANDOM_BYTES).toString("base64url");
  }

  generateCodeVerifier(): string {
    return randomBytes(RANDOM_BYTES).toString("base64url");
  }

  generateCodeChallenge(codeVerifier: string): string {
    return createHash("sha256").update(codeVerifier).digest("base64url");
  }

  getConfig(): OAuthProviderConfig {
    return this.#config;
  }

  getStorage(): OAuthStorage {
    return this.#storage;
  }

  buildQueryString(parameters: Readonly<Record<string, string | readonly string[]>>): string {
    const entries = Object.entries(parameters).map(([name, value]) => [
      name,
      typeof value === "string" ? value : value.join(" "),
    ]);
    return new URLSearchParams(entries).toString();
  }

  /** The last value counts when a parameter is repeated. */
  parseQueryParams(url: string): Record<string, string> {
    return Object.fromEntries(new URL(url).searchParams);
  }
}
