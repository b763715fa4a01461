import type { Tiktoken } from "js-tiktoken/lite";

/** What one text may hold. */
export const MAX_TOKENS_PER_INPUT = 8191;

const MAX_TOKENS_PER_REQUEST = 300_000;
const MAX_INPUTS_PER_REQUEST = 2048;

// Counting takes quadratic time in the length of a word, and encoded data looks like one endless word.
const PIECE = /(?:\s{1,50}\S{1,50}(?!\S)){1,100}|\s{1,50}\S{0,50}|\S{1,50}/gu;

let encoding: Promise<Tiktoken> | undefined;

/** Cuts texts that the service would refuse for their length. */
export async function truncateToTokens(texts: readonly string[]): Promise<string[]> {
  const truncated: string[] = [];
  for (const text of texts) {
    truncated.push(maxTokensOf(text) <= MAX_TOKENS_PER_INPUT ? text : (await measure(text)).start);
  }
  return truncated;
}

/** Splits texts into lists, each of which one request can carry. */
export async function splitByTokenBudget(texts: readonly string[]): Promise<string[][]> {
  const isSmall = texts.reduce((sum, text) => sum + maxTokensOf(text), 0) <= MAX_TOKENS_PER_REQUEST;
  const batches: string[][] = [];
  let tokensLeft = 0;
  for (const text of texts) {
    const tokens = isSmall ? 0 : (await measure(text)).tokens;
    const batch = batches.at(-1);
    if (!batch || tokens > tokensLeft || batch.length === MAX_INPUTS_PER_REQUEST) {
      batches.push([text]);
      tokensLeft = MAX_TOKENS_PER_REQUEST - tokens;
    } else {
      batch.push(text);
      tokensLeft -= tokens;
    }
  }
  return batches;
}

/** A token is a byte at least, so most texts need no counting. */
function maxTokensOf(text: string): number {
  return Buffer.byteLength(text);
}

/** How much of a text the limit admits. */
async function measure(text: string): Promise<{ start: string; tokens: number }> {
  encoding ??= loadEncoding();
  const encoder = await encoding;
  let tokens = 0;
  for (const { 0: piece, index } of text.matchAll(PIECE)) {
    const more = encoder.encode(piece, [], []).length;
    if (tokens + more > MAX_TOKENS_PER_INPUT) return { start: text.slice(0, index), tokens };
    tokens += more;
  }
  return { start: text, tokens };
}

async function loadEncoding(): Promise<Tiktoken> {
  const [{ Tiktoken }, { default: ranks }] = await Promise.all([
    import("js-tiktoken/lite"),
    import("js-tiktoken/ranks/cl100k_base"),
  ]);
  return new Tiktoken(ranks);
}
