import { tellNoteProperties } from "../../../../../shared/reading/note-properties.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { FtsMatches } from "../../../database/queries/find-fts-matches.ts";
import { TABLE } from "../../../database/vault/schema/vault-indexes.ts";
import { holdsTerm } from "./find-matched-places.ts";
import { takeSnippet } from "./take-snippet.ts";

interface FoundText {
  readonly content: string;
  /** As JSON text. */
  readonly metadata: string | null;
}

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
  block: FoundText,
  places: FtsMatches,
  terms: readonly string[],
  snippetTokens = WORDS,
): Excerpt {
  const style = { snippetTokens, highlightStart: "", highlightEnd: "" };
  const excerpt = takeSnippet(foundTextOf(block, terms), terms, style);
  // Cells are set apart as in the window.
  const beginning = block.metadata?.includes(TABLE) ? excerpt.replaceAll("\t", " | ") : excerpt;
  const { matchedColumns, propertyMatches } = places;
  if (matchedColumns.includes("content") || !matchedColumns.includes("property_text")) {
    return { snippet: beginning, snippetColumn: 0, ...places };
  }
  const properties = propertyMatches
    .slice(0, SHOWN_PROPERTIES)
    .map(({ key, value }) => `${key}: ${takeSnippet(value, terms, style)}`);
  return { snippet: [beginning, ...properties].filter(Boolean).join("\n"), snippetColumn: 1, ...places };
}

/** What to show of a found text: of the properties at the top of a note, those that were found. */
export function foundTextOf({ content, metadata }: FoundText, terms: readonly string[]): string {
  if (!content.startsWith("---")) return content;
  const properties = tellNoteProperties(parseRecord(metadata), (line) => holdsTerm(line, terms));
  return properties.join("\n") || content;
}
