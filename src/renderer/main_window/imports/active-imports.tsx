import { useState } from "react";
import { formatCount } from "../formats/numbers.ts";
import { Button } from "../primitives/button.tsx";
import { ActiveImport } from "./active-import.tsx";
import { cancelImport } from "./cancel-import.ts";
import type { ImportRun } from "./import-run.ts";

/** Of a long queue, only its beginning is of interest. */
const SHOWN_AT_FIRST = 5;

/** What runs and waits, in the order of its turn. */
export function ActiveImports({ active }: { active: readonly ImportRun[] }) {
  const [isWhole, setWhole] = useState(false);
  const isLong = active.length > SHOWN_AT_FIRST;
  const count = formatCount(active.length);
  return (
    <div className="rounded-xl bg-surface-1 p-4 dark:bg-surface-2">
      <ul className="flex flex-col gap-5">
        {(isWhole ? active : active.slice(0, SHOWN_AT_FIRST)).map((run) => (
          <ActiveImport key={run.importId} run={run} />
        ))}
      </ul>
      {isLong && (
        <div className="mt-3 -mb-1.5 -ml-2.5 flex gap-1">
          <Button kind="quiet" size="small" aria-expanded={isWhole} onClick={() => setWhole(!isWhole)}>
            {isWhole ? "Show fewer" : `Show all ${count}`}
          </Button>
          <Button kind="quiet" size="small" onClick={() => cancelAll(active)}>
            Cancel all {count}
          </Button>
        </div>
      )}
    </div>
  );
}

/** The last first, or the next in line would begin in place of each that is cancelled. */
function cancelAll(active: readonly ImportRun[]): void {
  for (const { importId } of active.toReversed()) void cancelImport(importId);
}
