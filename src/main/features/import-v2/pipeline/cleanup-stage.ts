/*
 * Ends an import by settling what stays of it. The stage describes the datastore, notes what was
 * read and set, and then takes one of two paths. A run with no differences and nothing missing on
 * disk leaves only an event record; any other run writes a numbered package under the datastore's
 * lock and records it afterwards. The description comes first because its isOlderOwed flag helps
 * to choose the path. Both paths provide the "cleanup" metadata, and temporary attachment folders
 * go last.
 */
import type { EntryChanges } from "../../../../../shared/imports/entry-changes.ts";
import type { ImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import { recordTypedEvent } from "../../../database/vault/events/record-typed-event.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { compactCommittedEvent } from "../packages/compact-committed-event.ts";
import { acquireDatastoreLock } from "../packages/datastore-write-lock.ts";
import type { EventPackage } from "../packages/event-package.ts";
import { EventPackageManager } from "../packages/event-package-manager.ts";
import { FaultInjectedError } from "../packages/fault-injector.ts";
import { hasLostArchive } from "../packages/has-lost-archive.ts";
import { hasLostAttachment } from "../packages/has-lost-attachment.ts";
import { makeDatastoreFolder } from "../packages/make-datastore-folder.ts";
import { hasNewestPackage } from "../packages/newest-package.ts";
import { markPackageOwed } from "../packages/owed-package.ts";
import { preflightEvent } from "../packages/preflight-event.ts";
import { TransactionCoordinator } from "../packages/transaction-coordinator.ts";
import { waitForDatastoreLock } from "../packages/wait-for-datastore-lock.ts";
import { noteChosenFiles } from "../shared/source-files/note-chosen-files.ts";
import { cleanupTemporaryResourceDirs } from "./cleanup-temporary-resource-dirs.ts";
import type { ContextPipelineStage } from "./context-pipeline-stage.ts";
import type { DiffMetadata } from "./diff-strategy.ts";
import { findReadPlace } from "./followed-place.ts";
import { judgeReadState, noteAgeOfCopy, noteReadState } from "./gate/read-state.ts";
import { describeImportedDatastore, type ImportedDatastore, toEventContext } from "./imported-datastore.ts";
import { noteSettings } from "./kept-settings.ts";
import { highestEventSequence } from "./next-event-sequence.ts";
import { noteSourcePlace } from "./note-source-place.ts";
import type { PersistenceMetadata } from "./persistence-stage.ts";
import { reconcileCommittedBlockCount } from "./reconcile-committed-block-count.ts";
import { activateDatastore, recordPackagedEvent } from "./record-packaged-event.ts";
import { markRepairs } from "./repairs/mark-repairs.ts";
import { resolveEventSequence } from "./resolve-event-sequence.ts";
import type { TransformationMetadata } from "./transformation-stage.ts";
import { type WrittenEventPackage, writeEventPackage } from "./write-event-package.ts";

/**
 * Only success is certain to be there. The path without a package adds nothing but entries, so
 * readers of the other figures need a default for them.
 */
export interface CleanupStageMetadata {
  readonly success: boolean;
  readonly entries?: EntryChanges;
  readonly resourceCount?: number;
  readonly resourcesCopied?: number;
  /** How many of them the event before didn't have. */
  readonly resourcesAdded?: number;
  /** How many of them have the same bytes as another one. */
  readonly resourcesDeduplicated?: number;
  /**
   * True only when bytes were copied: an archive with a total of 0 bytes counts as not archived.
   */
  readonly sourceArchived?: boolean;
  readonly sourceArchiveSize?: number;
  /**
   * A committed package has "event-package" and "evaluation-report" here; "resources" and
   * "source-archive" join them only when something was copied for them.
   */
  readonly artifactsReady?: readonly string[];
}

// Others read the temporary database after the import, so whoever opened it closes it.
const TEMP_DB_PARTICIPANT = { close: async () => {} };

/** Makes a durable event of an import: a package in the datastore's folder, and a record in the vault. */
export class CleanupStage implements ContextPipelineStage {
  readonly name = "cleanup";
  /**
   * The orchestrator wants at least one row in each of these before the stage runs, so an empty
   * table holds it back just as a missing one does.
   */
  readonly requiresTables = ["new_state", "diff_result", "hierarchy"];
  /**
   * The "diff" metadata is read as well but not demanded: without it the stage writes a package.
   */
  readonly requiresMetadata = ["persistence", "transformation"];
  readonly providesMetadata = "cleanup";

  readonly #dbClient: WorkerDbClient;

  constructor(dbClient: WorkerDbClient) {
    this.#dbClient = dbClient;
  }

  async execute(context: PipelineContext): Promise<void> {
    const transformation = context.getStageMetadata<TransformationMetadata>("transformation");
    // Must precede the choice below, since a lost package found here forces a new one even for an
    // unchanged source.
    const datastore = await this.#describeDatastore(context);
    await markRepairs(context, this.#dbClient.db, datastore);
    // The vault has its blocks by now, however the rest goes.
    if (context.refs.eventType === "import") await judgeReadState(context, this.#dbClient.db);
    noteReadState(context, this.#dbClient.db, findReadPlace(context, this.#dbClient.db));
    noteSourcePlace(this.#dbClient.db, context);
    noteSettings(this.#dbClient, context);
    await noteChosenFiles(context, this.#dbClient.db);
    if (await hasNothingToKeep(context, datastore)) await this.runZeroDiffShortCircuit(context, datastore);
    else await this.#commitEvent(context, datastore);
    // Waits until the chosen path is done, because the attachments may still be read from these
    // folders. Without the transformation's metadata there is nothing to remove.
    await cleanupTemporaryResourceDirs(transformation?.temporaryResourceDirs ?? [], context);
  }

  /** When the newest package is not that of the vault's newest event, the next one makes up for it. */
  async #describeDatastore(context: PipelineContext): Promise<ImportedDatastore> {
    const datastore = describeImportedDatastore(context, this.#dbClient);
    const { datastoreDir, datastoreGuid, isOlderOwed } = datastore;
    const newest = highestEventSequence(this.#dbClient, datastoreGuid);
    // A highest sequence of 0 means that no event has a number yet, so nothing can be lost. With 4
    // as the newest event and no package for it, isLost is true, and hasNothingToKeep then answers
    // false whatever the diff says.
    const isLost = newest > 0 && !(await hasNewestPackage(datastoreDir, newest));
    if (!isLost) return datastore;
    context.logger.warn("[CleanupStage] The newest event package is not that of the newest event", {
      datastoreGuid,
      newest,
    });
    return { ...datastore, isOlderOwed: isOlderOwed || isLost };
  }

  /** An unchanged source leaves a record in the vault, but no package. */
  async runZeroDiffShortCircuit(context: PipelineContext, datastore: ImportedDatastore): Promise<void> {
    const { importId, logger, refs } = context;
    const { datastoreId, eventId, statistics } = datastore;
    logger.info("[CleanupStage] Idempotent rerun: zero diffs, short-circuiting", { importId, datastoreId });
    context.emitProgress(60, "Recording typed event (zero-diff)");
    await this.#reconcileBlockCount(context, datastoreId, statistics);
    // The number reserved when the context was prepared is given up, as no package will bear it.
    // This has to happen before the event's context is built for the record below.
    context.setRef("eventSequence", null);
    await recordTypedEvent(this.#dbClient, toEventContext(context, datastore), statistics);
    const { eventType } = refs;
    logger.info("[CleanupStage] Typed event recorded (zero-diff)", { eventType, eventId });
    // The event is recorded by now, so a failed activation is only logged and the import still
    // ends as a success.
    try {
      await activateDatastore(this.#dbClient, datastoreId);
    } catch (error) {
      const failure = "Failed to activate datastore on zero-diff rerun; startup cleanup will recover";
      logger.error(`[CleanupStage] ${failure}`, error);
    }
    context.emitProgress(100, "Idempotent rerun complete (zero diffs)");
    this.#provide(context, { success: true, entries: statistics.entries });
  }

  /**
   * Holds the datastore's lock from before the package gets its number until the older event is
   * compacted. The vault's record follows the package, so it never speaks of one that wasn't
   * committed.
   */
  async #commitEvent(context: PipelineContext, datastore: ImportedDatastore): Promise<void> {
    const { importId, refs } = context;
    const { datastoreDir, datastoreGuid, datastoreId, isOlderOwed } = datastore;
    context.emitProgress(5, "Preparing event package");
    // Without changes to the blocks, nobody has done so yet.
    if (context.getStageMetadata<PersistenceMetadata>("persistence")?.written === 0) {
      // A strict comparison with 0: persistence that has written blocks is taken to have made this
      // check already.
      await preflightEvent(context, this.#dbClient, { isAtomic: false });
    }
    // The debt is noted before the datastore's folder is touched, so an import that breaks off
    // later leaves word of it in the vault.
    markPackageOwed(this.#dbClient.db, datastoreId, context);
    await makeDatastoreFolder(context.executionContext, this.#dbClient, datastoreGuid);
    // Taken before the package is created, because its number depends on what lies in the folder.
    // It stands outside the try, since a lock that wasn't obtained needs no release.
    const lock = await waitForDatastoreLock(() => acquireDatastoreLock(datastoreDir, { importId }));
    try {
      const written = await this.#commitPackage(context, datastore);
      const { statistics } = written.options;
      // A reparse brings no attachments: the next import still has to.
      const owed = { isOlderOwed: isOlderOwed && refs.isReparseMode === true };
      await recordPackagedEvent(this.#dbClient, toEventContext(context, datastore), statistics, owed);
      await this.#reconcileBlockCount(context, datastoreId, statistics);
      // Read only now, because creating the package has replaced the number from the preparation
      // by the settled one. It can't be null here: only the path without a package sets that.
      const newEventSequence = refs.eventSequence!;
      await compactCommittedEvent({ context, datastoreDir, datastoreGuid, newEventSequence });
      context.emitProgress(100, "Event package committed");
      this.#provide(context, describePackage(context, written));
    } finally {
      // Runs after a failure too; otherwise the next import into this datastore would find the
      // lock still held.
      await lock.release();
    }
  }

  /**
   * Creates the package, prepares the transaction, writes the files and commits, in that order.
   * The rollback covers what happens after the preparation; a failure before that goes straight to
   * the caller.
   */
  async #commitPackage(context: PipelineContext, datastore: ImportedDatastore): Promise<WrittenEventPackage> {
    const manager = new EventPackageManager(context.executionContext.vaultPath);
    const event = await this.#createEventPackage(context, datastore, manager);
    const transaction = new TransactionCoordinator(manager, this.#dbClient);
    await transaction.prepare(TEMP_DB_PARTICIPANT, event, context.tempDb);
    try {
      const written = await writeEventPackage(context, datastore, event);
      context.emitProgress(80, "Committing event package");
      // The options come from the writer, so the commit works with the statistics of what was
      // really written. The caller takes its statistics for the record from the same object.
      await transaction.commit(written.options);
      return written;
    } catch (error) {
      // An injected fault stands for a crash, which undoes nothing.
      if (!(error instanceof FaultInjectedError) && !transaction.isFinalized()) {
        // A failed rollback is logged and not thrown, so the caller still gets the error that
        // started it. A transaction that is already final is left as it is.
        await transaction.rollback(messageOf(error)).catch((failure) => {
          context.logger.error("[CleanupStage] The event package could not be rolled back", failure);
        });
      }
      throw error;
    }
  }

  /**
   * Brings two numbers together: the one the manager allocates for the folder and the one counted
   * in the vault. The settled number goes into the context, where the later steps read it.
   */
  async #createEventPackage(
    context: PipelineContext,
    { datastoreGuid }: ImportedDatastore,
    manager: EventPackageManager,
  ): Promise<EventPackage> {
    const { importId, logger, refs, input } = context;
    const transformation = context.getStageMetadata<TransformationMetadata>("transformation");
    // The vault's highest number goes along, so that events without a folder on disk are known to
    // the manager as well.
    const event = await manager.createEventPackage(importId, {
      datastoreGuid,
      datasourceName: transformation?.datasourceName ?? input.datasourceName,
      importType: resolveCleanupImportType(context),
      lastRecordedSequence: highestEventSequence(this.#dbClient, datastoreGuid),
    });
    const fsAllocatedSequence = event.metadata.sequence;
    // This number was reckoned during the preparation, before the lock was held. Another import
    // may have added an event since, so the two can differ.
    const dbCountSequence = refs.eventSequence;
    context.setRef(
      "eventSequence",
      resolveEventSequence({ fsAllocatedSequence, dbCountSequence, importId, datastoreGuid, logger }),
    );
    noteAgeOfCopy(context, this.#dbClient.db);
    return event;
  }

  async #reconcileBlockCount(
    context: PipelineContext,
    datastoreId: number,
    statistics: ImportStatistics,
  ): Promise<void> {
    await reconcileCommittedBlockCount({
      dbClient: this.#dbClient,
      datastoreId,
      statistics,
      logger: context.logger,
      // The arrow keeps the call bound to the context; the bare method would lose its this.
      pushWarning: (warning) => context.pushWarning(warning),
      regionScope: context.refs.regionScope,
    });
  }

  #provide(context: PipelineContext, metadata: CleanupStageMetadata): void {
    context.provide(this.providesMetadata, metadata);
  }
}

/**
 * Goes from cheap to costly checks: the counts first, then the archive, then the stream of
 * attachments. Counts of 0, 0 and 0 with nothing lost give true; a single added block gives false
 * at once. Missing diff figures also give false, so in doubt a package is written.
 */
async function hasNothingToKeep(
  context: PipelineContext,
  { datastoreDir, isOlderOwed }: ImportedDatastore,
): Promise<boolean> {
  const stats = context.getStageMetadata<DiffMetadata>("diff")?.stats;
  if (!stats || stats.added + stats.modified + stats.deleted > 0 || isOlderOwed) return false;
  // The assertion rests on requiresMetadata, which names "transformation".
  const { resources, sourceArchive } = context.getStageMetadata<TransformationMetadata>("transformation")!;
  const isByHand = context.input.importType === "manual";
  if (sourceArchive && (await hasLostArchive(datastoreDir, { isByHand }))) return false;
  // A run without attachments can't have lost one, so undefined resources give true here.
  return !(resources && (await hasLostAttachment(resources.stream(), datastoreDir, context)));
}

/**
 * The fallback matters for a context with adopted references, which get no event type from the
 * orchestrator.
 */
function resolveCleanupImportType({ refs }: PipelineContext): string {
  return refs.eventType ?? "import";
}

function describePackage(
  context: PipelineContext,
  { options, resources, sourceArchive }: WrittenEventPackage,
): CleanupStageMetadata {
  const transformation = context.getStageMetadata<TransformationMetadata>("transformation");
  // The figures below rest on this list. With copied files of the hashes a, a and b, the second of
  // which is known, resourcesCopied is 3, resourcesAdded is 2 and resourcesDeduplicated is 3 - 2 =
  // 1. The resourceCount comes from the transformation instead and includes what wasn't copied.
  const copied = resources.filter((resource) => resource.copied);
  const sourceArchived = sourceArchive !== undefined && sourceArchive.totalBytesCopied > 0;
  return {
    // The commit of the attachments has left its own figures.
    ...context.getStageMetadata<CleanupStageMetadata>("cleanup"),
    success: true,
    entries: options.statistics.entries,
    resourceCount: transformation?.resources?.count ?? 0,
    resourcesCopied: copied.length,
    resourcesAdded: copied.filter(({ isKnown }) => !isKnown).length,
    resourcesDeduplicated: copied.length - new Set(copied.map(({ hashFilename }) => hashFilename)).size,
    sourceArchived,
    sourceArchiveSize: sourceArchive?.totalBytesCopied ?? 0,
    artifactsReady: [
      "event-package",
      "evaluation-report",
      ...(copied.length > 0 ? ["resources"] : []),
      ...(sourceArchived ? ["source-archive"] : []),
    ],
  };
}
