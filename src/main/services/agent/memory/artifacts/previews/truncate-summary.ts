const MAX_CHARACTERS = 240;

/** One line at most, however long the text. */
export function truncateSummary(text: string | null | undefined, limit = MAX_CHARACTERS): string | null {
  if (!text) return null;
  const trimmed = text.trim();
  return trimmed.length > limit ? `${trimmed.slice(0, limit - 3)}...` : trimmed;
}
