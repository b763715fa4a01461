interface TextRange {
  readonly start: number;
  readonly end: number;
}

/** Where a text holds what the user searched for, from front to back. */
export function findMatches(text: string, search: string): TextRange[] {
  const pattern = search && patternOf(search);
  if (!pattern) return [];
  return Array.from(text.matchAll(pattern), ({ 0: found, index }) => ({
    start: index,
    end: index + found.length,
  }));
}

let latest: { readonly search: string; readonly pattern: RegExp | null } = { search: "", pattern: null };

/** All blocks of a document are searched for the same. */
function patternOf(search: string): RegExp | null {
  if (search !== latest.search) {
    const terms = termsOf(search).toSorted((one, other) => other.length - one.length);
    const escaped = terms.map((term) => term.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&").replace(/\s+/g, "\\s+"));
    latest = { search, pattern: escaped.length > 0 ? new RegExp(escaped.join("|"), "giu") : null };
  }
  return latest.pattern;
}

/** The vault's index knows no shorter words: a search passes over them, or "a" would be marked within each word. */
const SHORTEST_WORD = 3;

/** The words and "quoted phrases" that a found text holds: neither operators, nor what must not be in it. */
function termsOf(search: string): string[] {
  return Array.from(search.matchAll(/(\bNOT\s+)?(?:"([^"]+)"|([^\s"()]+))/g)).flatMap(
    ([, isUnwanted, phrase, word]) => {
      const term = phrase?.trim() ?? word!.replace(/\*+$/, "");
      const isOperator = phrase === undefined && /^(?:AND|OR|NOT|NEAR)$/.test(term);
      const isPassedOver = phrase === undefined && [...term].length < SHORTEST_WORD;
      return isUnwanted || isOperator || isPassedOver || term === "" ? [] : [term];
    },
  );
}
