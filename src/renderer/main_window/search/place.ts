import type { FtsSearchRequest, FtsSearchResponse } from "../../../../shared/data-grid/data-grid-requests.ts";
import { hasSeveralParts } from "./search-text.ts";
import type { Search } from "./search-vault.ts";

/** From where on finds are asked for. */
export interface Place extends Pick<FtsSearchRequest, "finds"> {
  readonly offset: number;
}

/** What holds all words in one passage is found quickest. */
const PASSAGES: Place = { finds: "passages", offset: 0 };
const OTHER_ENTRIES: Place = { finds: "entries", offset: 0 };
export const NEAR: Place = { finds: "near", offset: 0 };

/** The newest come first among all finds, and a single word stands in one passage or in none. */
export const firstPlace = ({ text, isNewestFirst, isExact }: Search): Place =>
  isNewestFirst || isExact || !hasSeveralParts(text) ? { offset: 0 } : PASSAGES;

export function placeBehind(
  { finds }: Place,
  { nextOffset }: Pick<FtsSearchResponse, "nextOffset">,
): Place | undefined {
  if (nextOffset !== undefined) return { finds, offset: nextOffset };
  return finds === PASSAGES.finds ? OTHER_ENTRIES : undefined;
}

/** Whether no passage is left, and other entries may hold the words. */
export const isSecondStep = (place?: Place): boolean =>
  place !== undefined && place.finds === OTHER_ENTRIES.finds && place.offset === OTHER_ENTRIES.offset;
