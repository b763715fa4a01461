import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { emptyImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import { WorkerLoggerAdapter } from "../../../../../shared/logging/worker-logger-adapter.ts";
import { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { WorkerFsApi } from "../../../filesystem/worker/worker-fs-api.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { createRawDatastoreMetadataKv } from "../../../services/datastore/datastore-metadata-kv.ts";
import { CancellationToken } from "../framework/cancellation-token.ts";
import { ImportError, ImportErrorCode } from "../framework/import-error.ts";
import type { ImportExecutionContext } from "../framework/import-execution-context.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { TempDatabase } from "../framework/temp-database.ts";
import { NoRoomError } from "../packages/no-room-error.ts";
import {
  recordLocalAiSyncFailureStatus,
  recordLocalAiSyncSuccessStatus,
} from "../plugins/local-ai/sync/sync-metadata.ts";
import { nameCopies } from "../shared/source-files/name-copies.ts";
import { checkChosenFiles } from "../shared/source-files/note-chosen-files.ts";
import { cleanupTemporaryResourceDirs } from "./cleanup-temporary-resource-dirs.ts";
import { CommitGateAbortedError, waitForCommitGateResponse } from "./commit-gate-handshake.ts";
import { claimCommit } from "./commit-race.ts";
import { ContextPipelineOrchestrator } from "./context-pipeline-orchestrator.ts";
import { createImportStages } from "./create-import-stages.ts";
import { createStageLogger } from "./create-stage-logger.ts";
import { ImportPluginRegistry } from "./import-plugin-registry.ts";
import type { ImportResult } from "./import-result.ts";
import type { ImportWorkerFailure, ImportWorkerResult, ImportWorkerSuccess } from "./import-worker-result.ts";
import type { ImportWorkerTask } from "./import-worker-task.ts";
import { ProgressPort } from "./progress-port.ts";
import { forgetRecoverySource } from "./recovery-source.ts";
import { setRunningImport, watchForCrashes } from "./running-import.ts";
import { TestPlugin } from "./test-plugin.ts";
import type { TransformationMetadata } from "./transformation-stage.ts";
import { getV2PluginRegistry } from "./v2-plugin-registry.ts";

const PREPARATION_STAGE_NAMES = [
  "extraction",
  "transformation",
  "duplicate-resolution",
  "diff",
  "hierarchy",
  "parsing",
];
const COMMIT_STAGE_NAMES = ["persistence", "cleanup"];

/** Runs one import in a worker thread. Its failure is a result as well. */
export async function runImportTask(task: ImportWorkerTask): Promise<ImportWorkerResult> {
  const run = new ImportRun(task);
  watchForCrashes();
  setRunningImport(run);
  try {
    return buildImportWorkerEnvelope(run.logger, await run.finish());
  } finally {
    setRunningImport(undefined);
    await run.closeDatabases();
  }
}

class ImportRun {
  readonly logger: WorkerLoggerAdapter;
  readonly port: ProgressPort;
  readonly #task: ImportWorkerTask;
  readonly #cancellationToken = new CancellationToken();
  readonly #tempDb: TempDatabase;
  readonly #vault: WorkerDbClient;
  #lastStage = "extracting";
  #context: PipelineContext | undefined;

  constructor(task: ImportWorkerTask) {
    const { taskId, data, executionContext } = task;
    this.#task = task;
    this.port = new ProgressPort(task._progressPort);
    this.logger = WorkerLoggerAdapter.getLogger("kestrune.worker.import-v2", {
      workerId: taskId,
      workerType: "import",
      streamLevels: ["warn", "error"],
      onRecord: (record) => {
        const isSent = this.port.post({ type: "log-record", record });
        if (!isSent) throw new Error("worker log progress port unavailable");
      },
    });
    const { tempDbPath, importId, debug } = data;
    this.#tempDb = new TempDatabase({ dbPath: tempDbPath, importId, debug });
    this.#vault = new WorkerDbClient({
      dbPath: executionContext.dbPath,
      debug,
      onWriting: (isWriting) => this.port.post({ type: "writing", isWriting }),
    });
  }

  readonly lastStage = (): string => this.#lastStage;

  async finish(): Promise<ImportWorkerSuccess | ImportWorkerFailure> {
    const { taskId, data, executionContext } = this.#task;
    try {
      const result = await this.#run();
      this.port.close();
      return toSuccess(result, data.tempDbPath);
    } catch (error) {
      this.port.close();
      this.logger.error("Import worker execution failed", { importId: data.importId, taskId, error });
      if (this.#context) recordLocalAiSyncFailureStatus(this.#context, this.#vault);
      await this.#removeTemporaryResources();
      return toFailure(nameFullDrive(error, executionContext), data.tempDbPath, this.#context);
    }
  }

  async closeDatabases(): Promise<void> {
    await this.#tempDb.close().catch(() => {});
    await this.#vault.close().catch(() => {});
  }

  async #run(): Promise<ImportResult> {
    await mkdir(dirname(this.#tempDb.dbPath), { recursive: true });
    await this.#tempDb.initialize();
    await this.#vault.connect();
    const pluginRegistry = await this.#createPluginRegistry();
    const orchestrator = new ContextPipelineOrchestrator({
      dbClient: this.#vault,
      pluginRegistry,
      createLogger: (stage) => createStageLogger(this.logger, stage),
    });
    orchestrator.registerStages(createImportStages(pluginRegistry, this.#vault));
    orchestrator.sortStagesTopologically();
    const context = await this.#prepareContext(orchestrator);
    this.#context = context;

    const runStages = (names: readonly string[]) =>
      orchestrator.runStages(context, names, { onStageStarted: (stage) => this.#startStage(stage) });
    const preparation = await runStages(PREPARATION_STAGE_NAMES);
    await checkChosenFiles(context);
    await this.#passCommitGate();
    const commit = await runStages(COMMIT_STAGE_NAMES);
    const result = orchestrator.finalizeResult(context, new Map([...preparation, ...commit]));
    recordLocalAiSyncSuccessStatus(context, this.#vault);
    this.#forgetRecoverySource(context);
    return result;
  }

  async #createPluginRegistry(): Promise<ImportPluginRegistry> {
    const { importId, pluginName } = this.#task.data;
    const registry = new ImportPluginRegistry();
    await registry.initialize();
    registry.register({ plugin: new TestPlugin(), datasourceNames: ["test"] });
    const own = await getV2PluginRegistry().getPluginByDatasource(pluginName);
    if (own) registry.register({ plugin: own, datasourceNames: [pluginName, own.id] });
    const plugin = own ?? registry.getPlugin(pluginName);
    if (!plugin) throw new ImportError(ImportErrorCode.PLUGIN_NOT_FOUND, `Unknown plugin: ${pluginName}`);
    this.logger.info("Using import plugin", { importId, pluginId: plugin.id, pluginName });
    return registry;
  }

  async #prepareContext(orchestrator: ContextPipelineOrchestrator): Promise<PipelineContext> {
    const { data, executionContext } = this.#task;
    const { importId, vaultId, importInput, debug, datastoreFindings, commitRace } = data;
    const context = await orchestrator.prepareContext({
      importId,
      correlationId: `${vaultId.slice(0, 8)}-${Date.now()}-${importId.slice(0, 8)}-worker`,
      input: nameCopies(importInput, this.#vault.db),
      tempDb: this.#tempDb,
      fsApi: new WorkerFsApi({ executionContext, debug }),
      executionContext,
      cancellationToken: this.#cancellationToken,
      onProgress: (percent, message) => {
        this.port.post({ type: "progress", stage: this.#lastStage, percent, message });
        if (debug) {
          this.logger.debug("Import progress update", { importId, progress: percent, message });
        }
      },
    });
    if (datastoreFindings) context.setRef("datastoreFindings", datastoreFindings);
    if (commitRace) {
      context.setRef("claimCommit", () => {
        if (!claimCommit(commitRace)) throw new ImportError(ImportErrorCode.CANCELLED, "Import cancelled");
      });
    }
    return context;
  }

  #startStage(stage: string): void {
    this.#lastStage = stage;
    this.port.post({ type: "stage-started", stage });
  }

  async #passCommitGate(): Promise<void> {
    const port = this.#task._progressPort;
    if (!port) return;
    if (!this.port.post({ type: "commit-gate-request" })) {
      throw new CommitGateAbortedError("progress port closed before commit-gate response");
    }
    await waitForCommitGateResponse(port, this.#cancellationToken);
  }

  /** After an import that succeeds, its last stage does so. */
  async #removeTemporaryResources(): Promise<void> {
    const context = this.#context;
    const transformation = context?.getStageMetadata<TransformationMetadata>("transformation");
    const dirs = transformation?.temporaryResourceDirs;
    if (context && dirs) await cleanupTemporaryResourceDirs(dirs, context);
  }

  #forgetRecoverySource({ refs }: PipelineContext): void {
    if (refs.datastoreId === undefined) return;
    try {
      forgetRecoverySource(createRawDatastoreMetadataKv(this.#vault.raw), refs.datastoreId);
    } catch (error) {
      this.logger.warn("The source kept for a repetition of the import stays in the vault", { error });
    }
  }
}

export function buildImportWorkerEnvelope(
  logger: WorkerLoggerAdapter,
  data: ImportWorkerResult["data"],
): ImportWorkerResult {
  return { data, _workerLogs: logger.flush() };
}

export function serializeErrorCode(value: unknown): string {
  if (!(value instanceof Error)) return "Error";
  return "code" in value && typeof value.code === "string" ? value.code : value.name;
}

/**
 * The system says only that some drive is full. Temporary files lie on that of the vault's files, temporary databases on
 * that of its database.
 */
function nameFullDrive(error: unknown, { vaultPath, dbPath }: ImportExecutionContext): unknown {
  if (hasErrorCode(error, "SQLITE_FULL")) return new NoRoomError(dirname(dbPath), undefined, error);
  if (hasErrorCode(error, "ENOSPC", "EDQUOT")) return new NoRoomError(vaultPath, undefined, error);
  return error;
}

function toSuccess(result: ImportResult, tempDbPath: string): ImportWorkerSuccess {
  const { statistics, artifactsReady, eventSequence, eventPackagePath } = result;
  const { memoryTelemetry, datastoreId, datastoreGuid } = result;
  return {
    success: true,
    statistics,
    tempDbPath,
    artifactsReady,
    eventSequence,
    eventPackagePath,
    memoryTelemetry,
    datastoreId,
    datastoreGuid,
  };
}

function toFailure(
  error: unknown,
  tempDbPath: string,
  context: PipelineContext | undefined,
): ImportWorkerFailure {
  const memoryTelemetry = context?.memoryTelemetry;
  return {
    success: false,
    statistics: emptyImportStatistics(),
    tempDbPath,
    ...(memoryTelemetry && { memoryTelemetry }),
    error: {
      message: error instanceof Error ? messageOf(error) : "Unknown error",
      code: serializeErrorCode(error),
      ...(error instanceof ImportError && error.details && { details: error.details }),
      ...(error instanceof Error && error.stack && { stack: error.stack }),
    },
  };
}
