import { useStore } from "../bridge/store.ts";
import { countOf } from "../formats/numbers.ts";
import { runStore } from "../imports/import-runs.ts";
import { listActive } from "../imports/list-runs.ts";

/** How many imports into a vault run or wait. */
export const useRunningImports = (vaultId: string): number =>
  listActive(useStore(runStore)).filter((run) => run.vaultId === vaultId).length;

interface RunningImportsProps {
  readonly count: number;
  /** What that means for the user's plan. */
  readonly children: string;
}

/** Says what else is at work on a vault that is about to change. Nothing when there is nothing. */
export const RunningImports = ({ count, children }: RunningImportsProps) =>
  count > 0 && (
    <p role="status" className="rounded-lg bg-warning p-3 text-warning-foreground">
      {countOf(count, "import")} into this vault {count === 1 ? "is" : "are"} still under way. {children}
    </p>
  );
