import { partsOf } from "../../../../shared/search/query-text.ts";
import { isIndexed, isWholeWord } from "../../../../shared/search/search-term.ts";

const OPERATORS: readonly string[] = ["AND", "OR", "NOT"];

export function hasFindableWord(typed: string): boolean {
  return partsOf(typed).some((part) => !OPERATORS.includes(part) && part.replaceAll('"', "").trim() !== "");
}

/**
 * Whether the last word is so short that it may be the beginning of another. Short words are only found where they stand
 * alone, which is seldom what somebody wants who is still typing, and takes long in a large vault.
 */
export function mayGoOn(typed: string): boolean {
  return isWholeWord(/[^\s"]*$/.exec(typed)![0]);
}

/** Quotes and operators say what must be there: who uses them wants nothing else. */
export const saysWhatMustBeThere = (typed: string): boolean =>
  /"|\*(?=\s|$)|(?:^|\s)(?:AND|OR|NOT)(?=\s|$)/.test(typed);

/** Short words are in nearly every text, and don’t tell one from another. */
const TELLING_LENGTH = 5;
const MOST_ALTERNATIVES = 5;

/** Asks for texts that hold some of several words. Nothing where operators or quotes say what must be there. */
export function toAnyWordQuery(typed: string): string | null {
  if (saysWhatMustBeThere(typed)) return null;
  const words = [...new Set(typed.match(/[\p{L}\p{M}\p{N}]+/gu))].filter(isIndexed);
  if (words.length < 2) return null;
  const telling = words.filter(({ length }) => length >= TELLING_LENGTH);
  return (telling.length > 0 ? telling : words)
    .toSorted((one, other) => other.length - one.length)
    .slice(0, MOST_ALTERNATIVES)
    .map((word) => `"${word}"`)
    .join(" OR ");
}
