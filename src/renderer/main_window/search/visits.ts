import type { VirtualItem } from "@tanstack/react-virtual";
import { findPosition, keepPosition } from "../bridge/kept-positions.ts";
import { isAsLeft } from "../routing/places.ts";

/** What the reader did with the results of a search. */
export interface Selection {
  /** Of the search. */
  readonly name: string;
  /** Where the arrow keys stand. */
  readonly chosenId: string | null;
  readonly previewedId: string | null;
  /** The list is in the order of the joined answer, rather than as the words were found. */
  readonly isJoined: boolean;
  /** Those whose finds are all listed. */
  readonly openedDocuments: ReadonlySet<number>;
}

/** How a list of results was left, for whoever comes back from reading one of them. */
export interface Visit extends Selection {
  readonly offset: number;
  readonly measurements: VirtualItem[];
}

type KeptVisit = Pick<Visit, "chosenId" | "previewedId" | "isJoined" | "offset">;

const KEPT_VISITS = 20;

const visits = new Map<string, Visit>();

/** After a restart, only whoever comes back to the search finds it so. */
export function findVisit(name: string): Visit | undefined {
  const kept = isAsLeft() ? findPosition<KeptVisit>(name) : undefined;
  return visits.get(name) ?? (kept && { ...kept, name, openedDocuments: new Set(), measurements: [] });
}

export function keepVisit(visit: Visit): void {
  visits.delete(visit.name);
  visits.set(visit.name, visit);
  const { name, chosenId, previewedId, isJoined, offset } = visit;
  keepPosition(name, { chosenId, previewedId, isJoined, offset } satisfies KeptVisit);
  if (visits.size > KEPT_VISITS) visits.delete(visits.keys().next().value!);
}
