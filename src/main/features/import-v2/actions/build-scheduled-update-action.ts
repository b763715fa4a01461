import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { ActionDefinition } from "../../../services/action-registry/action-definition.ts";
import { openImportVault } from "../orchestration/import-vaults.ts";
import {
  type BaseDatastoreImportSchedule,
  BaseDatastoreImportScheduleSchema,
  SCHEDULED_UPDATE_ACTION_ID,
} from "../orchestration/schedules/import-schedule.ts";
import type { ScheduledUpdateCallbacks } from "../orchestration/schedules/scheduled-update-callbacks.ts";
import {
  type ScheduledUpdateResult,
  ScheduledUpdateResultSchema,
} from "../orchestration/schedules/scheduled-update-result.ts";
import type { ScheduledUpdates } from "../orchestration/schedules/scheduled-updates.ts";
import type { ImportHandlers } from "./import-handlers.ts";

/** What every scheduled import invokes, and whoever wants a datastore brought up to date once. */
export function buildScheduledUpdateAction(
  loadUpdates: () => Promise<Pick<ScheduledUpdates, "execute">>,
): ActionDefinition<BaseDatastoreImportSchedule, ScheduledUpdateResult> {
  return {
    id: SCHEDULED_UPDATE_ACTION_ID,
    name: "Scheduled Import Update",
    description: "Execute a scheduled import/update for a datasource (Roam, iMessage, etc.)",
    domain: "import",
    inputSchema: BaseDatastoreImportScheduleSchema,
    outputSchema: ScheduledUpdateResultSchema,
    vaultScoped: false,
    longRunning: true,
    surfaces: ["internal"],
    tags: ["data-ingestion", "scheduling"],
    execute: async (record) => (await loadUpdates()).execute(record),
  };
}

export function connectScheduledUpdates(imports: ImportHandlers): ScheduledUpdateCallbacks {
  const scheduler = findService(ServiceTokens.SchedulerSubsystem);
  const requireScheduler = () => {
    if (!scheduler) throw new Error("SchedulerSubsystem not available");
    return scheduler;
  };
  return {
    handleStartImport: (input) => imports.handleStartImport(input),
    whenRebuilt: async (vaultId) => findService(ServiceTokens.VaultSubsystem)?.whenRebuilt(vaultId),
    getTask: (taskId) => scheduler?.getTask(taskId),
    updateActionInput: async (taskId, record) => requireScheduler().updateActionInput(taskId, record),
    unregisterTask: async (taskId) => requireScheduler().unregisterTask(taskId),
    async hasDatastore(vaultId, datastoreGuid) {
      const vault = await openImportVault(vaultId);
      const sql = "SELECT 1 FROM datastore WHERE guid = ? AND status NOT IN ('deleting', 'deleted')";
      return vault.connect().get(sql, datastoreGuid) !== undefined;
    },
    async findPlace(vaultId, datastoreGuid) {
      const vault = await openImportVault(vaultId);
      const sql = "SELECT source_uri AS place FROM datastore WHERE guid = ? AND source_domain <> 'project'";
      return vault.connect().get<{ place: string | null }>(sql, datastoreGuid)?.place || undefined;
    },
    resolveRoamDiscoveryService: async () => (await imports.sources.loadDiscovery()).roamDiscoveryService,
    getEventBus: () => findService(ServiceTokens.CentralEventBus),
  };
}
