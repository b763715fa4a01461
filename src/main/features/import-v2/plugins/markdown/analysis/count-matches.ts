/** Of names that come from the source. */
export type Counts = Record<string, number>;

export function countMatches(text: string, pattern: RegExp): number {
  return text.match(pattern)?.length ?? 0;
}

/** How often each name occurs, whatever it is: "constructor" is the name of something that every object has. */
export function countEach(names: Iterable<string>): Counts {
  const counts = new Map<string, number>();
  for (const name of names) if (name !== "") counts.set(name, (counts.get(name) ?? 0) + 1);
  return Object.fromEntries(counts);
}

export function sumOf(counts: Counts): number {
  return Object.values(counts).reduce((sum, count) => sum + count, 0);
}
