import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import type { MissingParts } from "../../../../../shared/imports/import-statistics.ts";
import { addLeftOut, type LeftOut } from "../../../../../shared/imports/left-out.ts";
import type { WorkerFsApi } from "../../../filesystem/worker/worker-fs-api.ts";
import type { ImportMemoryTelemetry } from "../../../libs/import-memory-telemetry.ts";
import type { DatastoreFindings } from "../evaluation/datastore-telemetry.ts";
import type { CancellationToken } from "./cancellation-token.ts";
import type { ImportExecutionContext } from "./import-execution-context.ts";
import { appendMemoryTelemetrySnapshot } from "./memory-telemetry.ts";
import type { MemoryTelemetryOptions } from "./memory-telemetry-options.ts";
import type { RegionScope } from "./region-scope.ts";
import type { StageLogger } from "./stage-logger.ts";
import type { ImportStageMemorySnapshot } from "./stage-memory-snapshot.ts";
import { summarizeStageMetadata } from "./summarize-stage-metadata.ts";
import type { TempDatabase } from "./temp-database.ts";

/** Nobody reads more of them. */
const MAX_NAMED_PARTS = 50;

export interface PipelineContextOptions {
  readonly importId: string;
  /** Ties the log records and events of one run together. */
  readonly correlationId: string;
  readonly input: ImportInput;
  readonly tempDb: TempDatabase;
  readonly fsApi: WorkerFsApi;
  readonly logger: StageLogger;
  readonly executionContext: ImportExecutionContext;
  readonly cancellationToken: CancellationToken;
  readonly onProgress?: (percent: number, message: string) => void;
}

/** What stages tell the later ones by name. */
export interface PipelineReferences {
  regionScope?: RegionScope;
  datastoreId?: number;
  datastoreGuid?: string;
  datastoreName?: string;
  datasourceId?: number;
  datasourceName?: string;
  eventId?: number;
  eventSequence?: number | null;
  eventType?: "import" | "update" | "reparse";
  isReparseMode?: boolean;
  datastoreFindings?: DatastoreFindings;
  /** With which the names of all begin that a chosen folder holds. Nothing for a piece of one. */
  startInSource?: string;
  /** Throws when the import was cancelled. To be called right before existing blocks change for good. */
  claimCommit?: () => void;
  localAiEffectiveIncludeFamilies?: readonly string[] | null;
  /** Older datastores of the same folder, which stay as they are. */
  localAiV1SnapshotGuids?: readonly string[];
  [name: string]: unknown;
}

export interface StageWarning {
  readonly stage: string;
  readonly code: string;
  readonly message: string;
  readonly details?: unknown;
  /** What the vault lacks for it. */
  readonly leftOut?: LeftOut;
  /** Milliseconds since the epoch. */
  readonly timestamp: number;
}

export interface StageError extends StageWarning {
  /** When false, the run fails. */
  readonly recoverable: boolean;
  readonly cause?: unknown;
}

export interface ErrorSummary {
  readonly errorCount: number;
  readonly warningCount: number;
  readonly fatalCount: number;
  readonly recoverableCount: number;
}

/** What the stages and the plugin of one import share. */
export class PipelineContext {
  readonly importId: string;
  readonly correlationId: string;
  readonly input: ImportInput;
  readonly tempDb: TempDatabase;
  readonly fsApi: WorkerFsApi;
  readonly logger: StageLogger;
  readonly executionContext: ImportExecutionContext;
  readonly cancellationToken: CancellationToken;

  readonly #refs: PipelineReferences = {};
  readonly #stages: Record<string, unknown> = {};
  readonly #errors: StageError[] = [];
  readonly #warnings: StageWarning[] = [];
  readonly #missingParts = new Set<string>();
  readonly #onProgress: PipelineContextOptions["onProgress"];
  #memoryTelemetry: ImportMemoryTelemetry | undefined;

  constructor(options: PipelineContextOptions) {
    this.importId = options.importId;
    this.correlationId = options.correlationId;
    this.input = options.input;
    this.tempDb = options.tempDb;
    this.fsApi = options.fsApi;
    this.logger = options.logger;
    this.executionContext = options.executionContext;
    this.cancellationToken = options.cancellationToken;
    this.#onProgress = options.onProgress;
  }

  get refs(): Readonly<PipelineReferences> {
    return this.#refs;
  }

  /** What each stage has told of its work, by the stage's metadata key. */
  get stages(): Readonly<Record<string, unknown>> {
    return this.#stages;
  }

  get errors(): readonly StageError[] {
    return this.#errors;
  }

  get warnings(): readonly StageWarning[] {
    return this.#warnings;
  }

  /** What of the source the vault will lack. */
  get leftOut(): LeftOut | undefined {
    return addLeftOut(this.#warnings.map((warning) => warning.leftOut));
  }

  /** Nothing for an export that holds all that the vault has of its source. */
  get missingParts(): MissingParts | undefined {
    const names = this.#missingParts;
    if (names.size === 0) return undefined;
    return { count: names.size, names: [...names].slice(0, MAX_NAMED_PARTS) };
  }

  /** How much memory the stages needed so far. */
  get memoryTelemetry(): ImportMemoryTelemetry | undefined {
    return this.#memoryTelemetry;
  }

  /** The stage whose record it is knows its type. */
  getStageMetadata<Metadata>(key: string): Metadata | undefined {
    return this.#stages[key] as Metadata | undefined;
  }

  provide(key: string, metadata: unknown): void {
    this.#stages[key] = metadata;
    this.logger.debug(`Stage metadata provided: ${key}`, {
      stage: key,
      metadata: summarizeStageMetadata(key, metadata),
    });
  }

  setRef<Name extends string>(key: Name, value: PipelineReferences[Name]): void {
    (this.#refs as Record<string, unknown>)[key] = value;
    this.logger.debug(`Reference set: ${key}`, { key, value });
  }

  pushError(error: Omit<StageError, "timestamp">): void {
    this.#errors.push({ ...error, timestamp: Date.now() });
    const { stage, code, recoverable, details } = error;
    this.logger.error(`Stage error: ${error.message}`, error.cause, { stage, code, recoverable, details });
  }

  pushWarning(warning: Omit<StageWarning, "timestamp">): void {
    this.#warnings.push({ ...warning, timestamp: Date.now() });
    const { stage, code, details } = warning;
    this.logger.warn(`Stage warning: ${warning.message}`, { stage, code, details });
  }

  noteMissingPart(name: string): void {
    this.#missingParts.add(name);
  }

  recordMemoryTelemetry(
    snapshot: ImportStageMemorySnapshot,
    options?: Partial<MemoryTelemetryOptions>,
  ): void {
    this.#memoryTelemetry = appendMemoryTelemetrySnapshot(
      this.#memoryTelemetry,
      this.importId,
      snapshot,
      options,
    );
  }

  /** The percentage is that of the running stage. */
  emitProgress(percent: number, message: string): void {
    this.#onProgress?.(percent, message);
  }

  hasFatalErrors(): boolean {
    return this.#errors.some(({ recoverable }) => !recoverable);
  }

  getErrorSummary(): ErrorSummary {
    const errorCount = this.#errors.length;
    const fatalCount = this.#errors.filter(({ recoverable }) => !recoverable).length;
    return {
      errorCount,
      warningCount: this.#warnings.length,
      fatalCount,
      recoverableCount: errorCount - fatalCount,
    };
  }
}
