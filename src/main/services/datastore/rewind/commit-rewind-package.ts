import { randomUUID } from "node:crypto";
import { parseRecord } from "../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { vaultDatabaseName } from "../../../database/vault-names.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { countBlocks } from "../../../features/import-v2/blocks/count-blocks.ts";
import type { PipelineContext } from "../../../features/import-v2/framework/pipeline-context.ts";
import type { TempDatabase } from "../../../features/import-v2/framework/temp-database.ts";
import type { EventPackage } from "../../../features/import-v2/packages/event-package.ts";
import { EventPackageManager } from "../../../features/import-v2/packages/event-package-manager.ts";
import { FaultInjectedError, faultInjector } from "../../../features/import-v2/packages/fault-injector.ts";
import { FAULT_LABELS } from "../../../features/import-v2/packages/fault-labels.ts";
import { hasNewestPackage } from "../../../features/import-v2/packages/newest-package.ts";
import { owesOlderPackage, settleOwedPackage } from "../../../features/import-v2/packages/owed-package.ts";
import { countDatastoreTotals } from "../../../features/import-v2/pipeline/count-datastore-totals.ts";
import type { DiffStats } from "../../../features/import-v2/pipeline/diff-strategy.ts";
import { highestEventSequence } from "../../../features/import-v2/pipeline/next-event-sequence.ts";
import { countNoticeableChanges } from "../../../features/import-v2/pipeline/noticeable-changes.ts";
import {
  type PersistenceMetadata,
  PersistenceStage,
} from "../../../features/import-v2/pipeline/persistence-stage.ts";
import { writePackageCsvs } from "../../../features/import-v2/pipeline/write-package-csvs.ts";
import { buildEventMetadataPath } from "../../../filesystem/paths/event-package-paths.ts";
import { buildVaultUri } from "../../../filesystem/paths/path-parser.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { captureRewindDerivedState } from "./capture-derived-state.ts";
import { completeRewind, reconcileRewindCommitMarker } from "./reconcile-rewinds.ts";
import { type ClearRemovedVectors, RewindEffects } from "./rewind-effects.ts";
import { advanceRewindCommitPhase, writeRewindCommitMarker } from "./rewind-journal.ts";
import {
  type DerivedStateClearPlan,
  REWIND_JOURNAL_SCHEMA_VERSION,
  type RewindCommitMarker,
  type RewindEventData,
} from "./rewind-marker.ts";
import type { CompletedRewind } from "./rewind-outcome.ts";
import {
  deriveRewindResourceSet,
  type RewindResourceSet,
  serializeRewindResourceSet,
} from "./rewind-resources.ts";
import { removeRewindSidecar, rewindSidecarPath } from "./rewind-sidecar.ts";
import { buildRewindFingerprint } from "./rewind-witnesses.ts";
import { noteWrittenRewind } from "./written-rewind.ts";

export interface RewindCommit {
  readonly context: PipelineContext;
  readonly dbClient: WorkerDbClient;
  readonly tempDb: TempDatabase;
  readonly vaultId: string;
  readonly vaultPath: string;
  readonly datastoreGuid: string;
  readonly datastoreId: number;
  readonly datastoreDir: string;
  readonly targetSequence: number;
  readonly sourceTipSequence: number;
  readonly diffStats: DiffStats;
  readonly graphProjectionEnabled: boolean;
  readonly clearRemovedVectors: ClearRemovedVectors;
}

interface PreparedRewind {
  readonly marker: RewindCommitMarker;
  readonly resources: RewindResourceSet;
}

const log = OTelLoggerFactory.getLogger("kestrune.datastore.rewind-commit");

const COUNT_ROOTS = `
  SELECT diff.diff_type AS type, COUNT(*) AS count FROM hierarchy
  CROSS JOIN diff_result AS diff ON diff.source_uid = hierarchy.source_uid
  WHERE hierarchy.level = 1 GROUP BY diff.diff_type`;
const COUNT_DELETED_ROOTS = `
  SELECT COUNT(*) AS count FROM diff_result AS diff INDEXED BY idx_diff_result_type_source_uid
  CROSS JOIN previous_state AS old ON old.source_uid = diff.source_uid
  WHERE diff.diff_type = 'deleted' AND old.container IS NULL`;

