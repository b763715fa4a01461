import { useState } from "react";
import { formatCount } from "../formats/numbers.ts";
import { Button } from "../primitives/button.tsx";
import { cx } from "../primitives/cx.ts";
import { ActiveImport } from "./active-import.tsx";
import { cancelImport } from "./cancel-import.ts";
import type { ImportRun } from "./import-run.ts";

/** Of a long queue, only its beginning is of interest. */
const SHOWN_AT_FIRST = 5;

interface ActiveImportsProps {
  readonly active: readonly ImportRun[];
  /** Of each row. */
  readonly className?: string;
}

/** What runs and waits, in the order of its turn, as rows of a list. */
export function ActiveImports({ active, className }: ActiveImportsProps) {
  const [isWhole, setWhole] = useState(false);
  const count = formatCount(active.length);
  return (
    <>
      {(isWhole ? active : active.slice(0, SHOWN_AT_FIRST)).map((run) => (
        <ActiveImport key={run.importId} run={run} className={className} />
      ))}
      {active.length > SHOWN_AT_FIRST && (
        <li className={cx("-my-1.5 flex", className)}>
          <Button
            kind="quiet"
            size="small"
            aria-expanded={isWhole}
            onClick={() => setWhole(!isWhole)}
            className="mr-1 -ml-2.5"
          >
            {isWhole ? "Show fewer" : `Show all ${count}`}
          </Button>
          <Button kind="quiet" size="small" onClick={() => cancelAll(active)}>
            Cancel all {count}
          </Button>
        </li>
      )}
    </>
  );
}

/** The last first, or the next in line would begin in place of each that is cancelled. */
function cancelAll(active: readonly ImportRun[]): void {
  for (const { importId } of active.toReversed()) void cancelImport(importId);
}
