import type { ImportAcknowledgment } from "../../../../../shared/imports/import-acknowledgment.ts";
import type {
  ScheduleCreation,
  ScheduleHandlerName,
} from "../../../../../shared/imports/schedule-requests.ts";
import type { ImportV2Subsystem } from "../orchestration/import-v2-subsystem.ts";
import type { RoamDiscovery } from "./roam/roam-discovery.ts";

/** What the import subsystem may learn to do. Its actions exist as soon as it has the handler. */
type LearnedHandlers = RoamDiscovery & {
  handleReprocess(request: { readonly datastoreId: string }): Promise<ImportAcknowledgment>;
  retryInterruptedImport(
    datastoreGuid: string,
    options: { readonly triggeredBy: "user" },
  ): Promise<{ readonly ok: boolean }>;
  handleGetLocalAiSyncStatus(request: { readonly datastoreId: string }): Promise<object>;
} & {
  /** In the active vault unless another one is named. */
  [Handler in ScheduleHandlerName]: (request: unknown, vaultId?: string) => Promise<ScheduleCreation>;
} & Pick<ImportV2Subsystem, "roamDiscoveryService" | "reregisterScheduledTaskHandlers">;

export type ImportHandlers = Pick<
  ImportV2Subsystem,
  "handleStartImport" | "handleCancelImport" | "handleGetPlugins"
> &
  Partial<LearnedHandlers>;
