import type { ImportAcknowledgment } from "../../../../../shared/imports/import-acknowledgment.ts";
import type { ImportV2Subsystem } from "../orchestration/import-v2-subsystem.ts";
import type { RoamDiscovery } from "./roam/roam-discovery.ts";
import type { ScheduleRequests } from "./schedule-requests.ts";

export interface ScheduleCreation {
  readonly success: boolean;
  readonly error?: string;
}

/** What the import subsystem may learn to do. Its actions exist as soon as it has the handler. */
type LearnedHandlers = RoamDiscovery & {
  handleReprocess(request: { readonly datastoreId: string }): Promise<ImportAcknowledgment>;
  retryInterruptedImport(
    datastoreGuid: string,
    options: { readonly triggeredBy: "user" },
  ): Promise<{ readonly ok: boolean }>;
  handleGetLocalAiSyncStatus(request: { readonly datastoreId: string }): Promise<object>;
} & {
  [Handler in keyof ScheduleRequests]: (request: ScheduleRequests[Handler]) => Promise<ScheduleCreation>;
};

export type ImportHandlers = Pick<
  ImportV2Subsystem,
  "handleStartImport" | "handleCancelImport" | "handleGetPlugins"
> &
  Partial<LearnedHandlers>;
