import { basename } from "node:path";
import { z } from "zod";
import type { ImportedRoamGraph } from "../../../../../../shared/imports/found-sources.ts";
import { toFolderKey } from "../../orchestration/discovery/to-folder-key.ts";
import type { DiscoveredRoamGraph } from "./roam-discovery.ts";

const DatastoreSchema = z.object({
  datastoreGuid: z.string(),
  datastoreName: z.string(),
  datastoreStatus: z.string(),
});

const BackupSchema = z.object({
  modifiedAt: z.string().optional(),
  sizeBytes: z.number().optional(),
  format: z.enum(["edn", "msgpack"]).optional(),
});

const DiscoveryErrorSchema = z.object({
  source: z.enum(["discovery", "imported-state"]),
  message: z.string(),
});

export const RoamGraphDiscoveryResultSchema = z.object({
  graphs: z.array(
    z.object({
      name: z.string(),
      hasBackup: z.boolean(),
      latestBackup: BackupSchema.nullable(),
      importStatus: z.string(),
      importedDatastore: DatastoreSchema.nullable(),
      createScheduleEligible: z.boolean(),
      createScheduleSkipReason: z.string().optional(),
    }),
  ),
  importedGraphs: z.array(z.object({ graphName: z.string(), datastore: DatastoreSchema })),
  counts: z.object({
    discovered: z.int(),
    importable: z.int(),
    imported: z.int(),
    pending: z.int(),
    withoutBackups: z.int(),
    importedStateKnown: z.boolean(),
  }),
  errors: z.array(DiscoveryErrorSchema),
});

export type RoamGraphDiscoveryResult = z.infer<typeof RoamGraphDiscoveryResultSchema>;
export type RoamDiscoveryError = z.infer<typeof DiscoveryErrorSchema>;
type FoundGraph = RoamGraphDiscoveryResult["graphs"][number];

const NOT_IMPORTED = "not-imported";
const PENDING = "pending";

/** Brings together which graphs lie on this machine and which the vault holds already. */
export function buildRoamGraphDiscoveryResult(
  discovered: readonly DiscoveredRoamGraph[],
  imported: readonly ImportedRoamGraph[],
  importedStateKnown: boolean,
  errors: readonly RoamDiscoveryError[],
): RoamGraphDiscoveryResult {
  const importedByKey = new Map(imported.map((graph) => [graph.graphKey, graph]));
  const graphs = discovered.map((graph) =>
    describeGraph(graph, importedByKey.get(toFolderKey(graph.path)), importedStateKnown),
  );
  const pending = imported.filter(({ datastoreStatus }) => datastoreStatus === PENDING).length;
  return {
    graphs,
    importedGraphs: imported
      .map((graph) => ({ graphName: basename(graph.graphPath), datastore: describeDatastore(graph) }))
      .toSorted((one, other) => one.graphName.localeCompare(other.graphName)),
    counts: {
      discovered: graphs.length,
      importable: graphs.filter(({ createScheduleEligible }) => createScheduleEligible).length,
      imported: imported.length - pending,
      pending,
      withoutBackups: graphs.filter(({ hasBackup }) => !hasBackup).length,
      importedStateKnown,
    },
    errors: [...errors],
  };
}

export function summarizeLatestBackup(graph: DiscoveredRoamGraph): FoundGraph["latestBackup"] {
  if (!graph.hasBackup) return null;
  const file = graph.latestBackupFile ?? {};
  const fileDate = file.modifiedAt === undefined ? undefined : new Date(file.modifiedAt).toISOString();
  const { latestBackupDate: modifiedAt = fileDate, latestBackupSize: sizeBytes = file.size } = graph;
  const format = BackupSchema.shape.format.safeParse(graph.latestBackupFormat ?? file.format).data;
  return {
    ...(modifiedAt && { modifiedAt }),
    ...(sizeBytes !== undefined && { sizeBytes }),
    ...(format && { format }),
  };
}

function describeGraph(
  graph: DiscoveredRoamGraph,
  imported: ImportedRoamGraph | undefined,
  importedStateKnown: boolean,
): FoundGraph {
  const { name, hasBackup } = graph;
  const importStatus = imported?.datastoreStatus ?? (importedStateKnown ? NOT_IMPORTED : "unknown");
  const skipReason = findSkipReason(hasBackup, importStatus, importedStateKnown);
  return {
    name,
    hasBackup,
    latestBackup: summarizeLatestBackup(graph),
    importStatus,
    importedDatastore: imported ? describeDatastore(imported) : null,
    createScheduleEligible: skipReason === undefined,
    ...(skipReason && { createScheduleSkipReason: skipReason }),
  };
}

function findSkipReason(
  hasBackup: boolean,
  importStatus: string,
  importedStateKnown: boolean,
): string | undefined {
  if (!importedStateKnown) return "It is not known whether this graph is imported already.";
  if (importStatus === PENDING) return "This graph is being imported just now.";
  if (importStatus !== NOT_IMPORTED) {
    return "This graph is imported already. Schedule updates of its datastore instead.";
  }
  return hasBackup ? undefined : "This graph has no local backup.";
}

function describeDatastore({ datastoreGuid, datastoreName, datastoreStatus }: ImportedRoamGraph) {
  return { datastoreGuid, datastoreName, datastoreStatus };
}
