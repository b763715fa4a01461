import type { ReadingPlace } from "./document-window.ts";

/** Where documents were left, as long as the window lives: last of all, and at each step of the way through the window. */
const places = new Map<string, ReadingPlace>();

export interface Visit {
  readonly document: string;
  readonly step: string;
  /** The block to which a link led. */
  readonly at: number | undefined;
}

export function beginVisit(database: string, rootId: number, at: number | undefined): Visit {
  return { document: `${database}/${rootId}`, step: window.navigation?.currentEntry?.key ?? "", at };
}

/** Going back leads to where one was, a new link to a block leads to that block. */
export function findReadingPlace(visit: Visit): ReadingPlace | undefined {
  return places.get(keyOf(visit)) ?? (visit.at === undefined ? places.get(visit.document) : undefined);
}

export function keepReadingPlace(visit: Visit, place: ReadingPlace): void {
  places.set(keyOf(visit), place);
  places.set(visit.document, place);
}

const keyOf = ({ document, step, at }: Visit): string => `${document}/${step}/${at ?? ""}`;
