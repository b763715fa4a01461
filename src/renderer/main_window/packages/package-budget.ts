import { USUAL_CHUNK_TOKENS } from "../../../../shared/context-packages/max-chars-per-source.ts";

/** What a package of the window holds at most. */
export const PACKAGE_BUDGET = {
  /** Passages. */
  maxSources: 1000,
  maxChunkTokens: USUAL_CHUNK_TOKENS,
} as const;
