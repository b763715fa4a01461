const MAX_LENGTH = 60;
const ELLIPSIS = "...";

/** Nothing for a question without words. */
export function titleFromPrompt(prompt: string): string | undefined {
  if (!prompt.trim()) return undefined;
  if (prompt.length <= MAX_LENGTH) return prompt;
  const beginning = prompt.slice(0, MAX_LENGTH - ELLIPSIS.length);
  // No half of a character at the end.
  return beginning.replace(/[\uD800-\uDBFF]$/, "") + ELLIPSIS;
}
