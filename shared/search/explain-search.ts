/** Why a search had to take the text as it stands. */
const REASONS: Readonly<Record<string, string>> = {
  "operators-unsupported:NEAR": "NEAR isn’t understood",
  "operators-unsupported:column-prefix": "^ isn’t understood",
  "operators-unsupported:grouping": "words can’t be grouped by brackets",
  "operators-unsupported:short-prefix": "* needs three letters before it",
  "operators-unsupported:leading-not": "NOT needs something before it to search for",
  "operators-unsupported:adjacent-operators": "two of AND, OR and NOT follow each other",
  "operators-unsupported:negated-prefix": "NOT can’t be combined with *",
  "query-normalized:phrase-fallback": "a quotation mark has no partner",
};

/** Tells where the search differs from what was typed. */
export function explainSearch(query: string, changes: readonly string[]): string[] {
  // The first change that has a reason decides, so several still give one sentence. Codes that
  // `REASONS` lacks, such as `query-normalized:token-sanitized`, become undefined and are passed
  // over.
  const reason = changes.map((change) => REASONS[change]).find(Boolean);
  if (reason) return [`Searched for “${query}” word for word, because ${reason}.`];
  // Only reached without such a reason. The 32 is plain text here: a change of `MOST_TERMS` in
  // `cut-term.ts` doesn't reach it.
  return changes.includes("query-truncated:clause-limit")
    ? ["Searched for the first 32 words only, because more can’t be searched for at once."]
    : [];
}