/** Writes a rewind into vault and data folder so that it is ended or undone after a crash at any moment. */
export async function commitRewindPackage(commit: RewindCommit): Promise<CompletedRewind> {
  const { datastoreDir } = commit;
  const { marker, resources } = await prepareRewind(commit);
  const effects = new RewindEffects({ ...commit, vault: commit.dbClient });
  try {
    await writeRewindCommitMarker(datastoreDir, marker);
    faultInjector.maybeThrow(FAULT_LABELS.REWIND_BEFORE_BLOCK_MUTATION);
    const written = await writeBlocks(commit, marker);
    faultInjector.maybeThrow(FAULT_LABELS.REWIND_AFTER_MUTATION_BEFORE_MARKER_ADVANCE);
    await advanceRewindCommitPhase(datastoreDir, marker.importId, "blocks-mutated");
    faultInjector.maybeThrow(FAULT_LABELS.REWIND_AFTER_BLOCK_MUTATION);
    await completeRewind(datastoreDir, written, effects);
  } catch (error) {
    await settleFailure(datastoreDir, marker, effects, error);
  }
  return describeOutcome(commit, marker, resources);
}

/** Does all that leaves no trace in the vault. */
async function prepareRewind(commit: RewindCommit): Promise<PreparedRewind> {
  const { vaultPath, dbClient, datastoreGuid, datastoreDir, context } = commit;
  const { importId } = context;
  const manager = new EventPackageManager(vaultPath);
  const event = await manager.createEventPackage(importId, {
    datastoreGuid,
    datasourceName: "rewind",
    importType: "update",
    lastRecordedSequence: highestEventSequence(dbClient, datastoreGuid),
  });
  const reaugmentImportId = randomUUID();
  try {
    const isOlderOwed = await hasOutgrownNewestPackage(commit);
    await writePackageCsvs(context, event, { datastoreDir, isOlderOwed });
    await manager.flushEventPackage(event);
    const resources = await deriveRewindResourceSet(commit);
    const captured = await captureRewindDerivedState({ ...commit, importId, reaugmentImportId });
    const plan = describeDerivedState(commit, { ...captured, reaugmentImportId });
    const marker = createMarker(commit, event, resources, plan);
    faultInjector.maybeThrow(FAULT_LABELS.REWIND_BEFORE_MARKER);
    return { marker, resources };
  } catch (error) {
    // An injected fault stands for a crash, which undoes nothing.
    if (!(error instanceof FaultInjectedError)) {
      await manager.rollbackEventPackage(event, messageOf(error));
      await removeRewindSidecar(rewindSidecarPath(datastoreDir, reaugmentImportId));
    }
    throw error;
  }
}

/** The package's changes have to lead from the newest package to this one, whatever the vault holds. */
async function hasOutgrownNewestPackage(commit: RewindCommit): Promise<boolean> {
  const { dbClient, datastoreId, datastoreDir, datastoreGuid, context } = commit;
  if (owesOlderPackage(dbClient.db, datastoreId, context.importId)) return true;
  return !(await hasNewestPackage(datastoreDir, highestEventSequence(dbClient, datastoreGuid)));
}

function describeDerivedState(
  { vaultId, diffStats, graphProjectionEnabled }: RewindCommit,
  captured: Pick<DerivedStateClearPlan, "removedBlockCount" | "reaugmentTempDbPath" | "reaugmentImportId">,
): DerivedStateClearPlan {
  const { added: blocksAdded, modified: blocksModified } = diffStats;
  return { vaultId, ...captured, blocksAdded, blocksModified, graphScheduled: graphProjectionEnabled };
}

function createMarker(
  commit: RewindCommit,
  { metadata }: EventPackage,
  resources: RewindResourceSet,
  derivedStateClearPlan: DerivedStateClearPlan,
): RewindCommitMarker {
  const { context, tempDb, dbClient, datastoreId, datastoreGuid, diffStats } = commit;
  const { targetSequence, sourceTipSequence } = commit;
  const tipBlockCount = countBlocks(dbClient.db, datastoreId);
  const stateNBlockCount = tipBlockCount + diffStats.added - diffStats.deleted;
  return {
    schemaVersion: REWIND_JOURNAL_SCHEMA_VERSION,
    importId: context.importId,
    datastoreGuid,
    targetSequence,
    sourceTipSequence,
    newEventSequence: metadata.sequence,
    eventGuid: randomUUID(),
    phase: "block-mutation-pending",
    startedAt: metadata.startedAt,
    eventData: buildRewindEventData(commit, metadata.sequence, resources),
    resourceManifestPlan: serializeRewindResourceSet(resources),
    preMutationFingerprint: buildRewindFingerprint(tempDb, { tipBlockCount, stateNBlockCount }),
    derivedStateClearPlan,
  };
}

