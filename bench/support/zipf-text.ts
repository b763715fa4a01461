const SYLLABLES = "ba den fo gri ka lin mo nar o pel qui ra sto tu ven wi yo zan che du".split(" ");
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
  let word = "";
  for (let rest = rank + SYLLABLES.length; rest > 0; rest = Math.floor(rest / SYLLABLES.length)) {
    word += SYLLABLES[rest % SYLLABLES.length];
  }
  return word;
}
