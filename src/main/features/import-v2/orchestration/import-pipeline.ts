import type { MessagePort } from "node:worker_threads";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../../services/datastore/datastore-metadata-kv.ts";
import { runUnderRegionReconcileWriteLock } from "../../../services/datastore/write-lock/run-under-region-reconcile-write-lock.ts";
import { findPackedSource, unpackSource } from "../archives/unpack-source.ts";
import type { ImportExecutionContext } from "../framework/import-execution-context.ts";
import type { ImportFolders } from "../framework/import-folders.ts";
import type { TempDbManager } from "../framework/temp-db-manager.ts";
import type { CommitGateAnswer } from "../pipeline/import-progress-messages.ts";
import type { ImportWorkerSuccess } from "../pipeline/import-worker-result.ts";
import { readKeptSettings } from "../pipeline/kept-settings.ts";
import type { ActiveImport } from "./active-import.ts";
import type { ActiveImports } from "./active-imports.ts";
import { buildImportSummary } from "./build-import-summary.ts";
import { datastoreGuidOf } from "./datastore-guid-of.ts";
import { explainFailure } from "./explain-failure.ts";
import { findCompanionPaths } from "./find-companion-paths.ts";
import type { ImportAnnouncer } from "./import-announcer.ts";
import { referencedPathOf, sourcePathsOf, validateImportSourceAvailability } from "./import-source.ts";
import { type ImportVault, openImportVault } from "./import-vaults.ts";
import type { ImportWorkerExecutor } from "./import-worker-executor.ts";
import {
  clearInterruptedImport,
  discardUnfinishedImport,
  readmitFailedDatastore,
  settleDatastoreFolder,
} from "./interrupted-datastore.ts";
import { openDatastore, takeDatastoreFindings } from "./open-datastore.ts";
import { buildPrimaryFailureReport } from "./primary-failure-report.ts";
import { requireCurrentArchive } from "./reprocess/require-current-archive.ts";
import { resolveCredentialsForPlugin } from "./resolve-credentials.ts";
import { resolveDatastoreNumericIdForRegionReconcile } from "./resolve-region-datastore.ts";
import { requireCurrentPlace } from "./schedules/require-current-place.ts";
import { describeTarget, findMadeDatastore, findTargetDatastore } from "./target-datastore.ts";
import { inVaultTurn } from "./vault-turn.ts";
import { normalizeWorkerError, serializeWorkerError } from "./worker-execution-error.ts";

export interface ImportPipelineParts {
  readonly logger: NamedLogger;
  readonly imports: Pick<ActiveImports, "emitProgress">;
  readonly announcer: Pick<ImportAnnouncer, "started" | "completed" | "failed">;
  readonly executor: Pick<ImportWorkerExecutor, "execute">;
  readonly tempDbs: Pick<TempDbManager, "create" | "close">;
  readonly folders: Pick<ImportFolders, "create" | "remove">;
  /** Whether anybody reads the temporary database of a finished import, and deletes it in the end. */
  readonly isTempDbNeeded: () => boolean;
  /** Has the window read the vault's datastores again. */
  readonly announceChange: (vaultId: string, datastoreId: number) => void;
  /** Starts those for which there is room by now. */
  readonly letOthersStart: () => void;
}

/** Secrets that are not locked are read sooner. */
const UNLOCKED_WITHIN_MS = 1000;

/** Takes single imports from their start to their end. */
export class ImportPipeline {
  readonly #parts: ImportPipelineParts;
  #isStopping = false;

  constructor(parts: ImportPipelineParts) {
    this.#parts = parts;
  }

  /** Whatever fails from now on was interrupted, and is left to the next start. */
  stop(): void {
    this.#isStopping = true;
  }

  /** Tells by itself how the import ends. */
  async executeImportPipeline(active: ActiveImport): Promise<void> {
    const { logger, tempDbs } = this.#parts;
    let result: ImportWorkerSuccess;
    try {
      const vault = await openImportVault(active.input.vaultId);
      this.#joinOthers(active, vault);
      const { datastoreId } = active.input;
      // Not in the import's turn: to repair the datastore may take one as well.
      if (datastoreId) await openDatastore(vault, datastoreId);
      await this.#unlockCredentials(active);
      result = await inVaultTurn(active, logger, () => this.#runUnderRegionLock(active, vault));
    } catch (error) {
      this.#fail(active, error);
      await tempDbs.close(active.importId);
      return;
    }
    await this.#complete(active, result);
  }

  /** The imports that it may join have ended: into each vault, they go one after the other. */
  #joinOthers(active: ActiveImport, vault: ImportVault): void {
    const target = findMadeDatastore(vault, active.input);
    if (!target) return;
    active.input = { ...active.input, ...describeTarget(target, active.input) };
    // As an update from now on.
    this.#parts.announcer.started(active);
  }

