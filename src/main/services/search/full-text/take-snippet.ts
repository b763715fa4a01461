import { shortenAddresses } from "../../../../../shared/reading/shorten-addresses.ts";
import { cutExcerpt } from "../../../../../shared/search/cut-excerpt.ts";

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

/** The part of a text that shows the terms, which are marked in it. */
export function takeSnippet(
  text: string,
  terms: readonly string[],
  { snippetTokens, highlightStart, highlightEnd }: SnippetStyle,
): string {
  const length = snippetTokens * LETTERS_PER_WORD;
  const size = { length, lead: Math.floor(length * LEAD) };
  const shown = text.length > length ? shortenAddresses(text) : text;
  const { pieces, isCutBefore, isCutAfter } = cutExcerpt(shown, terms, size);
  const written = pieces.map((piece) =>
    piece.isMatch ? `${highlightStart}${piece.text}${highlightEnd}` : piece.text,
  );
  return `${isCutBefore ? ELLIPSIS : ""}${written.join("")}${isCutAfter ? ELLIPSIS : ""}`;
}
