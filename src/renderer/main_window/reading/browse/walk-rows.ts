/** Where a key leads in a list of rows. */
export function walkRows(
  { key, ctrlKey, metaKey }: Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey">,
  index: number,
  count: number,
  pageRows: number,
): number | undefined {
  if (count === 0) return undefined;
  const last = count - 1;
  // Ctrl or Cmd takes the arrows to either end; the page keys ignore it.
  const isFar = ctrlKey || metaKey;
  switch (key) {
    case "ArrowDown":
      return isFar ? last : Math.min(index + 1, last);
    case "ArrowUp":
      return isFar ? 0 : Math.max(index - 1, 0);
    case "PageDown":
      // From index 45 of 50 rows, a page of 10 stops at 49.
      return Math.min(index + pageRows, last);
    case "PageUp":
      return Math.max(index - pageRows, 0);
  }
  return undefined;
}
