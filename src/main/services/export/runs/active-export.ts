/*
 * Holds the state of one export while it runs, and derives from it what others are told. A new one
 * is queued at 0 percent. Whoever runs it changes stage, progress and completedAt in place, and
 * toExportStatus turns them into a status.
 */
import type { ExportStatus } from "../../../../../shared/exports/export-requests.ts";
import type { ExportService } from "../export-service.ts";
import type { ExportCaller } from "../pipeline/export-input.ts";
import type { ExportOrder } from "./export-order.ts";

/** An export that runs now. */
export interface ActiveExport {
  readonly exportId: string;
  readonly vaultId: string;
  readonly input: ExportOrder;
  currentStage: string;
  /** From 0 to 100. */
  progress: number;
  readonly startedAt: number;
  completedAt?: number;
  readonly triggeredBy: string;
  readonly scheduleTaskId: string | undefined;
  service?: Pick<ExportService, "cancel">;
  /** From then on, what it exports may be deleted. */
  release?: () => void;
}

const STATUS_OF_STAGE: Readonly<Record<string, ExportStatus["status"]>> = {
  queued: "pending",
  completed: "completed",
  failed: "failed",
  cancelled: "cancelled",
};

export function createActiveExport(exportId: string, input: ExportOrder, vaultId: string): ActiveExport {
  // Without metadata, an export counts as started by the user.
  const { triggeredBy = "user", scheduleTaskId } = input.metadata ?? {};
  const startedAt = Date.now();
  return {
    exportId,
    vaultId,
    input,
    currentStage: "queued",
    progress: 0,
    startedAt,
    triggeredBy,
    scheduleTaskId,
  };
}

export const callerOf = ({ caller }: Pick<ExportOrder, "caller">): ExportCaller =>
  caller ?? { type: "renderer" };

export function toExportStatus(active: ActiveExport): ExportStatus {
  const { exportId, currentStage: stage, progress, startedAt, completedAt } = active;
  // A stage that isn't in the table counts as running: “validation” gives “running”, but “queued”
  // gives “pending”.
  const status = STATUS_OF_STAGE[stage] ?? "running";
  // completedAt is left out, not set to undefined, until the export has ended.
  return { exportId, status, stage, progress, startedAt, ...(completedAt !== undefined && { completedAt }) };
}
