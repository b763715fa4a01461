import { isRecord, parseRecord } from "../../../../../../../shared/values.ts";
import type { WorkerDbClient } from "../../../../../database/worker/worker-db-client.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import { createRawDatastoreMetadataKv } from "../../../../../services/datastore/datastore-metadata-kv.ts";
import type { PipelineContext } from "../../../framework/pipeline-context.ts";
import { LOCAL_AI_SYNC_CONTRACT_VERSION } from "../../../orchestration/schedules/local-ai-sync-contract.ts";
import { selectLocalAiContainerFamilies } from "../blocks/container-blocks.ts";
import { LOCAL_AI_CONTAINER_FAMILIES, type LocalAiFamily } from "../local-ai-families.ts";
import {
  getLocalAiProfile,
  isLocalAiDatasource,
  LOCAL_AI_PARSER_VERSION,
  LOCAL_AI_PROJECTION_POLICY_VERSION,
  type LocalAiProfile,
} from "../local-ai-profile.ts";
import { LocalAiSyncMetadataKeys as Keys } from "./sync-metadata-keys.ts";

type Vault = Pick<WorkerDbClient, "raw" | "db">;
export type DatastoreMetadataEntry = readonly [key: string, value: string];

export interface LocalAiSyncStatusRecord {
  readonly lastSyncAt: number;
  readonly lastSyncStatus: "succeeded" | "failed";
  readonly changedCount: number;
  readonly skippedCount: number;
  readonly failedCount: number;
  readonly mode: "fallback";
}

interface ChangeCounts {
  readonly added: number;
  readonly modified: number;
  readonly deleted: number;
}

interface SyncCandidate {
  readonly datastoreId: number;
  readonly guid: string;
  /** Null when the datastore was made before such sources were synchronised. */
  readonly syncContractVersion: string | null;
}

const NO_CHANGES: ChangeCounts = { added: 0, modified: 0, deleted: 0 };

export function buildLocalAiSyncContractEntries(params: {
  readonly pluginId: string;
  readonly normalizedRoot: string;
  readonly parserVersion: number;
  readonly capabilities: { readonly families: readonly LocalAiFamily[]; readonly liveWatch: boolean };
  readonly projectionPolicyVersion?: string;
  readonly lastSyncAt?: number;
  readonly lastSyncStatus?: string;
}): DatastoreMetadataEntry[] {
  const { projectionPolicyVersion, lastSyncAt, lastSyncStatus } = params;
  const entries: DatastoreMetadataEntry[] = [
    [Keys.contractVersion, LOCAL_AI_SYNC_CONTRACT_VERSION],
    [Keys.pluginId, params.pluginId],
    [Keys.normalizedRoot, params.normalizedRoot],
    [Keys.parserVersion, String(params.parserVersion)],
    [Keys.capabilities, JSON.stringify(params.capabilities)],
  ];
  if (projectionPolicyVersion !== undefined)
    entries.push([Keys.projectionPolicyVersion, projectionPolicyVersion]);
  if (lastSyncAt !== undefined) entries.push([Keys.lastSyncAt, String(lastSyncAt)]);
  if (lastSyncStatus !== undefined) entries.push([Keys.lastSyncStatus, lastSyncStatus]);
  return entries;
}

export function buildLocalAiLastSyncEntries(record: LocalAiSyncStatusRecord): DatastoreMetadataEntry[] {
  return [
    [Keys.lastSyncAt, String(record.lastSyncAt)],
    [Keys.lastSyncStatus, record.lastSyncStatus],
    [Keys.lastSyncChangedCount, String(record.changedCount)],
    [Keys.lastSyncSkippedCount, String(record.skippedCount)],
    [Keys.lastSyncFailedCount, String(record.failedCount)],
    [Keys.lastSyncMode, record.mode],
  ];
}

export function upsertDatastoreMetadataEntries(
  { raw }: Vault,
  datastoreId: number,
  entries: readonly DatastoreMetadataEntry[],
): void {
  const metadata = createRawDatastoreMetadataKv(raw);
  for (const [key, value] of entries) metadata.write(datastoreId, key, value);
}

/** The datastore that an import of the folder brings up to date, and the older ones that stay as they are. */
export function findLocalAiSyncCandidates(
  { db }: Vault,
  sourceDomain: string,
  sourceUri: string,
): ReturnType<typeof resolveLocalAiSyncDatastore> {
  const candidates = db.all<SyncCandidate>(
    `SELECT datastore._id AS datastoreId, datastore.guid, contract.value AS syncContractVersion
     FROM datastore LEFT JOIN datastore_metadata AS contract ON contract.datastore = datastore._id
       AND contract.key = (SELECT _id FROM datastore_metadata_keys WHERE key = ?)
     WHERE source_domain = ? AND source_uri = ? AND status = 'active'
     ORDER BY datastore._id`,
    Keys.contractVersion,
    sourceDomain,
    sourceUri,
  );
  return resolveLocalAiSyncDatastore(candidates);
}

export function resolveLocalAiSyncDatastore(candidates: readonly SyncCandidate[]): {
  readonly syncDatastore: SyncCandidate | undefined;
  readonly snapshotGuids: readonly string[];
} {
  return {
    syncDatastore: candidates.find(
      ({ syncContractVersion }) => syncContractVersion === LOCAL_AI_SYNC_CONTRACT_VERSION,
    ),
    snapshotGuids: candidates.flatMap(({ guid, syncContractVersion }) =>
      syncContractVersion === null ? [guid] : [],
    ),
  };
}

