/*
 * Gives the stages of one export their common surroundings and holds what they build up: metadata
 * by key, errors and warnings. One stage provides metadata and a later one requires it, so the
 * order in which they run matters. Errors and warnings get a time and are logged as they are
 * pushed. The orchestrator then looks for unrecoverable ones to decide how the export ends.
 */
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { CancellationToken } from "../../../features/import-v2/framework/cancellation-token.ts";
import type { StageLogger } from "../../../features/import-v2/framework/stage-logger.ts";
import type { WorkerExecutionContext } from "../../../filesystem/worker/worker-execution-context.ts";
import type { WorkerFsApi } from "../../../filesystem/worker/worker-fs-api.ts";
import type { ExportTempDatabase } from "../working-database/export-temp-database.ts";
import type { ExportInput } from "./export-input.ts";
import type { StageMetadata, StageMetadataKey } from "./stage-metadata.ts";
import type { StageError, StageWarning } from "./stage-problems.ts";
import type { StageServices } from "./stage-services.ts";

export interface ExportStageContextParts {
  readonly exportId: string;
  readonly correlationId: string;
  readonly input: ExportInput;
  readonly tempDb: ExportTempDatabase;
  readonly fsApi: WorkerFsApi;
  /** The export's own connection to the vault, for reading alone. */
  readonly vaultDb: WorkerDbClient;
  readonly logger: StageLogger;
  readonly executionContext: WorkerExecutionContext;
  /**
   * Narrowed to two members, so that something other than the whole class will do, such as what
   * `watchCancellation` returns for a piece's thread.
   */
  readonly cancellationToken: Pick<CancellationToken, "cancelled" | "throwIfCancelled">;
  readonly sourceFormat?: string;
  readonly services?: StageServices;
  readonly onProgress?: (percent: number, message: string) => void;
}

export interface ErrorSummary {
  readonly errorCount: number;
  readonly warningCount: number;
  readonly fatalCount: number;
  readonly recoverableCount: number;
}

/**
 * Taken as the source format when the parts don't name one.
 */
const NATIVE_FORMAT = "kestrune";
const RENDER_FOLDER = "rendered";

/** What the stages of one export work with, and where they leave what later ones need. */
export class ExportStageContext {
  readonly exportId: string;
  readonly correlationId: string;
  readonly input: ExportInput;
  readonly tempDb: ExportTempDatabase;
  readonly fsApi: WorkerFsApi;
  readonly vaultDb: WorkerDbClient;
  readonly logger: StageLogger;
  readonly executionContext: WorkerExecutionContext;
  readonly cancellationToken: ExportStageContextParts["cancellationToken"];
  readonly targetFormat: string;
  readonly sourceFormat: string;
  readonly outputDir: string;
  /** Files are written here first and brought into the output folder at the end. */
  readonly renderDir: string;
  readonly services: StageServices;
  readonly #onProgress: ExportStageContextParts["onProgress"];
  /**
   * Writable only in here; other code sees it through the read-only type of `stages` and adds to
   * it with `provide`.
   */
  readonly #stages: { -readonly [Key in StageMetadataKey]?: StageMetadata[Key] } = {};
  readonly #errors: StageError[] = [];
  readonly #warnings: StageWarning[] = [];

  constructor(parts: ExportStageContextParts) {
    const { input, fsApi, executionContext } = parts;
    this.exportId = parts.exportId;
    this.correlationId = parts.correlationId;
    this.input = input;
    this.tempDb = parts.tempDb;
    this.fsApi = fsApi;
    this.vaultDb = parts.vaultDb;
    this.logger = parts.logger;
    this.executionContext = executionContext;
    this.cancellationToken = parts.cancellationToken;
    this.targetFormat = input.targetFormat;
    this.sourceFormat = parts.sourceFormat ?? NATIVE_FORMAT;
    this.outputDir = input.outputPath;
    // Lies below the export's own `tempDir`, so that two exports don't write into the same folder.
    this.renderDir = fsApi.join(executionContext.tempDir, RENDER_FOLDER);
    // Services are optional, so code that uses one must cope without it, as `findThreads` does
    // when there are no threads.
    this.services = parts.services ?? {};
    this.#onProgress = parts.onProgress;
  }

  /** What stages have left so far. */
  get stages(): Readonly<Partial<StageMetadata>> {
    // This is the live object and no copy: what is provided later also shows in a reference taken
    // earlier.
    return this.#stages;
  }

  get errors(): readonly StageError[] {
    return this.#errors;
  }

  get warnings(): readonly StageWarning[] {
    return this.#warnings;
  }

  provide<Key extends StageMetadataKey>(key: Key, metadata: StageMetadata[Key]): void {
    // A second call with the same key replaces what the first one left.
    this.#stages[key] = metadata;
    this.logger.debug(`Stage metadata provided: ${key}`, { stage: key, metadata });
  }

  require<Key extends StageMetadataKey>(key: Key): StageMetadata[Key] {
    const metadata = this.stages[key];
    // The orchestrator checks only the keys that a stage declares. A key that is used without
    // being declared fails here, in the middle of the stage's work.
    if (!metadata) throw new Error(`Required metadata '${key}' not found. Stage dependency not satisfied.`);
    return metadata;
  }

  /**
   * Recording an error doesn't stop the stage, which has to return or throw by itself. With
   * `recoverable` false the export fails in the end, even if every stage finishes.
   */
  pushError(error: Omit<StageError, "timestamp">): void {
    this.#errors.push({ ...error, timestamp: Date.now() });
    const { stage, code, recoverable, details } = error;
    this.logger.error(`Stage error: ${error.message}`, undefined, { stage, code, recoverable, details });
  }

  pushWarning(warning: Omit<StageWarning, "timestamp">): void {
    this.#warnings.push({ ...warning, timestamp: Date.now() });
    const { stage, code, details } = warning;
    this.logger.warn(`Stage warning: ${warning.message}`, { stage, code, details });
  }

  emitProgress(percent: number, message: string): void {
    // The percentage is passed on as it is, with no check of its range or that it grows. Without a
    // listener nothing happens.
    this.#onProgress?.(percent, message);
  }

  hasFatalErrors(): boolean {
    // Sees only what has been pushed. An error that a stage throws counts once the orchestrator
    // has recorded it.
    return this.#errors.some(({ recoverable }) => !recoverable);
  }

  getErrorSummary(): ErrorSummary {
    const errorCount = this.#errors.length;
    const fatalCount = this.#errors.filter(({ recoverable }) => !recoverable).length;
    // Each error is either fatal or recoverable, so the two add up: of 3 errors with 1 fatal, 2
    // are recoverable. Warnings are counted apart.
    const recoverableCount = errorCount - fatalCount;
    return { errorCount, warningCount: this.#warnings.length, fatalCount, recoverableCount };
  }
}
