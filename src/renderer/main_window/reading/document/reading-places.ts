import { findPosition, keepPosition } from "../../bridge/kept-positions.ts";
import { toDayText } from "../../formats/times.ts";
import { isAsLeft } from "../../routing/places.ts";
import type { ReadingPlace } from "./document-window.ts";

/** Where documents were left at each step of the way through the window. Where they were left last is kept for longer. */
const places = new Map<string, ReadingPlace>();

/** Where to begin at the next visit: none where the text does so by itself, or for the rest of a day only. */
export type NextPlace = (ReadingPlace & { readonly day?: string }) | null;

type KeptPlace = (NonNullable<NextPlace> & Pick<Visit, "at">) | null;

export interface Visit {
  readonly document: string;
  readonly step: string;
  /** The block in the document to which a link led. */
  readonly at: number | undefined;
  /** Another search leads to another place of a long block. */
  readonly search: string | undefined;
}

export function beginVisit(database: string, rootId: number, at?: number, search?: string): Visit {
  return {
    document: `${database}/${rootId}`,
    step: window.navigation?.currentEntry?.key ?? "",
    // A link to a note in a notebook names it like this, and means all of it.
    at: at === rootId ? undefined : at,
    search,
  };
}

/** Going back leads to where one was, a new link to a block leads to that block. */
export function findReadingPlace(visit: Visit): ReadingPlace | undefined {
  const left = findPosition<KeptPlace>(visit.document);
  // A list of finds that is shown as it was left leads to others than the one that was read.
  const isLink = visit.at !== undefined && !(isAsLeft() && left?.at === visit.at);
  const next = isLink ? null : left;
  const isPast = next?.day !== undefined && next.day !== toDayText(Date.now());
  return places.get(keyOf(visit)) ?? (isPast ? undefined : (next ?? undefined));
}

/** Without a place, the next visit leads again to the block that this one was for. */
export function keepReadingPlace(visit: Visit, place: ReadingPlace | null, next: NextPlace = place): void {
  if (place) places.set(keyOf(visit), place);
  else places.delete(keyOf(visit));
  keepPosition(visit.document, next && { ...next, ...(place && { at: visit.at }) });
}

const keyOf = ({ document, step, at, search }: Visit): string => [document, step, at, at && search].join("/");
