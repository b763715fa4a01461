/** The pairs of words that follow each other. However a text is laid out, these stay. */
export function neighboursIn(texts: readonly string[]): ReadonlySet<string> {
  const neighbours = new Set<string>();
  for (const text of texts) {
    let last = "";
    for (const [word] of text.toLowerCase().matchAll(/[\p{L}\p{M}\p{N}]+/gu)) {
      neighbours.add(`${last} ${word}`);
      last = word;
    }
  }
  return neighbours;
}

/** From 0 to 1, how much of a text is in another one. */
export function shareOf(text: ReadonlySet<string>, other: ReadonlySet<string>): number {
  let found = 0;
  for (const neighbours of text) if (other.has(neighbours)) found++;
  return text.size === 0 ? 1 : found / text.size;
}
