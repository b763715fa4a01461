import type { FtsMatches } from "../../../database/queries/find-fts-matches.ts";
import { takeSnippet } from "./take-snippet.ts";

export interface Excerpt extends FtsMatches {
  readonly snippet: string;
  /** 0 for the content, 1 where only a property matched. */
  readonly snippetColumn: 0 | 1;
}

const WORDS = 64;
/** What was searched for in a name often stands in several of an entry's properties. */
const SHOWN_PROPERTIES = 3;

/**
 * What tells a model why a text was found. Most of the words that somebody searches for stand in the text, and only where
 * none does, the properties that hold them follow its beginning.
 */
export function takeExcerpt(
  content: string,
  places: FtsMatches,
  terms: readonly string[],
  snippetTokens = WORDS,
): Excerpt {
  const style = { snippetTokens, highlightStart: "", highlightEnd: "" };
  const beginning = takeSnippet(content, terms, style);
  const { matchedColumns, propertyMatches } = places;
  if (matchedColumns.includes("content") || !matchedColumns.includes("property_text")) {
    return { snippet: beginning, snippetColumn: 0, ...places };
  }
  const properties = propertyMatches
    .slice(0, SHOWN_PROPERTIES)
    .map(({ key, value }) => `${key}: ${takeSnippet(value, terms, style)}`);
  return { snippet: [beginning, ...properties].filter(Boolean).join("\n"), snippetColumn: 1, ...places };
}
