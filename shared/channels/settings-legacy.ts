/** What the window asks about its user, the global settings and the tokens of outside services. */
export const SettingsLegacyIpcChannel = {
  ACCOUNT_FETCH: "account-fetch",
  SAVE_USER: "save-user",
  SET_ONBOARDING: "user-identity-set-onboarding",
  SAVE_SETTINGS: "save-settings",
  SET_TOKEN: "set-token",
  DELETE_TOKEN: "delete-token",
  /** Answers the token in its masked form. */
  GET_SECURE_TOKEN: "get-secure-token",
  /** Asks the service itself whether it still takes the token. */
  VERIFY_REMOTE_TOKEN: "verify-remote-token",
  /** Has a model's provider try a key that was typed, or else the stored one. Answers a `KeyVerdict`. */
  TRY_MODEL_KEY: "try-model-key",
  GET_TOKEN_METADATA: "get-token-metadata",
  GET_SECURE_STORAGE_STATUS: "secure-storage:get-status",
  PREPARE_SECURE_STORAGE: "secure-storage:prepare-access",
} as const;

export const SettingsLegacyRendererChannel = {
  /** A `SettingsUpdate`. */
  SETTINGS_UPDATED: "settings-updated",
  /** A list of one `TokenMetadata`. */
  TOKEN_CACHE_UPDATED: "token-cache-updated",
} as const;

export interface SettingsUpdate {
  readonly key: string;
  readonly value: unknown;
}

/** What the window may know of a stored token. */
export interface TokenMetadata {
  readonly scope: string;
  readonly createdAt: Date;
  readonly updatedAt: Date;
  readonly expiresAt: Date | null;
  readonly type: string;
  readonly service: string;
  readonly deleted?: true;
}

/** Times are in milliseconds since the epoch. */
export type SecureStorageStatus =
  | { readonly state: "not-attempted" }
  | { readonly state: "ready"; readonly preparedAt: number }
  | { readonly state: "plaintext-fallback-required"; readonly backend: "basic_text"; readonly error: string }
  | { readonly state: "failed"; readonly error: string };
