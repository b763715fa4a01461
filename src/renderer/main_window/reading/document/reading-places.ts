import { findPosition, keepPosition } from "../../bridge/kept-positions.ts";
import { toDayText } from "../../formats/times.ts";
import { isAsLeft } from "../../routing/places.ts";
import type { ReadingPlace } from "./document-window.ts";

/** Where documents were left at each step of the way through the window. Where they were left last is kept for longer. */
const places = new Map<string, ReadingPlace>();

/** Where to begin at the next visit: none where the text does so by itself, or for the rest of a day only. */
export type NextPlace = (ReadingPlace & { readonly day?: string }) | null;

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
  const next = isLink ? null : findPosition<NextPlace>(visit.document);
  const isPast = next?.day !== undefined && next.day !== toDayText(Date.now());
  return places.get(keyOf(visit)) ?? (isPast ? undefined : (next ?? undefined));
}

export function keepReadingPlace(visit: Visit, place: ReadingPlace, next: NextPlace = place): void {
  places.set(keyOf(visit), place);
  keepPosition(visit.document, next);
}

const keyOf = ({ document, step, at }: Visit): string => `${document}/${step}/${at ?? ""}`;
