/*
 * Shows a note that opens for each successful command artifact that falls between one question and
 * the next. The artifacts come from the context, and the two times choose the turn.
 */
import { Shrink } from "lucide-react";
import { use } from "react";
import { ArtifactsContext } from "./use-artifacts.ts";

interface SummariesProps {
  /** Milliseconds since the epoch. */
  readonly from: number;
  /** The next question's time. */
  readonly until: number;
}

/** Says where the older messages were summed up for the assistant. */
export function Summaries({ from, until }: SummariesProps) {
  // The start counts and the end doesn't, so a summary written at the very time of the next
  // question appears once, in the later turn. A time that can't be parsed is NaN, fails both
  // comparisons and is left out.
  const written = use(ArtifactsContext).filter(({ kind, status, occurredAt }) => {
    const time = Date.parse(occurredAt);
    return kind === "command" && status === "success" && time >= from && time < until;
  });
  return written.map(({ id, summary }) => (
    <details key={id} className="text-text-tertiary">
      <summary className="flex w-fit items-center gap-2 rounded hover:text-text-primary">
        <Shrink aria-hidden className="size-4" />
        From here on, the assistant reads a summary of what was said before
      </summary>
      {summary && <p className="mt-2 ml-2 border-l-2 border-border-subtle pl-4 select-text">{summary}</p>}
    </details>
  ));
}
