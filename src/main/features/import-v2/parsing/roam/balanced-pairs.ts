export interface BalancedPair {
  /** With the signs around it. */
  readonly match: string;
  readonly content: string;
  readonly start: number;
  readonly end: number;
}

export type PairFinder = (from: number) => BalancedPair | undefined;

/** The first pair of "[[" and "]]" at or behind a place, with all pairs inside it. */
export const findBalancedBrackets = (text: string, from: number): BalancedPair | undefined =>
  bracketFinder(text)(from);

/** @uncalled For a single pair. Whoever looks for all of them keeps a finder. */
export const findBalancedParens = (text: string, from: number): BalancedPair | undefined =>
  parenFinder(text)(from);

export const bracketFinder = (text: string): PairFinder => pairFinder(text, "[[", "]]");
export const parenFinder = (text: string): PairFinder => pairFinder(text, "((", "))");

/** Both signs are two characters long. */
function pairFinder(text: string, open: string, close: string): PairFinder {
  let levelEnds: Int32Array | undefined;
  return (from) => {
    const start = text.indexOf(open, from);
    if (start < 0) return undefined;
    levelEnds ??= findLevelEnds(text, open, close);
    const end = levelEnds[start + 2]!;
    if (end === 0) return undefined;
    return { match: text.slice(start, end), content: text.slice(start + 2, end - 2), start, end };
  };
}

/** For each place, where the pair around it ends; 0 when it doesn't. One pass serves all pairs, also those left open. */
function findLevelEnds(text: string, open: string, close: string): Int32Array {
  const ends = new Int32Array(text.length + 2);
  for (let at = text.length - 2; at >= 0; at -= 1) {
    if (text.startsWith(close, at)) {
      ends[at] = at + 2;
    } else if (text.startsWith(open, at)) {
      const innerEnd = ends[at + 2]!;
      ends[at] = innerEnd && ends[innerEnd]!;
    } else {
      ends[at] = ends[at + 1]!;
    }
  }
  return ends;
}
