/** So much of a text may stay by chance, or as the headings of a template. */
const HARDLY_ANY = 1 / 4;

/** Whether hardly anything of what an entry said is still there. An edited text mostly begins or ends as before. */
export function isAnotherText(before: readonly string[], now: readonly string[]): boolean {
  const lost = without(before, now);
  const kept = before.join("").length - lost.length + countSameEnds(lost, without(now, before));
  return kept < before.join("").length * HARDLY_ANY;
}

function without(texts: readonly string[], others: readonly string[]): string {
  const known = new Set(others);
  return texts.filter((text) => !known.has(text)).join("");
}

function countSameEnds(one: string, other: string): number {
  const length = Math.min(one.length, other.length);
  let start = 0;
  while (start < length && one[start] === other[start]) start++;
  let end = 0;
  while (end < length - start && one.at(-1 - end) === other.at(-1 - end)) end++;
  return start + end;
}
