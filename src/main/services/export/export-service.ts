/*
 * Takes an export from request to result. The public method checks the format, registers a
 * cancellation token and starts the pipeline, which makes a temporary folder, runs the export in a
 * thread and tidies up whatever happened. Failures on the way come back as results with errors in
 * them. The map of tokens is the only state that exports share; it is what lets cancel find a
 * running one.
 */
import { randomUUID } from "node:crypto";
import { tmpdir } from "node:os";
import { EXPORT_FORMATS } from "../../../../shared/exports/export-format.ts";
import {
  createCooperativeCancelSignal,
  requestCooperativeCancel,
} from "../../core/workers/cooperative-cancel-signal.ts";
import { CancellationToken } from "../../features/import-v2/framework/cancellation-token.ts";
import type { StageLogger } from "../../features/import-v2/framework/stage-logger.ts";
import { messageOf } from "../../libs/message-of.ts";
import { createConsoleLogger } from "./console-logger.ts";
import { ExportFolder } from "./export-folder.ts";
import { nameChosenFolder } from "./name-chosen-folder.ts";
import type { ExportInput } from "./pipeline/export-input.ts";
import type { ExportResult } from "./pipeline/export-result.ts";
import { buildServiceFailure } from "./pipeline/service-failure.ts";
import type { StageWarning } from "./pipeline/stage-problems.ts";
import { pruneExportTempDirs } from "./prune-export-temp-dirs.ts";
import { runExportThread } from "./run-export-thread.ts";

export interface ExportServiceConfig {
  readonly dbPath: string;
  /** The vault's data folder. */
  readonly vaultPath: string;
  readonly vaultId: string;
  /** Each export gets a folder of its own in it. */
  readonly tempDir: string;
  readonly debug?: boolean;
  readonly appVersion?: string;
  readonly createLogger?: (exportId: string) => StageLogger;
  readonly onProgress?: (exportId: string, percent: number, message: string) => void;
  /** Unless this is false, no private text outlives its export. */
  readonly cleanupTempOnComplete?: boolean;
  readonly exportTempRetentionMaxDirs?: number;
  readonly exportTempRetentionMaxAgeMs?: number;
}

const USER_ID = "export-service";
const SHORT_ID_LENGTH = 8;

/** Writes datastores of one vault as files, each export in a thread of its own. */
export class ExportService {
  readonly #config: ExportServiceConfig;
  /**
   * Holds an id just while its export runs. Callers that choose their own ids must keep them
   * distinct among running exports, as there is one token per id.
   */
  readonly #activeExports = new Map<string, CancellationToken>();

  constructor(config: ExportServiceConfig) {
    this.#config = config;
  }

