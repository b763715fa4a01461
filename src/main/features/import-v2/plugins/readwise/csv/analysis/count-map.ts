/** How often each label comes up, in the order in which they first do. */
export type CountMap = Record<string, number>;

export function addCount(counts: CountMap, label: string, count = 1): void {
  counts[label] = (counts[label] ?? 0) + count;
}

export function countEach(labels: Iterable<string>): CountMap {
  const counts = emptyCounts();
  for (const label of labels) addCount(counts, label);
  return counts;
}

export function addCountMaps(one: CountMap, other: CountMap): CountMap {
  const sum = emptyCounts();
  for (const [label, count] of [...Object.entries(one), ...Object.entries(other)]) {
    addCount(sum, label, count);
  }
  return sum;
}

export const sumOf = (counts: CountMap): number =>
  Object.values(counts).reduce((total, count) => total + count, 0);

/** A tag may be called "constructor". */
const emptyCounts = (): CountMap => Object.create(null) as CountMap;
