import { partsOf } from "../../../../shared/search/query-text.ts";
import { isWholeWord } from "../../../../shared/search/search-term.ts";

/** For whoever finds nothing. */
export const ATTACHED_FILES = "What stands in attached files isn’t searched.";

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

/** A single word or phrase stands in one passage or in none. */
export const hasSeveralParts = (typed: string): boolean => partsOf(typed).length > 1;