  /** How the export ended. Never throws. */
  async export(input: ExportInput, options: { readonly exportId?: string } = {}): Promise<ExportResult> {
    const exportId = options.exportId ?? randomUUID();
    const { targetFormat } = input;
    // Comes before the token and the folder, so a refused export leaves nothing to clean up.
    if (!EXPORT_FORMATS.some((format) => format === targetFormat)) {
      const message = `Unsupported export format: ${targetFormat}`;
      return buildServiceFailure(exportId, input, "UNSUPPORTED_EXPORT_FORMAT", message);
    }
    const shortVaultId = this.#config.vaultId.slice(0, SHORT_ID_LENGTH);
    // For the vault "vault-1" and the export "one" this gives vault-1, the time in milliseconds
    // and one, joined by hyphens; slice leaves short ids whole.
    const correlationId = `${shortVaultId}-${Date.now()}-${exportId.slice(0, SHORT_ID_LENGTH)}`;
    const token = new CancellationToken();
    this.#activeExports.set(exportId, token);
    try {
      const result = await this.runPipeline(exportId, correlationId, input, token);
      // Generic so that errors keep their own fields and type, while warnings can go through the
      // same function.
      const tell = <Problem extends StageWarning>(problem: Problem): Problem => {
        const message = nameChosenFolder(problem.message, input.outputPath);
        // Works on the message as the first call left it, so the chosen output path is dealt with
        // before the temporary folders.
        return { ...problem, message: nameChosenFolder(message, tmpdir(), this.#config.tempDir) };
      };
      return { ...result, errors: result.errors.map(tell), warnings: result.warnings.map(tell) };
    } finally {
      this.#activeExports.delete(exportId);
    }
  }

  /** Has the export end before its next step. False when it doesn't run here. */
  cancel(exportId: string): boolean {
    const token = this.#activeExports.get(exportId);
    token?.cancel("Cancelled by user");
    // True means only that the export was told to stop; how it ended still comes from the promise
    // of export.
    return token !== undefined;
  }

  getActiveExports(): string[] {
    return [...this.#activeExports.keys()];
  }

  /**
   * Doesn't register the token itself, so cancel reaches only runs that were started through
   * export.
   */
  async runPipeline(
    exportId: string,
    correlationId: string,
    input: ExportInput,
    token: CancellationToken,
  ): Promise<ExportResult> {
    const { createLogger, debug = false, tempDir } = this.#config;
    const logger = createLogger?.(exportId) ?? createConsoleLogger(exportId, debug);
    const { datastoreId, targetFormat } = input;
    logger.info("Starting export", { exportId, datastoreId, targetFormat });
    // Stays undefined when the folder can't be made, and then there is nothing to tidy up.
    let folder: ExportFolder | undefined;
    try {
      folder = await ExportFolder.create(tempDir, exportId);
      // The await is needed: without it the finally block would delete the folder while the thread
      // still works in it, and a failing thread would get past the catch.
      return await this.#runIn(folder, { exportId, correlationId, input, token, logger });
    } catch (error) {
      logger.error("Export failed", error, { exportId });
      return buildServiceFailure(exportId, input, "EXPORT_FAILED", messageOf(error));
    } finally {
      if (folder) await this.#tidyUp(folder, logger);
    }
  }

  async #runIn(
    folder: ExportFolder,
    run: {
      readonly exportId: string;
      readonly correlationId: string;
      readonly input: ExportInput;
      readonly token: CancellationToken;
      readonly logger: StageLogger;
    },
  ): Promise<ExportResult> {
    const { vaultId, vaultPath, dbPath, appVersion = "unknown", debug = false, onProgress } = this.#config;
    const { exportId, correlationId, input, token, logger } = run;
    const cancelSignal = createCooperativeCancelSignal();
    // The token lives in this thread, so cancelling is passed on through a signal that travels
    // with the task.
    const forget = token.onCancel(() => requestCooperativeCancel(cancelSignal));
    // The thread may read the vault, but the only writable paths are the output and the export's
    // own folder.
    const task = {
      exportId,
      correlationId,
      input,
      cancelSignal,
      appVersion,
      debug,
      workingDatabasePath: folder.workingDatabasePath,
      executionContext: {
        userId: USER_ID,
        vaultId,
        vaultPath,
        dbPath,
        readablePaths: [vaultPath, input.outputPath, folder.path],
        writablePaths: [input.outputPath, folder.path],
        tempDir: folder.path,
        importSourcePath: "",
        externalResourcesPath: "",
      },
    };
    try {
      // Awaited so that the token stays connected to the signal until the thread has ended.
      return await runExportThread(task, {
        logger,
        onProgress: (percent, message) => onProgress?.(exportId, percent, message),
      });
    } finally {
      forget();
    }
  }

  /**
   * The order matters: the folder's mark is released last, so that other processes leave the
   * folder alone until this export is done with it.
   */
  async #tidyUp(folder: ExportFolder, logger: StageLogger): Promise<void> {
    const { cleanupTempOnComplete = true } = this.#config;
    const { exportTempRetentionMaxDirs: maxDirs, exportTempRetentionMaxAgeMs: maxAgeMs } = this.#config;
    try {
      if (cleanupTempOnComplete) await folder.remove();
    } catch (error) {
      // Only a warning, because the files of the export are written by then and its result should
      // stand.
      logger.warn("Temporary files of the export could not be deleted", { error: messageOf(error) });
    }
    // Spares this export's folder, which still exists when cleanupTempOnComplete is false; a later
    // export may clear it away.
    await pruneExportTempDirs(folder.root, { maxDirs, maxAgeMs, preserveDir: folder.path });
    await folder.release();
  }
}
