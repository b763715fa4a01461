/*
 * Renders one export as a list item, with its progress while it runs and its outcome afterwards.
 * The run comes in as a prop and is never changed here. Cancelling merely asks for a stop, and the
 * row changes when its owner passes in a run with a new state. The wording of the outcome comes
 * from describeExportEnd, which notices use as well, so both tell the same.
 */
import { useMutation } from "@tanstack/react-query";
import { FolderOpen, FolderOutput } from "lucide-react";
import { formatShare } from "../formats/numbers.ts";
import { formatAgo } from "../formats/times.ts";
import { notify } from "../notifications/notify.ts";
import { Badge } from "../primitives/badge.tsx";
import { Button } from "../primitives/button.tsx";
import { cx } from "../primitives/cx.ts";
import { Progress } from "../primitives/progress.tsx";
import { explainBriefly } from "../problems/explain-problem.ts";
import { openFolder } from "../vaults/folders.ts";
import { describeExportEnd } from "./describe-export-end.ts";
import { describeYield, type ExportRun } from "./export-run.ts";
import { stopExport } from "./export-runs.ts";

interface ExportRowProps {
  /**
   * Its own name stays in the accessible labels even where a different title is shown.
   */
  readonly run: ExportRun;
  /** Where everybody knows of what it is. */
  readonly title?: string;
  readonly className?: string;
}

/** How far an export is, or what it has written and what is missing. */
export function ExportRow({ run, title = run.name, className }: ExportRowProps) {
  const { name, state, percent, folder, startedAt } = run;
  const stopping = useMutation({
    // Resolves once the stop has been asked for, which is not yet the end of the export. The
    // Cancel button goes away only when the state is no longer "running".
    mutationFn: () => stopExport(run.id),
    onError: (error) => notify("error", `It could not be stopped. ${explainBriefly(error)}`),
  });
  // Splits the row in two. Each other state shows when the export began, and "done" puts the yield
  // before it: 498 documents and 12 MB give "498 documents, 12 MB", a comma and the time.
  const isRunning = state === "running";
  // The empty default is needed because an export that runs or is complete has no badge, and
  // destructuring undefined would throw. Label and tone are then undefined, and no badge is
  // rendered.
  const { badge: [label, tone] = [], note, problems } = describeExportEnd(run);
  return (
    <li aria-label={`Export of “${name}”`} className={cx("flex items-start gap-3", className)}>
      <FolderOutput aria-hidden className="mt-0.5 size-4 shrink-0 text-text-tertiary" />
      <div className="min-w-0 flex-1">
        <p className="flex items-baseline justify-between gap-4">
          <span className="truncate font-medium">{title}</span>
          {isRunning && percent !== undefined && (
            <span className="text-text-secondary tabular-nums">{formatShare(percent / 100)}</span>
          )}
          {label && <Badge tone={tone}>{label}</Badge>}
        </p>
        {isRunning ? (
          <>
            <Progress
              label={`Export of “${name}”`}
              {...(percent !== undefined && { value: percent })}
              className="mt-1.5 mb-1"
            />
            <p className="text-text-secondary">Being exported</p>
          </>
        ) : (
          <p className="text-text-secondary">
            {[state === "done" && describeYield(run), formatAgo(startedAt)].filter(Boolean).join(", ")}
          </p>
        )}
        {note && <p className="mt-1">{note}</p>}
        {problems.length > 0 && (
          <ul className="mt-1 list-inside list-disc break-words text-text-secondary">
            {problems.map((problem) => (
              <li key={problem}>{problem}</li>
            ))}
          </ul>
        )}
        {folder && (
          <Button size="small" icon={FolderOpen} className="mt-2" onClick={() => void openFolder(folder)}>
            Show folder
          </Button>
        )}
      </div>
      {isRunning && (
        <Button
          size="small"
          kind="quiet"
          className="-my-1 -mr-2.5"
          busy={stopping.isPending}
          aria-label={`Cancel the export of “${name}”`}
          onClick={() => stopping.mutate()}
        >
          Cancel
        </Button>
      )}
    </li>
  );
}
