/** A passage with what it holds of several words: one bit for each. */
export interface WordsInPassage {
  readonly _id: number;
  readonly words: number;
  /** In milliseconds since the epoch, 0 where nothing tells. */
  readonly time: number;
  /** Title and people belong to all that an entry holds, whenever it was written. */
  readonly isTitle: boolean;
  /** Not where somebody asks for another time: then it only counts for what else the entry holds. */
  readonly isFind: boolean;
}

export interface ClosestPassages {
  /** What holds most words comes first. */
  readonly passages: readonly WordsInPassage[];
  readonly spreadMs: number;
  readonly latest: number;
}

interface Span {
  readonly from: number;
  readonly until: number;
}

const MOST_WORDS = 32;

/**
 * Of what an entry holds, the fewest passages with all words that were written closest to each other; none if one is
 * missing, or if nothing of it is a find.
 */
export function findClosestPassages(
  held: readonly WordsInPassage[],
  words: number,
): ClosestPassages | undefined {
  const atAnyTime = held.filter(isOfAnyTime);
  const missing = atAnyTime.reduce((rest, passage) => rest & ~passage.words, words);
  const latest = atAnyTime.reduce((time, passage) => Math.max(time, passage.time), 0);
  const span = missing === 0 ? { from: latest, until: latest } : findShortestSpan(held, missing);
  if (!span) return undefined;
  const { from, until } = span;
  const near = held.filter(
    (passage) => isOfAnyTime(passage) || (passage.time >= from && passage.time <= until),
  );
  const chosen = chooseFewest(near, words).filter(({ isFind }) => isFind);
  const passages = chosen.length > 0 ? chosen : findNewest(held);
  return passages.length > 0 ? { passages, spreadMs: until - from, latest: until } : undefined;
}

/** Where the title says it all, whatever somebody wrote below it in the time that is asked for. */
const findNewest = (held: readonly WordsInPassage[]): WordsInPassage[] =>
  held
    .filter(({ isFind }) => isFind)
    .toSorted((one, other) => other.time - one.time)
    .slice(0, 1);

const isOfAnyTime = ({ isTitle, time }: WordsInPassage): boolean => isTitle || time === 0;

/** The latest of the shortest ones in which all words were written. */
function findShortestSpan(held: readonly WordsInPassage[], words: number): Span | undefined {
  const bits = Array.from({ length: MOST_WORDS }, (_, index) => 1 << index).filter((bit) => words & bit);
  const latestOf = new Map<number, number>();
  let shortest: Span | undefined;
  const dated = held.filter((passage) => !isOfAnyTime(passage));
  for (const { words: some, time } of dated.toSorted((one, other) => one.time - other.time)) {
    for (const bit of bits) if (some & bit) latestOf.set(bit, time);
    if (latestOf.size < bits.length) continue;
    const from = Math.min(...latestOf.values());
    if (!shortest || time - from <= shortest.until - shortest.from) shortest = { from, until: time };
  }
  return shortest;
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

function countBits(bits: number): number {
  let count = 0;
  for (let rest = bits; rest !== 0; rest &= rest - 1) count += 1;
  return count;
}
