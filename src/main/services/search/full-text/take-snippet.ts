import { compose, patternOf } from "../../../../../shared/search/search-term.ts";

export interface SnippetStyle {
  /** About how many words to show. */
  readonly snippetTokens: number;
  readonly highlightStart: string;
  readonly highlightEnd: string;
}

const ELLIPSIS = "...";
const LETTERS_PER_WORD = 8;
/** How much of it stands before the first match. */
const LEAD = 0.25;
/** Some writings have no blanks: then the text is cut where it is. */
const LONGEST_WORD = 24;
/** A very long text isn't looked through to its end. */
const COMPARED_MATCHES = 500;

interface TextRange {
  readonly start: number;
  readonly end: number;
  readonly term: number;
}

/** The part of a text that shows most of the terms, which are marked in it. */
export function takeSnippet(
  stored: string,
  terms: readonly string[],
  { snippetTokens, highlightStart, highlightEnd }: SnippetStyle,
): string {
  const text = compose(stored);
  const length = snippetTokens * LETTERS_PER_WORD;
  const matches = findMatches(text, terms);
  const isWhole = text.length <= length;
  const from = isWhole ? 0 : startOfWord(text, findBestStart(matches, length) - Math.floor(length * LEAD));
  const until = isWhole ? text.length : endOfWord(text, from + length);
  let snippet = from > 0 ? ELLIPSIS : "";
  let end = from;
  for (const match of matches) {
    if (match.start < end || match.end > until) continue;
    const found = text.slice(match.start, match.end);
    snippet += `${text.slice(end, match.start)}${highlightStart}${found}${highlightEnd}`;
    end = match.end;
  }
  return `${snippet}${text.slice(end, until)}${until < text.length ? ELLIPSIS : ""}`;
}

function findMatches(text: string, terms: readonly string[]): TextRange[] {
  return terms
    .flatMap((term, index) => findAll(text, term, index))
    .toSorted((one, other) => one.start - other.start || other.end - one.end);
}

function findAll(text: string, term: string, index: number): TextRange[] {
  const ranges: TextRange[] = [];
  for (const { 1: found = "", index: start } of text.matchAll(patternOf(term))) {
    ranges.push({ start, end: start + found.length, term: index });
    if (ranges.length === COMPARED_MATCHES) break;
  }
  return ranges;
}

/** Where the match begins that has most other terms around it. */
function findBestStart(matches: readonly TextRange[], length: number): number {
  let best = { start: 0, terms: 0 };
  for (const [index, { start }] of matches.entries()) {
    const near = new Set<number>();
    for (let next = index; next < matches.length && matches[next]!.end <= start + length; next += 1) {
      near.add(matches[next]!.term);
    }
    if (near.size > best.terms) best = { start, terms: near.size };
  }
  return best.start;
}

function startOfWord(text: string, index: number): number {
  if (index <= 0) return 0;
  const blank = text.slice(index, index + LONGEST_WORD).search(/\s/);
  return blank < 0 ? index : index + blank + 1;
}

function endOfWord(text: string, index: number): number {
  if (index >= text.length) return text.length;
  const blank = text.slice(index - LONGEST_WORD, index).search(/\s\S*$/);
  return blank < 0 ? index : index - LONGEST_WORD + blank;
}
