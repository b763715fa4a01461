const STARTS = "b br c ch d f fl g gr h k l m n p pl r s sh st t tr v w".split(" ");
const VOWELS = "a e i o u ai ea ou".split(" ");
const ENDS = "ck l m n nd ng r s t y".split(" ");
const SYLLABLE_COUNT = STARTS.length * VOWELS.length * ENDS.length;
const VOCABULARY_SIZE = 60_000;

/** Numbers from 0 to 1, the same in every run. */
export function seededRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** Writes texts in which, as in real ones, few words are very common and most are rare. */
export class ZipfText {
  readonly #random: () => number;
  readonly #vocabulary = Array.from({ length: VOCABULARY_SIZE }, (_, rank) => wordOf(rank));

  constructor(random: () => number) {
    this.#random = random;
  }

  words(count: number): string {
    let text = this.#word();
    for (let index = 1; index < count; index += 1) text += ` ${this.#word()}`;
    return text;
  }

  #word(): string {
    return this.#vocabulary[Math.floor(VOCABULARY_SIZE ** this.#random()) - 1] ?? "";
  }
}

/** The word of this rank by frequency, for queries: 0 is in most texts, 50,000 in hardly any. */
export function wordOf(rank: number): string {
  const last = rank % SYLLABLE_COUNT;
  const round = Math.floor(rank / SYLLABLE_COUNT);
  // Rare words begin with any syllable, rather than with the most common ones.
  return (round > 0 ? syllableOf((last + round * 61) % SYLLABLE_COUNT) : "") + syllableOf(last);
}

// The factor has no divisor in common with the count, so that each syllable comes once.
function syllableOf(index: number): string {
  const mixed = (index * 1009) % SYLLABLE_COUNT;
  const start = STARTS[mixed % STARTS.length]!;
  const rest = Math.floor(mixed / STARTS.length);
  return start + VOWELS[rest % VOWELS.length] + ENDS[Math.floor(rest / VOWELS.length)];
}
