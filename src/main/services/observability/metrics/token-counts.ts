export const TOKEN_COUNTS = [
  "totalTokens",
  "promptTokens",
  "completionTokens",
  "reasoningTokens",
  "cachedTokens",
] as const;

export type TokenCounts = Readonly<Record<(typeof TOKEN_COUNTS)[number], number>>;

export interface ModelTokens extends TokenCounts {
  readonly model: string | null;
  readonly provider: string | null;
}

export function sumTokens(counts: readonly TokenCounts[]): TokenCounts {
  const sums = TOKEN_COUNTS.map((name) => [name, counts.reduce((sum, each) => sum + each[name], 0)]);
  return Object.fromEntries(sums) as TokenCounts;
}
