/*
 * Renders a button that sums up the active imports and opens a popover with their list. The active
 * runs and the latest end are both derived from the run store on each render, then passed to the
 * summary. An end is shown only for a while: a timer moves the time that ends are compared with,
 * and that render drops it.
 */
import { useEffect, useState } from "react";
import { useStore } from "../bridge/store.ts";
import { formatCount, formatShare } from "../formats/numbers.ts";
import { Popover } from "../primitives/popover.tsx";
import { Spinner } from "../primitives/spinner.tsx";
import { hrefTo } from "../routing/route.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { ActiveImports } from "./active-imports.tsx";
import type { ImportRun } from "./import-run.ts";
import { runStore } from "./import-runs.ts";
import { listActive } from "./list-runs.ts";
import type { ImportRuns } from "./reduce-runs.ts";
import { useImportCommands } from "./use-import-commands.ts";

/**
 * Counted from the render that first sees the end, not from the end itself.
 */
const END_SHOWN_MS = 4_000;

/** What is being imported, in a few words. Nothing while nothing is. */
export function ImportIndicator() {
  const runs = useStore(runStore);
  const active = listActive(runs);
  const ended = useLatestEnd(runs);
  useImportCommands(active);
  const [isOpen, setOpen] = useState(false);
  // An open popover keeps the button mounted, or it would vanish under the reader when the last
  // import ends.
  if (active.length === 0 && !ended && !isOpen) return null;
  return (
    <Popover
      label="Imports"
      side="top"
      open={isOpen}
      onOpenChange={setOpen}
      className="w-96 max-w-[calc(100vw-1rem)]"
      trigger={
        <button
          type="button"
          className="flex h-6 min-w-0 items-center gap-1.5 rounded px-1.5 tabular-nums hover:bg-surface-3 hover:text-text-primary"
        >
          {active.length > 0 && <Spinner className="size-3!" />}
          <Summary active={active} ended={ended} />
        </button>
      }
    >
      <header className="mb-3 flex items-baseline justify-between px-1">
        <h2 className="font-semibold">Imports</h2>
        <a href={hrefTo("/imports")} className="rounded text-text-link underline-offset-2 hover:underline">
          Show all
        </a>
      </header>
      {active.length === 0 && <p className="px-1 pb-1 text-text-secondary">Nothing is being imported.</p>}
      <ul className="flex flex-col gap-4 px-1 pb-1">
        <ActiveImports active={active} />
      </ul>
    </Popover>
  );
}

/** For a moment, so that a share of the work isn't the last that one reads of it. Nothing once another one was cancelled. */
function useLatestEnd(runs: ImportRuns): ImportRun | undefined {
  // Not the current time but that of mounting or of the last timer. Runs that ended before it are
  // left out, so old ends don't show up when the window loads.
  const [now, setNow] = useState(Date.now);
  // A run without an end counts as 0 and drops out here, which is why the sort can rely on
  // endedAt.
  const [latest] = runs
    .filter(({ endedAt = 0 }) => endedAt > now)
    .toSorted((one, other) => other.endedAt! - one.endedAt!);
  // A newer end starts the wait again. With ends at 12,000 and 14,000 the timer fires at about
  // 18,000, and as both are then before now, both go at once.
  useEffect(() => {
    if (!latest) return;
    const timer = setTimeout(() => setNow(Date.now()), END_SHOWN_MS);
    return () => clearTimeout(timer);
  }, [latest]);
  // Checked after the sorting, so a failed latest run also hides a completed one before it.
  return latest?.state === "completed" ? latest : undefined;
}

interface SummaryProps {
  readonly active: readonly ImportRun[];
  readonly ended: ImportRun | undefined;
}

/** "Letters 43% and 2 more". */
function Summary({ active: [first, ...others], ended }: SummaryProps) {
  if (!first) {
    // Also reached without an ended run, when the popover is still open after the end has faded.
    if (!ended?.datastoreName) return <span className="truncate">Imports are done</span>;
    const { removed = 0 } = ended.outcome?.entries ?? {};
    // However long the name is, the number has to be seen.
    return (
      <span className="truncate">
        <span className="inline-block max-w-56 truncate align-bottom">{ended.datastoreName}</span> is up to
        date{removed > 0 && `: ${formatCount(removed)} removed`}
      </span>
    );
  }
  const { datastoreName, datasourceName, state, progress = 0 } = first;
  // Progress is cut to whole percents, so 99.7 is passed on as 0.99 and an unfinished import
  // doesn't read as done.
  return (
    <>
      <span className="max-w-56 truncate">{datastoreName || kindOf(datasourceName).name}</span>
      {state === "running" && <span>{formatShare(Math.floor(progress) / 100)}</span>}
      {others.length > 0 && <span className="whitespace-nowrap">and {others.length} more</span>}
    </>
  );
}
