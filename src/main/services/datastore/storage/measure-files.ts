import { statSync } from "node:fs";
import { dirname, join } from "node:path";
import Database from "better-sqlite3";
import { NO_REWIND } from "../../../../../shared/channels/datastore.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { REBUILD_ROOM_FACTOR } from "../../../database/rebuild-room.ts";
import { readTimeSetAside } from "../../../database/set-aside-database.ts";
import { listOldDatabases } from "../../../database/vault/migration-backup-files.ts";
import { readDatabase } from "../../../database/vault/probe-vault-database.ts";
import {
  eventDataDir,
  eventResourcesFolder,
  listEventSequences,
} from "../../../features/import-v2/packages/event-folders.ts";
import { directorySizeBytes } from "../../../features/import-v2/packages/reclaim-data-archive.ts";
import { resolveDatasourceArchivePolicy } from "../../../features/import-v2/pipeline/v2-plugin-registry.ts";
import { assembleOrphanedTailPlanInput, planOrphanedTailPrune } from "../retention/orphaned-tail-plan.ts";
import {
  buildPruneLinkInputs,
  listSequencedEvents,
  type PrunedDatastore,
  type SequencedEvent,
} from "../retention/prune-link-inputs.ts";
import { evaluatePrunePlan } from "../retention/prune-plan.ts";
import type { RetentionTask } from "../retention/run-retention-task.ts";
import { previewTailPrunePlan, type TailPruneRequest } from "../retention/tail-prune-plan.ts";
import { readAllRewindCommitMarkers } from "../rewind/rewind-journal.ts";
import type { MeasuredDatastore, StorageUse } from "./storage-records.ts";

const BUSY_TIMEOUT_MS = 30_000;
const AUTO_VACUUM_OFF = 0;

/** What the folder holds is all of the vault's databases, also those that others have replaced. */
export async function measureDatabases(
  vaultDbPath: string,
): Promise<Pick<StorageUse, "databaseBytes" | "replacedDatabases" | "vectorBytes" | "shrinking">> {
  const folder = dirname(vaultDbPath);
  const vectorBytes = await directorySizeBytes(join(folder, "lancedb"));
  const replacedDatabases = listOldDatabases(vaultDbPath).map((path) => ({
    path,
    bytes: statSync(path).size,
    replacedAt: readTimeSetAside(path),
  }));
  const otherBytes = replacedDatabases.reduce((sum, { bytes }) => sum + bytes, vectorBytes);
  const databaseBytes = Math.max((await directorySizeBytes(folder)) - otherBytes, 0);
  const shrinking = readDatabase(vaultDbPath, measureShrinking);
  return { databaseBytes, replacedDatabases, vectorBytes, shrinking };
}

function measureShrinking(vault: Database.Database): StorageUse["shrinking"] {
  const read = (name: string) => vault.pragma(name, { simple: true }) as number;
  if (read("auto_vacuum") !== AUTO_VACUUM_OFF) return null;
  const pageBytes = read("page_size");
  return {
    spareBytes: read("freelist_count") * pageBytes,
    neededBytes: REBUILD_ROOM_FACTOR * read("page_count") * pageBytes,
  };
}

export const measureFolder = directorySizeBytes;

/** Names a datastore to a thread. */
export type MeasuredTask = Omit<RetentionTask, "manifestOnlyOptIn">;

export async function measureDatastore(task: MeasuredTask): Promise<MeasuredDatastore> {
  const { vaultDbPath, datastoreDir, datastoreGuid, datasourceName } = task;
  const vault = new Database(vaultDbPath, { readonly: true, fileMustExist: true, timeout: BUSY_TIMEOUT_MS });
  try {
    const datastore = { vaultDb: new QueryConnection(vault), datastoreGuid, datastoreDir };
    const archivePolicy = resolveDatasourceArchivePolicy(datasourceName);
    const needsOptIn = archivePolicy === "manifest-only";
    const rewindDurable = (await readAllRewindCommitMarkers(datastoreDir)).length === 0;
    const request = { ...datastore, archivePolicy, rewindDurable, manifestOnlyOptIn: true };
    return {
      ...(await measureEvents(datastoreDir)),
      snapshots: { ...(await measureSpareSnapshots(datastore)), needsOptIn },
      spareCopyBytes: await measureSpareCopies(request),
      undone: await measureUndone(request),
    };
  } finally {
    vault.close();
  }
}

async function measureEvents(datastoreDir: string) {
  const total = await directorySizeBytes(datastoreDir);
  let attachmentBytes = 0;
  let archiveBytes = 0;
  for (const sequence of await listEventSequences(datastoreDir)) {
    attachmentBytes += await directorySizeBytes(eventResourcesFolder(datastoreDir, sequence));
    archiveBytes += await directorySizeBytes(eventDataDir(datastoreDir, sequence));
  }
  return { attachmentBytes, archiveBytes, historyBytes: Math.max(total - attachmentBytes - archiveBytes, 0) };
}

/** Of all snapshots, of those that may go as soon as somebody wants it, and of those about which nobody knows yet. */
async function measureSpareSnapshots(datastore: PrunedDatastore) {
  const events = await listSequencedEvents(datastore);
  const links = await buildPruneLinkInputs(datastore, events);
  const totalBytes = links.reduce((total, { reclaimBytes }) => total + reclaimBytes, 0);
  // Whether the user agrees to more is asked when the space is wanted.
  const options = { manifestOnly: false, manifestOnlyOptIn: false };
  const needed = new Set(events.filter(isNeeded).map(({ eventSequence }) => eventSequence));
  const hoped = links.map((link) => ({
    ...link,
    freshlyVerified: link.freshlyVerified || !needed.has(link.sequence),
  }));
  const readyBytes = evaluatePrunePlan(links, options).totalReclaimBytes;
  const unverifiedBytes = evaluatePrunePlan(hoped, options).totalReclaimBytes - readyBytes;
  return { totalBytes, readyBytes, unverifiedBytes };
}

/** Rewinds are never verified, and of others it is known that nothing later tells the same. */
const isNeeded = ({ eventType, verdict, verdictFresh }: SequencedEvent): boolean =>
  eventType === "rewind" || (verdictFresh && verdict !== "v2-invertibility");

type MeasuredTail = Omit<TailPruneRequest, "requestedRewindTipSequence">;

async function measureSpareCopies(request: MeasuredTail): Promise<number> {
  const preview = await previewTailPrunePlan({ ...request, requestedRewindTipSequence: NO_REWIND });
  return preview.totalReclaimBytes;
}

async function measureUndone(request: MeasuredTail): Promise<MeasuredDatastore["undone"]> {
  const { rewindTipSequence } = planOrphanedTailPrune(await assembleOrphanedTailPlanInput(request));
  if (rewindTipSequence === null) return null;
  const preview = await previewTailPrunePlan({ ...request, requestedRewindTipSequence: rewindTipSequence });
  if (!preview.prunable || preview.totalReclaimBytes === 0) return null;
  return {
    rewindSequence: rewindTipSequence,
    snapshotBytes: preview.events.reduce((sum, { snapshotBytes }) => sum + snapshotBytes, 0),
    archiveBytes: preview.events.reduce((sum, { dataArchiveBytes }) => sum + dataArchiveBytes, 0),
    needsOptIn: preview.manifestOnly,
  };
}