  /** The user may take hours to do so. Neither the vault nor who cancels the import waits for that. */
  async #unlockCredentials(active: ActiveImport): Promise<void> {
    const { input, cancellationToken } = active;
    const cancellation = Promise.withResolvers<void>();
    const unlink = cancellationToken.onCancel(() => cancellation.resolve());
    const timer = setTimeout(() => {
      active.waitsForUser = true;
      this.#parts.letOthersStart();
    }, UNLOCKED_WITHIN_MS);
    try {
      await Promise.race([resolveCredentialsForPlugin(input), cancellation.promise]);
    } finally {
      clearTimeout(timer);
      active.waitsForUser = false;
      unlink();
    }
    cancellationToken.throwIfCancelled();
  }

  /** Only in its turn, which can take hours to come: meanwhile, people write in the documents of the same datastore. */
  #runUnderRegionLock(active: ActiveImport, vault: ImportVault): Promise<ImportWorkerSuccess> {
    const { regionScope } = active.input;
    const datastoreId =
      regionScope && resolveDatastoreNumericIdForRegionReconcile(active, vault, this.#parts.logger);
    return runUnderRegionReconcileWriteLock({ regionScope, datastoreId }, () =>
      this.#runInTurn(active, vault),
    );
  }

  async #runInTurn(active: ActiveImport, vault: ImportVault): Promise<ImportWorkerSuccess> {
    try {
      // One whose turn comes only now has not begun.
      this.#requireTime();
      await this.#tellOfWork(active);
      return await this.#runInWorker(active, vault);
    } catch (error) {
      this.#fail(active, error);
      // Before anybody else gets to work on the datastore.
      if (!this.#isStopping) await this.#discard(active, vault);
      throw error;
    }
  }

  #requireTime(): void {
    if (this.#isStopping) throw new Error("The application is closing");
  }

  async #tellOfWork({ importId, beforeWork }: ActiveImport): Promise<void> {
    try {
      await beforeWork?.(importId);
    } catch (error) {
      this.#parts.logger.warn("That the import begins could not be noted", { importId, error });
    }
  }

  async #runInWorker(active: ActiveImport, vault: ImportVault): Promise<ImportWorkerSuccess> {
    const { folders } = this.#parts;
    try {
      return await this.#runInFolder(active, vault);
    } finally {
      await folders.remove(active.importId);
    }
  }

  async #runInFolder(active: ActiveImport, vault: ImportVault): Promise<ImportWorkerSuccess> {
    const { executor, tempDbs } = this.#parts;
    const { importId, cancellationToken, commitRace } = active;
    await validateImportSourceAvailability(active.input);
    const { datastoreId } = active.input;
    const request = datastoreId ? await this.#prepareUpdate(active, vault, datastoreId) : active.input;
    const tempDir = await this.#parts.folders.create(importId, vault.path);
    const importInput = await this.#unpack(active, request, tempDir);
    const tempDb = await tempDbs.create(importId);
    // Only the worker works with it.
    await tempDb.close();
    const executionContext = {
      ...(await this.#buildExecutionContext(importInput, vault, tempDir)),
      givenSource: request.source,
    };
    cancellationToken.throwIfCancelled();
    this.#requireTime();
    const datastoreFindings = datastoreId && takeDatastoreFindings(datastoreId);
    const result = await executor.execute({
      importId,
      importInput,
      executionContext,
      commitRace,
      vaultId: vault.id,
      vaultPath: vault.path,
      tempDbPath: tempDb.dbPath,
      debug: false,
      ...(datastoreFindings && { datastoreFindings }),
      onGateRequest: (port) => this.#letCommit(importId, port),
    });
    // Its thread may have finished just before it was to be stopped.
    cancellationToken.throwIfCancelled();
    active.result = result;
    return result;
  }

  /** Gives the request with the settings that it takes over from earlier imports. */
  async #prepareUpdate(
    { input }: ActiveImport,
    vault: ImportVault,
    datastoreGuid: string,
  ): Promise<ActiveImport["input"]> {
    const { id } = findTargetDatastore(vault, datastoreGuid);
    await readmitFailedDatastore(vault, datastoreGuid);
    // To parse a datastore anew takes what it has.
    if (!input.forceReparse) {
      await clearInterruptedImport(vault, datastoreGuid, () => this.#isStopping);
    }
    const { sourceEventSequence } = input.metadata ?? {};
    if (sourceEventSequence !== undefined) {
      requireCurrentArchive(vault, { id, guid: datastoreGuid }, sourceEventSequence);
    }
    requireCurrentPlace(vault.connect(), id, input);
    const kept = readKeptSettings(createQueryBuilderDatastoreMetadataKv(vault.connect()), id);
    return { ...input, pluginConfig: { ...kept, ...input.pluginConfig } };
  }

  /** What is unpacked goes with the import's temporary folder. */
  async #unpack(
    active: ActiveImport,
    request: ActiveImport["input"],
    parent: string,
  ): Promise<ActiveImport["input"]> {
    const archive = findPackedSource(request);
    if (!archive) return request;
    const { imports, logger } = this.#parts;
    const tell = (percent: number, message: string) =>
      imports.emitProgress(active.importId, "unpacking", percent, message);
    tell(0, "Unpacking the archive");
    const tellProgress = (done: number, total: number) =>
      tell((done / total) * 100, `Unpacked ${done}/${total} files`);
    return unpackSource(active, request, { ...archive, parent, logger, tellProgress });
  }

  /** The only place that holds the secrets of a web service, and only while the import runs. */
  async #buildExecutionContext(
    input: ActiveImport["input"],
    { id, path, databasePath, userId }: ImportVault,
    tempDir: string,
  ): Promise<ImportExecutionContext> {
    const resolvedCredentials = await resolveCredentialsForPlugin(input);
    const referencedPath = referencedPathOf(input.source);
    const sourcePaths = referencedPath ? [referencedPath] : sourcePathsOf(input.source);
    return {
      userId,
      vaultId: id,
      vaultPath: path,
      readablePaths: [path, tempDir, ...sourcePaths, ...findCompanionPaths(input)],
      writablePaths: [path, tempDir],
      dbPath: databasePath,
      tempDir,
      importSourcePath: sourcePaths[0] ?? "",
      externalResourcesPath: "",
      ...(resolvedCredentials && { resolvedCredentials }),
    };
  }

  /** The import holds the vault's gate since before its worker started. */
  #letCommit(importId: string, port: MessagePort): void {
    const { imports } = this.#parts;
    const stage = "writing-database";
    const answer: CommitGateAnswer = { type: "commit-gate-proceed" };
    imports.emitProgress(importId, stage, 85, "Waiting for vault write lock…", { waitingOnGate: true });
    port.postMessage(answer);
    imports.emitProgress(importId, stage, 88, "Acquired vault write lock", { waitingOnGate: false });
  }

  async #complete(active: ActiveImport, result: ImportWorkerSuccess): Promise<void> {
    const { logger, announcer, tempDbs, isTempDbNeeded, announceChange } = this.#parts;
    const isKept = isTempDbNeeded();
    await tempDbs.close(active.importId, !isKept);
    active.partialStatistics = result.statistics;
    const completion = announcer.completed(active, result, { isTempDbKept: isKept });
    logger.info("Import completed", { summary: buildImportSummary(completion) });
    if (result.datastoreId !== undefined) announceChange(active.input.vaultId, result.datastoreId);
  }

  #fail(active: ActiveImport, thrown: unknown): void {
    if (active.failed) return;
    active.failed = true;
    const { logger, announcer } = this.#parts;
    const { importId, cancellationToken } = active;
    if (cancellationToken.cancelled || this.#isStopping) {
      logger.info("Import stopped", { importId, reason: messageOf(thrown) });
      return;
    }
    const error = normalizeWorkerError(thrown);
    const diagnostics = buildPrimaryFailureReport(active, error);
    logger.error("Import failed", { importId, error: serializeWorkerError(thrown), diagnostics });
    announcer.failed(active, explainFailure(error, active.input.source));
  }

  async #discard(active: ActiveImport, vault: ImportVault): Promise<void> {
    const { logger, tempDbs, announceChange } = this.#parts;
    const shouldAbort = () => this.#isStopping;
    const ended = { importId: active.importId, datastoreGuid: datastoreGuidOf(active) };
    // On a full drive, there may be no other room in which to tidy up.
    await tempDbs.close(active.importId);
    await settleDatastoreFolder(vault, ended, logger);
    const discardedId = await discardUnfinishedImport(vault, ended, logger, shouldAbort);
    // An update keeps what it had written completely.
    const datastoreId = discardedId ?? active.input.metadata?.resolvedDatastoreNumericId;
    if (datastoreId !== undefined) announceChange(vault.id, datastoreId);
  }
}
