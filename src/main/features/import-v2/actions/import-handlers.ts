import type { ImportV2Subsystem } from "../orchestration/import-v2-subsystem.ts";
import type { ImportSources } from "../orchestration/schedules/import-sources.ts";

/** What the import subsystem does for whoever invokes its actions. */
export interface ImportHandlers
  extends Pick<
    ImportV2Subsystem,
    | "handleStartImport"
    | "findInput"
    | "handleCancelImport"
    | "handleGetPlugins"
    | "handleReprocess"
    | "retryInterruptedImport"
    | "handleGetLocalAiSyncStatus"
  > {
  readonly sources: Pick<
    ImportSources,
    | "createSchedule"
    | "handleRoamDiscoverGraphs"
    | "handleRoamListImportedGraphs"
    | "loadDiscovery"
    | "reregisterScheduledTaskHandlers"
  >;
}
