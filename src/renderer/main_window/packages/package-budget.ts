/** What a package of the window holds at most. */
export const PACKAGE_BUDGET = {
  /** Passages. */
  maxSources: 1000,
  maxChunkTokens: 6000,
} as const;
