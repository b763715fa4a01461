/*
 * Works out in JavaScript, once the row is read, which indexed columns and which single properties
 * hold a term.
 */
import { findPropertyMatches, type PropertyMatch } from "./find-property-matches.ts";

const INDEXED_COLUMNS = ["content", "property_text"] as const;

export interface FtsMatches {
  readonly matchedColumns: readonly (typeof INDEXED_COLUMNS)[number][];
  readonly propertyMatches: readonly PropertyMatch[];
}

/** Where a block contains one of the terms, which are in lower case. */
export function findFtsMatches(
  block: Readonly<Record<string, unknown>>,
  terms: readonly string[],
): FtsMatches {
  const matchedColumns = INDEXED_COLUMNS.filter((column) => {
    const text = block[column];
    return typeof text === "string" && containsAny(text, terms);
  });
  // A row found by its content alone skips the walk through its metadata.
  const hasPropertyMatch = matchedColumns.includes("property_text");
  return {
    matchedColumns,
    propertyMatches: hasPropertyMatch
      ? findPropertyMatches(block.metadata, (text) => containsAny(text, terms))
      : [],
  };
}

/**
 * Finds a term inside longer words too, "cat" in "Cats". The text is lowered here, the terms must
 * be already.
 */
function containsAny(text: string, terms: readonly string[]): boolean {
  const small = text.toLowerCase();
  return terms.some((term) => small.includes(term));
}
