/*
 * Shows a link to the tasks with the name of a running export and, once it is known, its share.
 */
import { useStore } from "../bridge/store.ts";
import { formatShare } from "../formats/numbers.ts";
import { Spinner } from "../primitives/spinner.tsx";
import { hrefTo } from "../routing/route.ts";
import { exportRuns } from "./export-runs.ts";

/** What is being exported. Nothing while nothing is. */
export function ExportIndicator() {
  // Runs are kept newest first, so of several running at once the one that began last is shown.
  // The next takes its place when it ends.
  const [run] = useStore(exportRuns).filter(({ state }) => state === "running");
  if (!run) return null;
  return (
    <a
      href={hrefTo("/activity", { show: "tasks" })}
      className="flex h-6 min-w-0 items-center gap-1.5 rounded px-1.5 tabular-nums hover:bg-surface-3 hover:text-text-primary"
    >
      <Spinner className="size-3!" />
      <span className="truncate">Export of “{run.name}”</span>
      {run.percent !== undefined && <span>{formatShare(run.percent / 100)}</span>}
    </a>
  );
}
