import type { ContextPackageBudget } from "./package-requests.ts";

/** Imports cut long texts into pieces of 20,000 characters, each of which is a source. None of them may lose its end. */
export const USUAL_CHUNK_TOKENS = 7000;

const FEWEST_CHARS = 1200;
const CHARS_PER_TOKEN = 3;

/** How much of a source can get into a package. */
export function maxCharsPerSource({ maxChunkTokens }: Pick<ContextPackageBudget, "maxChunkTokens">): number {
  return Math.max(FEWEST_CHARS, CHARS_PER_TOKEN * maxChunkTokens);
}
