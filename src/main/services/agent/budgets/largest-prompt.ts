import type { ModelInfo } from "../../../../../shared/models/model-info.ts";

// Beyond that llama.cpp drops the beginning, and an answer would have no room either.
const LARGEST_SHARE = 0.9;

/** How many tokens a model gets to read at most. */
export const getLargestPrompt = ({ contextWindow }: Pick<ModelInfo, "contextWindow">): number =>
  Math.floor(contextWindow * LARGEST_SHARE);
