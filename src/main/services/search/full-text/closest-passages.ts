/** A passage with what it holds of several words: one bit for each. */
export interface WordsInPassage {
  readonly _id: number;
  readonly words: number;
  /** In milliseconds since the epoch. */
  readonly time: number;
}

export interface ClosestPassages {
  /** What holds most words comes first. */
  readonly passages: readonly WordsInPassage[];
  readonly spreadMs: number;
  readonly latest: number;
}

const MOST_WORDS = 32;

/** Of what an entry holds, the fewest passages with all words that were written closest to each other; none if one is missing. */
export function findClosestPassages(
  held: readonly WordsInPassage[],
  words: number,
): ClosestPassages | undefined {
  const bits = Array.from({ length: MOST_WORDS }, (_, index) => 1 << index).filter((bit) => words & bit);
  const latestOf = new Map<number, number>();
  let closest: { readonly from: number; readonly until: number } | undefined;
  for (const { words: some, time } of held.toSorted((one, other) => one.time - other.time)) {
    for (const bit of bits) if (some & bit) latestOf.set(bit, time);
    if (latestOf.size < bits.length) continue;
    const from = Math.min(...latestOf.values());
    if (!closest || time - from <= closest.until - closest.from) closest = { from, until: time };
  }
  if (!closest) return undefined;
  const { from, until } = closest;
  const near = held.filter(({ time }) => time >= from && time <= until);
  return { passages: chooseFewest(near, words), spreadMs: until - from, latest: until };
}

function chooseFewest(held: readonly WordsInPassage[], words: number): WordsInPassage[] {
  const chosen: WordsInPassage[] = [];
  for (let missing = words; missing !== 0; ) {
    const countNew = (passage: WordsInPassage) => countBits(passage.words & missing);
    const best = held.reduce((most, passage) => (countNew(passage) > countNew(most) ? passage : most));
    chosen.push(best);
    missing &= ~best.words;
  }
  return chosen;
}

export function countBits(bits: number): number {
  let count = 0;
  for (let rest = bits; rest !== 0; rest &= rest - 1) count += 1;
  return count;
}
