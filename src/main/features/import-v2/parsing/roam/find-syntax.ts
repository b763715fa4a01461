/** A piece of a text, and what takes its place. */
export interface FoundSyntax<Result> {
  readonly start: number;
  readonly end: number;
  readonly result: Result;
}

/** What takes the place of a piece of text; undefined when it means itself. */
type Build<Result> = (match: string, ...groups: string[]) => Result | undefined;

export type SyntaxFinder<Result> = (text: string) => FoundSyntax<Result>[];

/** The pattern has to be global. */
export function patternFinder<Result>(pattern: RegExp, build: Build<Result>): SyntaxFinder<Result> {
  return (text) => {
    const found: FoundSyntax<Result>[] = [];
    pattern.lastIndex = 0;
    for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
      const result = build(...(match as unknown as [string]));
      if (result === undefined) pattern.lastIndex = match.index + 1;
      else found.push({ start: match.index, end: pattern.lastIndex, result });
    }
    return found;
  };
}

export interface Enclosure {
  readonly open: string;
  readonly close: string;
  /** Finds the closing signs, and whatever may not stand before them. */
  readonly end: RegExp;
}

/** Finds text between signs. A pattern would read the rest of the text for each opening that nothing closes. */
export function enclosureFinder<Result>(
  { open, close, end }: Enclosure,
  build: Build<Result>,
): SyntaxFinder<Result> {
  return (text) => {
    const found: FoundSyntax<Result>[] = [];
    const findEnd = forwardSearch(text, end);
    let start = text.indexOf(open);
    while (start >= 0) {
      const innerEnd = findEnd(start + open.length);
      if (innerEnd === text.length) break;
      const after = innerEnd + close.length;
      const inner = text.slice(start + open.length, innerEnd);
      const result =
        inner && text.startsWith(close, innerEnd) ? build(text.slice(start, after), inner) : undefined;
      if (result !== undefined) found.push({ start, end: after, result });
      start = text.indexOf(open, result === undefined ? start + 1 : after);
    }
    return found;
  };
}

/** Where the pattern matches next, for places in ascending order; the length of the text when it doesn't any more. */
export function forwardSearch(text: string, pattern: RegExp): (from: number) => number {
  let place = -1;
  return (from) => {
    if (place < from) {
      pattern.lastIndex = from;
      place = pattern.exec(text)?.index ?? text.length;
    }
    return place;
  };
}
