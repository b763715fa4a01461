import { compose, markPatternIn } from "../../../../../shared/search/search-term.ts";
import type { FtsMatches } from "../../../database/queries/find-fts-matches.ts";
import { findPropertyMatches } from "../../../database/queries/find-property-matches.ts";

interface FoundBlock {
  readonly content: string;
  readonly property_text: string;
  readonly metadata: string | null;
}

/** Where a found block holds one of the terms. */
export function findMatchedPlaces(block: FoundBlock, terms: readonly string[]): FtsMatches {
  const matchedColumns = (["content", "property_text"] as const).filter((column) =>
    holdsTerm(block[column], terms),
  );
  const hasPropertyMatch = matchedColumns.includes("property_text");
  return {
    matchedColumns,
    propertyMatches: hasPropertyMatch
      ? findPropertyMatches(block.metadata, (text) => holdsTerm(text, terms))
      : [],
  };
}

export function holdsTerm(stored: string, terms: readonly string[]): boolean {
  const text = compose(stored);
  return terms.some((term) => new RegExp(markPatternIn(text, term), "iu").test(text));
}
