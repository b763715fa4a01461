/** Switches of one user, by name. */
export type FeatureFlags = Readonly<Record<string, boolean>>;

export const DEFAULT_FEATURE_FLAGS: FeatureFlags = {
  "embedding-enabled": false,
  "local-embedding-enabled": false,
  "local-gemma-enabled": false,
  "local-gguf-utility-enabled": false,
  "search-clustering-enabled": true,
  "agent-workspace-enabled": true,
  "terminal-connection-policy-enabled": true,
  "link-previews-enabled": true,
  "mcp-bridge-enabled": true,
};

/** Every known flag: the stored value where there is one, else the default. */
export function mergeWithDefaultFlags(stored?: FeatureFlags | null): FeatureFlags {
  return { ...DEFAULT_FEATURE_FLAGS, ...stored };
}

/** The flags with which a window starts. */
export interface InitialFlagsResponse {
  readonly flags: FeatureFlags;
  /** Whose flags they are. */
  readonly userId: string | null;
  /** False when they are only the defaults. */
  readonly isCached: boolean;
}