/** The families in a stored record, in their usual order. */
export function parseLocalAiCapabilityFamilies(value: string | null): LocalAiFamily[] | null {
  const families = parseRecord(value)?.families;
  if (!Array.isArray(families)) return null;
  return LOCAL_AI_CONTAINER_FAMILIES.filter((family) => families.includes(family));
}

export function readLocalAiStampedFamilies({ raw }: Vault, datastoreId: number): LocalAiFamily[] | null {
  return parseLocalAiCapabilityFamilies(
    createRawDatastoreMetadataKv(raw).read(datastoreId, Keys.capabilities),
  );
}

/** @uncalled For a single datastore. Synchronisations compare all that have the same source. */
export function readLocalAiSyncContractVersion({ raw }: Vault, datastoreId: number): string | null {
  return createRawDatastoreMetadataKv(raw).read(datastoreId, Keys.contractVersion);
}

/** What a datastore is a copy of, for all later synchronisations. */
export function recordLocalAiSyncIdentity(
  vault: Vault,
  datastoreId: number,
  pluginId: LocalAiProfile["pluginId"],
  normalizedRoot: string,
  includeFamilies: ReadonlySet<string> | undefined,
): void {
  const families = selectLocalAiContainerFamilies(getLocalAiProfile(pluginId), includeFamilies);
  const entries = buildLocalAiSyncContractEntries({
    pluginId,
    normalizedRoot,
    parserVersion: LOCAL_AI_PARSER_VERSION,
    capabilities: { families, liveWatch: false },
    projectionPolicyVersion: LOCAL_AI_PROJECTION_POLICY_VERSION,
  });
  upsertDatastoreMetadataEntries(vault, datastoreId, entries);
}

/** Later imports take what the first one took: what they left out would be deleted. */
export function applyLocalAiImmutableIncludeFamilies(
  context: Pick<PipelineContext, "input" | "logger" | "setRef">,
  vault: Vault,
  datastoreId: number,
  incoming: readonly string[] | null,
): ReadonlySet<LocalAiFamily> | undefined {
  const { input, logger } = context;
  const stampedFamilies = readLocalAiStampedFamilies(vault, datastoreId);
  const effective = stampedFamilies;
  const { includeFamilies: _, ...otherSettings } = isRecord(input.pluginConfig) ? input.pluginConfig : {};
  Object.assign(input, {
    pluginConfig: { ...otherSettings, ...(effective && { includeFamilies: effective }) },
  });
  context.setRef("localAiEffectiveIncludeFamilies", effective);
  logger.info("Local AI immutable family scope enforced for update", {
    datastoreId,
    stampedFamilies,
    incoming,
    effective,
  });
  return effective ? new Set(effective) : undefined;
}

export function recordLocalAiV1SnapshotMarker(
  vault: Vault,
  datastoreId: number,
  snapshotGuids: readonly string[],
): void {
  if (snapshotGuids.length === 0) return;
  upsertDatastoreMetadataEntries(vault, datastoreId, [[Keys.lastSyncHasV1Snapshot, "true"]]);
}

export function recordLocalAiSyncStatus(
  vault: Vault,
  datastoreId: number,
  lastSyncStatus: LocalAiSyncStatusRecord["lastSyncStatus"],
  { added, modified, deleted }: ChangeCounts,
  skipped: number,
): void {
  const hasFailed = lastSyncStatus === "failed";
  const entries = buildLocalAiLastSyncEntries({
    lastSyncAt: Date.now(),
    lastSyncStatus,
    mode: "fallback",
    changedCount: hasFailed ? 0 : added + modified + deleted,
    skippedCount: hasFailed ? 0 : skipped,
    failedCount: hasFailed ? 1 : 0,
  });
  upsertDatastoreMetadataEntries(vault, datastoreId, entries);
}

/** Never fails: the import is done. */
export function recordLocalAiSyncSuccessStatus(context: PipelineContext, vault: Vault): void {
  const { stats } = context.getStageMetadata<{ stats?: Partial<ChangeCounts> }>("diff") ?? {};
  const source = context.getStageMetadata<{ pluginMetadata?: { sourceAnalysis?: { skipped?: number } } }>(
    "transformation",
  );
  const skipped = source?.pluginMetadata?.sourceAnalysis?.skipped ?? 0;
  const { entries } = context.getStageMetadata<{ entries?: { isRepair?: boolean } }>("cleanup") ?? {};
  // What is only read anew is told to nobody.
  const changes = { ...NO_CHANGES, ...(!entries?.isRepair && stats) };
  recordOutcome(context, "success", (datastoreId) =>
    recordLocalAiSyncStatus(vault, datastoreId, "succeeded", changes, skipped),
  );
}

/** Never fails: the import's own error is what counts. */
export function recordLocalAiSyncFailureStatus(context: PipelineContext, vault: Vault): void {
  recordOutcome(context, "failure", (datastoreId) =>
    recordLocalAiSyncStatus(vault, datastoreId, "failed", NO_CHANGES, 0),
  );
}

function recordOutcome(
  { refs, logger }: PipelineContext,
  outcome: "success" | "failure",
  record: (datastoreId: number) => void,
): void {
  const { datasourceName = "", datastoreId } = refs;
  if (!isLocalAiDatasource(datasourceName) || datastoreId === undefined) return;
  try {
    record(datastoreId);
  } catch (error) {
    logger.warn(`Failed to record local AI ${outcome} sync status`, { datastoreId, error: messageOf(error) });
  }
}
