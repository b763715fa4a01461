/*
 * Describes jobs that sum up or translate entries: whether one is under way, and what came of one
 * that has ended. A job that completed and kept all its entries tells their number and how long it
 * took. Any other gets a note, joined from the sentences that apply to it, and no such text.
 */
import { Languages } from "lucide-react";
import { DERIVED_TEXTS_SOURCE } from "../../../../../shared/augmentation/derived-sources.ts";
import type { TextJob } from "../../../../../shared/augmentation/entry-texts.ts";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { countOf, formatCount } from "../../formats/numbers.ts";
import { formatDuration } from "../../formats/times.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { hrefTo } from "../../routing/route.ts";
import type { Happening } from "../timeline.tsx";

export const TEXT_TASK_NAMES: Readonly<Record<TextJob["task"], string>> = {
  summarize: "Summing up entries",
  translate: "Translating entries",
};

/**
 * A job that is stopping has not ended yet, so it still counts.
 */
export const isUnderWay = ({ state }: TextJob): boolean => state === "working" || state === "stopping";

/** One that has ended: what has come of it, and where that is. */
export function describeTextJob(job: TextJob, datastores: readonly UiDatastore[] = []): Happening {
  // Without an end the start takes its place, which makes the duration 0.
  const { jobId, task, state, kept, total, startedAt, endedAt = startedAt, reason } = job;
  // Kept texts are found by the fixed name of their source. There is no link if nothing was kept
  // or the source is not in the list.
  const source = kept > 0 && datastores.find(({ name }) => name === DERIVED_TEXTS_SOURCE);
  const isWhole = state === "completed" && kept === total;
  // In the note the reason gets a full stop unless it ends in one or in a question mark, so that
  // the next sentence can follow.
  return {
    key: jobId,
    time: startedAt,
    icon: Languages,
    subject: TEXT_TASK_NAMES[task],
    text: isWhole ? `${countOf(kept, "entry", "entries")} · ${formatDuration(endedAt - startedAt)}` : "",
    ...(!isWhole && {
      note: [
        state === "interrupted" && "Kestrune was closed before it was done.",
        reason && explainBriefly(new Error(reason)).replace(/[^.?]$/, "$&."),
        tellKept(kept, total),
        state === "interrupted" && "It doesn’t go on by itself.",
      ]
        .filter(Boolean)
        .join(" "),
    }),
    ...(source && { href: hrefTo(`/browse/${source._id}`) }),
  };
}

function tellKept(kept: number, total: number): string {
  if (kept === 0) return "Nothing was kept.";
  return `${formatCount(kept)} of ${formatCount(total)} ${kept === 1 ? "was" : "were"} kept.`;
}
