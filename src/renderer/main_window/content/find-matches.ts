import { comparedText } from "../../../../shared/search/compared-text.ts";
import { cutTerm, MOST_TERMS } from "../../../../shared/search/cut-term.ts";
import { anyAccentPatternOf, compose, markPatternOf } from "../../../../shared/search/search-term.ts";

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

/** Spares looking through the rest of a long text. */
export function holdsMatch(text: string, search: string): boolean {
  const pattern = search && patternOf(search);
  return pattern ? text.search(pattern) >= 0 : false;
}

/** What to mark in a text that was found whatever its accents: the words as it spells them. */
export function spellAsIn(text: string, search: string): string {
  if (search !== latestTerms.search) latestTerms = { search, terms: termsOf(search).map(toSpellable) };
  const { terms } = latestTerms;
  const composed = compose(text);
  const spelled = terms.map(({ term, typed, withAnyAccent }) =>
    typed.test(text) ? term : comparedText(withAnyAccent.exec(composed)?.[1] ?? term),
  );
  if (spelled.every((term, index) => term === terms[index]!.term)) return search;
  return spelled.map((term) => (/\s/.test(term) ? `"${term}"` : term)).join(" ");
}

interface SpellableTerm {
  readonly term: string;
  readonly typed: RegExp;
  readonly withAnyAccent: RegExp;
}

const toSpellable = (term: string): SpellableTerm => ({
  term,
  typed: new RegExp(markPatternOf(term), "iu"),
  // One that goes on from its last find would pass over the beginning of the next text.
  withAnyAccent: new RegExp(anyAccentPatternOf(term).source, "iu"),
});

/** All hits of a list were searched for the same. */
let latestTerms: { readonly search: string; readonly terms: readonly SpellableTerm[] } = {
  search: "",
  terms: [],
};

let latest: { readonly search: string; readonly pattern: RegExp | null } = { search: "", pattern: null };

/** All blocks of a document are searched for the same. */
function patternOf(search: string): RegExp | null {
  if (search !== latest.search) {
    const terms = termsOf(search).toSorted((one, other) => other.length - one.length);
    const pattern =
      terms.length > 0 ? new RegExp(terms.map((term) => markPatternOf(term)).join("|"), "giu") : null;
    latest = { search, pattern };
  }
  return latest.pattern;
}

/** The words and "quoted phrases" that a found text holds: neither operators, nor what must not be in it. */
export function termsOf(search: string): string[] {
  const terms = Array.from(search.matchAll(/(\bNOT\s+)?(?:"([^"]+)"|([^\s"()]+))/g)).flatMap(
    ([, isUnwanted, phrase, word]) => {
      const term = comparedText(phrase ?? word!).trim();
      const isOperator = phrase === undefined && /^(?:AND|OR|NOT|NEAR)$/.test(term);
      return isUnwanted || isOperator || term === "" ? [] : [term];
    },
  );
  return terms.slice(0, MOST_TERMS).map((term) => cutTerm(term, terms.length));
}