function buildRewindEventData(
  commit: RewindCommit,
  eventSequence: number,
  { reconstructedResourceCount }: RewindResourceSet,
): RewindEventData {
  const { context, vaultId, datastoreId, datastoreGuid, diffStats } = commit;
  const { targetSequence, sourceTipSequence } = commit;
  const { wordCount, charCount: characterCount, blockCount } = countDatastoreTotals(context);
  const noticeable = countNoticeableChanges(context);
  return {
    datastoreId,
    datastoreGuid,
    addedBlocks: diffStats.added,
    changedBlocks: noticeable.blocks,
    deletedBlocks: diffStats.deleted,
    unchangedBlocks: diffStats.unchanged + diffStats.modified - noticeable.blocks,
    ...computeRewindRootStats(commit.tempDb, noticeable.roots),
    wordCount,
    characterCount,
    targetSequence,
    sourceTipSequence,
    reconstructedBlockCount: blockCount,
    reconstructedResourceCount,
    eventSequence,
    noPackage: 0,
    eventPackagePath: buildVaultUri(
      vaultDatabaseName(vaultId),
      buildEventMetadataPath(datastoreGuid, eventSequence),
    ),
    metadata: JSON.stringify({
      datasourceName: "rewind",
      targetSequence,
      sourceTipSequence,
      entries: noticeable.entries,
    }),
  };
}

function computeRewindRootStats(tempDb: TempDatabase, changedRootBlocks: number) {
  const rows = tempDb.all<{ type: string; count: number }>(COUNT_ROOTS);
  const counts = new Map(rows.map(({ type, count }) => [type, count]));
  return {
    addedRootBlocks: counts.get("added") ?? 0,
    changedRootBlocks,
    unchangedRootBlocks: (counts.get("unchanged") ?? 0) + (counts.get("modified") ?? 0) - changedRootBlocks,
    deletedRootBlocks: tempDb.get<{ count: number }>(COUNT_DELETED_ROOTS)!.count,
  };
}

/** Gives the marker with what only the writing could tell. */
async function writeBlocks(commit: RewindCommit, marker: RewindCommitMarker): Promise<RewindCommitMarker> {
  const { context, dbClient, datastoreId } = commit;
  const noteInVault = () => {
    noteWrittenRewind(dbClient.db, datastoreId, marker.eventGuid);
    // The staged package tells of all changes up to here, and it will be committed whatever happens.
    settleOwedPackage(dbClient.db, datastoreId, { isOlderOwed: false });
  };
  context.setRef("claimCommit", () => {
    context.cancellationToken.throwIfCancelled();
    noteInVault();
  });
  await new PersistenceStage(dbClient).execute(context);
  const { added, modified, deleted } = commit.diffStats;
  // Without changes there was no transaction.
  if (added + modified + deleted === 0) dbClient.db.transaction(noteInVault);
  const { activity } = context.getStageMetadata<PersistenceMetadata>("persistence")!.statistics;
  const { actualBlocksDeleted, cascadeDeletedBlocks, actualBlockCountAfter, countIdentityResidual } =
    activity;
  const metadata = JSON.stringify({
    ...parseRecord(marker.eventData.metadata),
    actualBlocksDeleted,
    cascadeDeletedBlocks,
    actualBlockCountAfter,
    countIdentityResidual,
  });
  return { ...marker, phase: "blocks-mutated", eventData: { ...marker.eventData, metadata } };
}

/** Ends or undoes at once what has failed: later, imports would have changed the blocks. */
async function settleFailure(
  datastoreDir: string,
  marker: RewindCommitMarker,
  effects: RewindEffects,
  error: unknown,
): Promise<void> {
  if (error instanceof FaultInjectedError) throw error;
  const { datastoreGuid, importId } = marker;
  log.error("A rewind failed and is settled now", { datastoreGuid, importId, error: messageOf(error) });
  const settled = await reconcileRewindCommitMarker(datastoreDir, marker, effects).catch((failure) => {
    log.error("The rewind is settled when the datastore is opened next", {
      datastoreGuid,
      importId,
      error: messageOf(failure),
    });
    return undefined;
  });
  if (settled?.outcome !== "rolled-forward") throw error;
}

function describeOutcome(
  { context, diffStats, targetSequence, sourceTipSequence }: RewindCommit,
  marker: RewindCommitMarker,
  resources: RewindResourceSet,
): CompletedRewind {
  const written = context.getStageMetadata<PersistenceMetadata>("persistence")?.statistics.activity;
  const { added: resurrected, modified, deleted, unchanged } = diffStats;
  const blockCountAfter = marker.eventData.reconstructedBlockCount ?? 0;
  const plan = marker.derivedStateClearPlan;
  const isOwed = plan && plan.removedBlockCount + resurrected + modified > 0;
  return {
    status: "completed",
    newEventSequence: marker.newEventSequence,
    targetSequence,
    sourceTipSequence,
    stats: { resurrected, modified, deleted, unchanged, blockCountAfter },
    cascadeDeletedBlocks: written?.cascadeDeletedBlocks ?? 0,
    resourcesCarriedForward: resources.derivedVsManifestReconciliation,
    derivedStateClearPlan: isOwed ? plan : null,
  };
}
