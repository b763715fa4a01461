import { findPosition, keepPosition } from "../../bridge/kept-positions.ts";
import { isAsLeft } from "../../routing/places.ts";
import type { ReadingPlace } from "./document-window.ts";

/** Where documents were left at each step of the way through the window. Where they were left last is kept for longer. */
const places = new Map<string, ReadingPlace>();

export interface Visit {
  readonly document: string;
  readonly step: string;
  /** The block in the document to which a link led. */
  readonly at: number | undefined;
}

export function beginVisit(database: string, rootId: number, at: number | undefined): Visit {
  return {
    document: `${database}/${rootId}`,
    step: window.navigation?.currentEntry?.key ?? "",
    // A link to a note in a notebook names it like this, and means all of it.
    at: at === rootId ? undefined : at,
  };
}

/** Going back leads to where one was, a new link to a block leads to that block. */
export function findReadingPlace(visit: Visit): ReadingPlace | undefined {
  const isLink = visit.at !== undefined && !isAsLeft();
  return places.get(keyOf(visit)) ?? (isLink ? undefined : findPosition(visit.document));
}

export function keepReadingPlace(visit: Visit, place: ReadingPlace): void {
  places.set(keyOf(visit), place);
  keepPosition(visit.document, place);
}

const keyOf = ({ document, step, at }: Visit): string => `${document}/${step}/${at ?? ""}`;
