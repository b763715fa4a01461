/*
 * Turns an ended export into a row for the timeline, and maps the state of an export to the one
 * under which tasks are listed.
 */
import { FolderOutput } from "lucide-react";
import { tellExportEnd } from "../exports/describe-export-end.ts";
import { describeYield, type ExportRun } from "../exports/export-run.ts";
import type { Happening } from "./timeline.tsx";

/** Under which state of tasks it is listed. */
export const STATUS_OF_EXPORT: Readonly<Record<ExportRun["state"], string>> = {
  running: "running",
  done: "completed",
  failed: "failed",
  interrupted: "failed",
  stopped: "cancelled",
};

/**
 * Only a run that is done tells its yield; otherwise `false` is filtered out and the text is just
 * “Export”.
 */
export const describeEndedExport = (run: ExportRun): Happening => ({
  key: run.id,
  time: run.startedAt,
  icon: FolderOutput,
  subject: run.name,
  text: ["Export", run.state === "done" && describeYield(run)].filter(Boolean).join(" · "),
  note: tellExportEnd(run),
});
