import type { ContextPackageBudget } from "./package-requests.ts";

const FEWEST_CHARS = 1200;
const CHARS_PER_TOKEN = 3;

/** How much of a source can get into a package. */
export function maxCharsPerSource({ maxChunkTokens }: Pick<ContextPackageBudget, "maxChunkTokens">): number {
  return Math.max(FEWEST_CHARS, CHARS_PER_TOKEN * maxChunkTokens);
}
