/*
 * Defines the columns of a table of operations as pairs of a title and a function that renders one
 * operation's cell.
 */
import { ArrowUpRight } from "lucide-react";
import type { ReactNode } from "react";
import type { UiOperation } from "../../../../shared/data-grid/ui-operation.ts";
import { describeTask } from "../activity/describe-task.ts";
import { formatDuration } from "../formats/times.ts";
import { Moment } from "../primitives/moment.tsx";
import { hrefTo } from "../routing/route.ts";

interface OperationColumn {
  readonly title: string;
  /**
   * May return null or false, which React shows as an empty cell. An operation without a duration
   * has one, while a duration of 0 is still formatted.
   */
  readonly render: (operation: UiOperation) => ReactNode;
}

/**
 * Looked up by the reason if there is one, else by the status. Whatever is not listed here reads
 * "Failed".
 */
const ENDS: Readonly<Record<string, string>> = {
  completed: "Done",
  running: "Running",
  cancelled: "Cancelled",
  interrupted: "Interrupted",
};

/** How imports and other operations stand in a table. */
export const eventstoreOperationColumns: readonly OperationColumn[] = [
  {
    title: "What",
    // The id is encoded so that a slash or question mark in it cannot change the route.
    render: (operation) => (
      <a
        href={hrefTo(`/imports/${encodeURIComponent(operation._id)}`)}
        className="inline-flex items-center gap-1 rounded text-text-link hover:underline"
      >
        {describeTask(operation).name}
        <ArrowUpRight aria-hidden className="size-3.5" />
      </a>
    ),
  },
  { title: "When", render: ({ startedAt }) => startedAt && <Moment at={startedAt} /> },
  { title: "Outcome", render: ({ status, reason }) => ENDS[reason ?? status] ?? "Failed" },
  { title: "Took", render: ({ duration }) => duration !== null && formatDuration(duration) },
];
