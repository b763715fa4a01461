import { useStore } from "../bridge/store.ts";
import { formatShare } from "../formats/numbers.ts";
import { Popover } from "../primitives/popover.tsx";
import { Spinner } from "../primitives/spinner.tsx";
import { hrefTo } from "../routing/route.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { ActiveImport } from "./active-import.tsx";
import type { ImportRun } from "./import-run.ts";
import { runStore } from "./import-runs.ts";
import { listActive } from "./list-runs.ts";
import { useImportCommands } from "./use-import-commands.ts";

/** What is being imported, in a few words. Nothing while nothing is. */
export function ImportIndicator() {
  const active = listActive(useStore(runStore));
  useImportCommands(active);
  if (active.length === 0) return null;
  return (
    <Popover
      label="Imports"
      side="top"
      className="w-96 max-w-[calc(100vw-1rem)]"
      trigger={
        <button
          type="button"
          className="flex h-6 min-w-0 items-center gap-1.5 rounded px-1.5 tabular-nums hover:bg-surface-3 hover:text-text-primary"
        >
          <Spinner className="size-3!" />
          <span className="truncate">{summarize(active)}</span>
        </button>
      }
    >
      <ul className="flex flex-col gap-4 p-1">
        {active.map((run) => (
          <ActiveImport key={run.importId} run={run} />
        ))}
      </ul>
      <a
        href={hrefTo("/imports")}
        className="mt-3 ml-1 inline-block rounded text-text-link underline-offset-2 hover:underline"
      >
        All imports
      </a>
    </Popover>
  );
}

/** "Letters 43%, 2 waiting". */
function summarize(active: readonly ImportRun[]): string {
  const running = active.filter(({ state }) => state === "running");
  const waitingCount = active.length - running.length;
  const nameOf = ({ datastoreName, datasourceName }: ImportRun) =>
    datastoreName || kindOf(datasourceName).name;
  const shares = running.map((run) => `${nameOf(run)} ${formatShare(Math.floor(run.progress ?? 0) / 100)}`);
  return [...shares, ...(waitingCount > 0 ? [`${waitingCount} waiting`] : [])].join(", ");
}
