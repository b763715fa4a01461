import { formatShare } from "../formats/numbers.ts";
import { Button } from "../primitives/button.tsx";
import { cx } from "../primitives/cx.ts";
import { Progress } from "../primitives/progress.tsx";
import { useVault } from "../queries/vault-context.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { cancelImport } from "./cancel-import.ts";
import type { ImportRun } from "./import-run.ts";
import { describeProgress } from "./run-progress.ts";

/** An import that runs or waits. */
export function ActiveImport({ run, className }: { run: ImportRun; className?: string }) {
  const { importId, datastoreName, datasourceName, state, progress = 0, isStopping } = run;
  const { icon: Icon, name: kind } = kindOf(datasourceName);
  const vault = useVault();
  const name = datastoreName || kind;
  const isRunning = state === "running";
  return (
    <li className={cx("flex items-start gap-3", className)}>
      <Icon aria-hidden className="mt-0.5 size-4 shrink-0 text-text-tertiary" />
      <div className="min-w-0 flex-1">
        <p className="flex items-baseline justify-between gap-4">
          <span className="truncate font-medium">{name}</span>
          {isRunning && (
            <span className="text-text-secondary tabular-nums">
              {formatShare(Math.floor(progress) / 100)}
            </span>
          )}
        </p>
        {isRunning && <Progress label={`Import of “${name}”`} value={progress} className="mt-1.5 mb-1" />}
        <p className="truncate text-text-secondary tabular-nums">
          {describeProgress(run)}
          {run.vaultId !== vault.id && " (in another vault)"}
        </p>
      </div>
      <Button
        size="small"
        kind="quiet"
        className="-my-1 -mr-2.5"
        disabled={isStopping}
        aria-label={`Cancel the import of “${name}”`}
        onClick={() => cancelImport(importId)}
      >
        Cancel
      </Button>
    </li>
  );
}
