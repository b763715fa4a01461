const PAGE = 8;

/**
 * Where a key leads in a list that is walked from the field above it. Home and End stay the field's own. Before the
 * first entry stands -1.
 */
export function walkList(
  { key, ctrlKey, metaKey, shiftKey }: KeyboardLike,
  index: number,
  count: number,
): number | null {
  if (count === 0) return null;
  const last = count - 1;
  // Whoever selects doesn't mean all others when the end is reached.
  if (key === "ArrowDown") return index >= last ? (shiftKey ? last : 0) : index + 1;
  if (key === "ArrowUp") return index <= 0 ? (shiftKey ? 0 : last) : index - 1;
  if (key === "PageDown") return Math.min(last, index + PAGE);
  if (key === "PageUp") return Math.max(0, index - PAGE);
  if (key === "Home" && (ctrlKey || metaKey)) return 0;
  if (key === "End" && (ctrlKey || metaKey)) return last;
  return null;
}

type KeyboardLike = Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "shiftKey">;
