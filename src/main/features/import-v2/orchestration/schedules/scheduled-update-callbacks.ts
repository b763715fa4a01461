import type { ImportAcknowledgment } from "../../../../../../shared/imports/import-acknowledgment.ts";
import type { ImportInput } from "../../../../../../shared/imports/import-input.ts";
import type { CentralEventBus } from "../../../../core/event-bus/central-event-bus.ts";
import type { ScheduledTaskConfig } from "../../../../services/scheduler/scheduled-task-config.ts";
import type { RoamDiscoveryService } from "../discovery/roam-discovery-service.ts";

/** What a scheduled import works with. */
export interface ScheduledUpdateCallbacks {
  handleStartImport(input: ImportInput): Promise<ImportAcknowledgment>;
  /** Ends at once unless the vault is being rebuilt. */
  whenRebuilt(vaultId: string): Promise<void>;
  getTask(taskId: string): ScheduledTaskConfig | undefined;
  updateActionInput(taskId: string, record: Record<string, unknown>): Promise<void>;
  unregisterTask(taskId: string): Promise<void>;
  /** Whether an import can go on with the datastore. */
  hasDatastore(vaultId: string, datastoreGuid: string): Promise<boolean>;
  /** Where the source of a datastore lies, if that is one place: where somebody had it read last. */
  findPlace(vaultId: string, datastoreGuid: string): Promise<string | undefined>;
  resolveRoamDiscoveryService(): Promise<
    Pick<RoamDiscoveryService, "getLatestBackupFile" | "getGraphByName"> | undefined
  >;
  getEventBus(): Pick<CentralEventBus, "subscribe"> | undefined;
}
