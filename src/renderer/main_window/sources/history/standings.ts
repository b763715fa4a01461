import type { TimelineEvent } from "../../../../main/services/datastore/review/review-records.ts";
import type { Tone } from "../../primitives/badge.tsx";

interface Standing {
  readonly label: string;
  readonly meaning: string;
  readonly tone: Tone;
}

/** What marks an event in the history. Most have no mark. */
export const STANDINGS: Readonly<Record<TimelineEvent["standing"], Standing | undefined>> = {
  current: { label: "Now", meaning: "The source is as it was after this", tone: "success" },
  same: { label: "Same as now", meaning: "The source went back to this state", tone: "neutral" },
  undone: { label: "Taken back", meaning: "The source went back to before this", tone: "neutral" },
  past: undefined,
};

/** Whether the source would change by it. */
export const canReturnTo = ({ standing }: TimelineEvent): boolean =>
  standing === "past" || standing === "undone";
