/** Settings of one user beside the feature flags, by key. */
export type Preferences = Readonly<Record<string, unknown>>;

export const DEFAULT_PREFERENCES: Preferences = {};

/** Paths of programs' input that only the flows which check the chosen file may store. */
export const RESERVED_PREFERENCE_KEYS: readonly string[] = [
  "local-embedding-model-path",
  "local-gemma-model-path",
  "local-gguf-utility-model-path",
];
