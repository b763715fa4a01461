import type { ThreadContextBudget } from "../../../../../shared/observability/thread-context-budget.ts";

/** What a model has read for an answer, in a person's words, with the tokens of each part. Together they are all. */
export function listParts({
  estimated,
  sources,
}: Pick<ThreadContextBudget, "estimated" | "sources">): (readonly [name: string, tokens: number])[] {
  const attached = sources.filter(({ type }) => type === "attachment");
  const parts = [
    ["The question", estimated.userMessageTokens],
    ["Attached", attached.reduce((sum, { tokenEstimate }) => sum + tokenEstimate, 0)],
    ["Found in your sources", estimated.retrievalTokens],
    ["Known of you", estimated.derivedTokens],
    ["Instructions", estimated.systemPromptTokens],
    ["What its tools can do", estimated.toolCatalogTokens],
  ] as const;
  // Of that, summaries are counted by themselves.
  const before = estimated.totalTokens - parts.reduce((sum, [, tokens]) => sum + tokens, 0);
  return [["What was said before", before] as const, ...parts].filter(([, tokens]) => tokens > 0);
}
