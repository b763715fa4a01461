import type {
  ScheduleCreation,
  ScheduleRequests,
} from "../../../../../../shared/imports/schedule-requests.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { SourceDiscovery } from "../discovery/source-discovery.ts";
import { toFolderKey } from "../discovery/to-folder-key.ts";
import { buildRoamScheduleMetadata, type ScheduledGraph } from "./build-schedule-metadata.ts";
import { type NewSchedule, NO_VAULT, refuse } from "./new-schedule.ts";

type RoamRequest = ScheduleRequests["handleCreateRoamSchedule"];

export type ScheduleDiscovery = Pick<
  SourceDiscovery,
  "roamDiscoveryService" | "listImportedRoamGraphDatastores"
>;

const logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.schedules");

/** Makes one task for each graph that the vault doesn't hold yet, or has the datastore of a graph follow it. */
export async function createRoamSchedule(
  request: RoamRequest,
  schedule: NewSchedule,
  discovery: ScheduleDiscovery | undefined,
): Promise<ScheduleCreation> {
  schedule.resolveScheduler();
  if (!discovery) throw new Error("Roam discovery service not initialized");
  const chosen = await chooseGraphs(request.selection, discovery);
  if (chosen.length === 0) return refuse("No graphs found to schedule");
  if (request.datastoreId && chosen.length > 1) {
    return refuse("A datastore can follow only one Roam graph. Select the one that it holds.");
  }
  const vaultId = await schedule.findVaultId();
  if (!vaultId) return refuse(NO_VAULT);

  const imported = request.datastoreId ? new Set() : await listImportedKeys(discovery, vaultId);
  const graphs = chosen.filter(({ path }) => !imported.has(toFolderKey(path)));
  const skipped = describeSkipped(chosen.filter((graph) => !graphs.includes(graph)));
  if (graphs.length === 0) return { ...refuse(explainAllImported(chosen.length)), ...skipped };
  if (skipped) {
    const counts = { skipped: skipped.skippedCount, scheduled: graphs.length };
    logger.info("Skipping already imported Roam graphs during scheduling", counts);
  }
  const obstacle = await schedule.findDatastoreObstacle(vaultId, "roam-research");
  if (obstacle) return refuse(obstacle);

  const taskIds: string[] = [];
  for (const graph of graphs) {
    taskIds.push(await schedule.register(buildRoamScheduleMetadata(request, vaultId, graph), graph.name));
  }
  return { ...schedule.answerSeveral(taskIds), ...skipped };
}

async function chooseGraphs(
  selection: RoamRequest["selection"],
  { roamDiscoveryService }: ScheduleDiscovery,
): Promise<ScheduledGraph[]> {
  const graphs = await roamDiscoveryService.discoverGraphs();
  const chosen =
    selection.type === "all"
      ? graphs.filter(({ latestBackupFile }) => latestBackupFile)
      : graphs.filter(({ name }) => selection.graphNames.includes(name));
  return chosen.map(({ name, path }) => ({ name, path }));
}

async function listImportedKeys(
  discovery: ScheduleDiscovery,
  vaultId: string,
): Promise<ReadonlySet<unknown>> {
  const imported = await discovery.listImportedRoamGraphDatastores(vaultId);
  return new Set(imported.map(({ graphKey }) => graphKey));
}

function describeSkipped(graphs: readonly ScheduledGraph[]) {
  if (graphs.length === 0) return undefined;
  return { skippedGraphNames: graphs.map(({ name }) => name), skippedCount: graphs.length };
}

function explainAllImported(chosenCount: number): string {
  return chosenCount === 1
    ? "This Roam graph is already imported. Update the existing datastore to sync new backups."
    : "All selected Roam graphs are already imported. Update existing datastores to sync new backups.";
}
