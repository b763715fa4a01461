/*
 * Prepares a context for an import and takes its registered stages through it one after another.
 * The preparation either creates the vault's records or adopts given ones, and settles the event's
 * number. Each stage is checked for its tables and metadata, run between two memory snapshots, and
 * marked in the temporary database. A failure is kept in the context and then either thrown or
 * tolerated, and the result is built from what the context holds at the end. Stages have to be
 * registered before the context is prepared.
 */
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { CancellationToken } from "../framework/cancellation-token.ts";
import { ImportError, ImportErrorCode } from "../framework/import-error.ts";
import { attachMemoryTelemetryToError } from "../framework/memory-telemetry.ts";
import {
  PipelineContext,
  type PipelineContextOptions,
  type PipelineReferences,
} from "../framework/pipeline-context.ts";
import type { StageLogger } from "../framework/stage-logger.ts";
import { captureMemoryUsage } from "../framework/stage-memory-snapshot.ts";
import { buildImportResult, type StageDurations } from "./build-import-result.ts";
import { consoleStageLogger } from "./console-stage-logger.ts";
import type { ContextPipelineStage } from "./context-pipeline-stage.ts";
import { DependencyValidationError } from "./dependency-validation-error.ts";
import type { ImportPluginRegistry } from "./import-plugin-registry.ts";
import type { ImportResult } from "./import-result.ts";
import { initializeImportRecords } from "./initialize-import-records.ts";
import { highestEventSequence } from "./next-event-sequence.ts";
import { StageGraph } from "./stage-graph.ts";
import { recordStageMemory } from "./stage-memory.ts";

export interface OrchestratorConfig {
  /** The vault's database. */
  readonly dbClient: WorkerDbClient;
  readonly pluginRegistry: ImportPluginRegistry;
  readonly createLogger?: (name: string) => StageLogger;
  /** Goes on after a stage that failed, unless its error says that it is fatal. */
  readonly continueOnRecoverableErrors?: boolean;
}

/**
 * The logger is left out because the orchestrator supplies it; without a token the import gets a
 * fresh one of its own.
 */
export interface PrepareContextOptions extends Omit<PipelineContextOptions, "logger" | "cancellationToken"> {
  readonly cancellationToken?: CancellationToken;
  /** Rows that are there already; without them the import gets its own. */
  readonly refs?: Pick<
    PipelineReferences,
    "datastoreId" | "datastoreGuid" | "datasourceId" | "datasourceName" | "eventId" | "regionScope"
  >;
}

/**
 * A stage whose dependencies are unmet triggers neither callback, since the check comes before the
 * start is reported.
 */
export interface StageCallbacks {
  readonly onStageStarted?: (name: string) => void;
  readonly onStageCompleted?: (
    name: string,
    durationMs: number,
    success: boolean,
    errorMessage?: string,
  ) => void;
}

/**
 * Each subquery has its own placeholder, so the datastore's id has to be bound three times.
 */
const COUNT_EVENTS = `
  SELECT (SELECT COUNT(*) FROM event_import WHERE datastore = ?)
    + (SELECT COUNT(*) FROM event_update WHERE datastore = ?)
    + (SELECT COUNT(*) FROM event_reparse WHERE datastore = ?) AS count`;

/** Runs an import as a sequence of stages that work on one context. */
export class ContextPipelineOrchestrator {
  readonly #config: OrchestratorConfig;
  /**
   * The array holds the order in which stages run, the map serves the lookup by name; a
   * registration has to reach both.
   */
  #stages: ContextPipelineStage[] = [];
  readonly #stagesByName = new Map<string, ContextPipelineStage>();

  constructor(config: OrchestratorConfig) {
    this.#config = config;
  }

  registerStage(stage: ContextPipelineStage): void {
    this.#stages.push(stage);
    this.#stagesByName.set(stage.name, stage);
  }

  registerStages(stages: readonly ContextPipelineStage[]): void {
    for (const stage of stages) this.registerStage(stage);
  }

  getStage(name: string): ContextPipelineStage | undefined {
    return this.#stagesByName.get(name);
  }

  getStages(): readonly ContextPipelineStage[] {
    return this.#stages;
  }

  sortStagesTopologically(): readonly ContextPipelineStage[] {
    // The sorted list replaces the order of registration, so later runs follow it. Without this
    // call stages run as they were registered.
    this.#stages = new StageGraph(this.#stages).sort();
    return this.#stages;
  }

  getParallelizableGroups(): readonly (readonly ContextPipelineStage[])[] {
    return new StageGraph(this.#stages).group();
  }

  async prepareContext({ refs, ...options }: PrepareContextOptions): Promise<PipelineContext> {
    const context = new PipelineContext({
      ...options,
      logger: this.#config.createLogger?.("pipeline") ?? consoleStageLogger,
      cancellationToken: options.cancellationToken ?? new CancellationToken(),
    });
    // Given references decide alone: when they have no scope, that of the input isn't used
    // instead.
    const regionScope = refs ? refs.regionScope : options.input.regionScope;
    if (regionScope) context.setRef("regionScope", regionScope);
    if (refs) this.#adoptReferences(context, refs);
    else await initializeImportRecords(context, this.#config.dbClient);
    // The rows have to exist before a stage is marked as running, completed or failed.
    for (const { name } of this.#stages) await context.tempDb.initStageStats(name);
    return context;
  }

  /** May be called several times on one context, each time for other stages. */
  async runStages(
    context: PipelineContext,
    stageNames: readonly string[],
    callbacks: StageCallbacks = {},
  ): Promise<Map<string, number>> {
    const durations = new Map<string, number>();
    // The order is that of the registered stages, not of stageNames. Asking for ["cleanup",
    // "diff"] still runs diff first if it was registered first.
    for (const stage of this.#stages.filter(({ name }) => stageNames.includes(name))) {
      // The token is checked between stages here; within a stage, stopping is up to the stage.
      context.cancellationToken.throwIfCancelled();
      // A fatal error from an earlier call on the same context ends this one without running
      // anything.
      if (!this.#config.continueOnRecoverableErrors && context.hasFatalErrors()) break;
      validateDependencies(stage, context);
      callbacks.onStageStarted?.(stage.name);
      const start = performance.now();
      // Both outcomes go through here, so a failed stage gets its duration reported before the
      // error travels on.
      const end = (success: boolean, errorMessage?: string) => {
        const durationMs = Math.round(performance.now() - start);
        durations.set(stage.name, durationMs);
        callbacks.onStageCompleted?.(stage.name, durationMs, success, errorMessage);
      };
      try {
        await this.#executeStage(stage, context);
      } catch (error) {
        end(false, messageOf(error));
        throw error;
      }
      end(true);
    }
    return durations;
  }

  finalizeResult(context: PipelineContext, durations: StageDurations): ImportResult {
    return buildImportResult(context, durations);
  }

  async execute(options: PrepareContextOptions & StageCallbacks): Promise<ImportResult> {
    // The callbacks are taken out so that they don't end up among the options of the context.
    const { onStageStarted, onStageCompleted, ...preparation } = options;
    const context = await this.prepareContext(preparation);
    const names = this.#stages.map(({ name }) => name);
    const durations = await this.runStages(context, names, options);
    return this.finalizeResult(context, durations);
  }

  /**
   * Copies only what is defined. An event's number is set only when the datastore is known, and
   * the event's type is not set at all.
   */
  #adoptReferences(context: PipelineContext, refs: NonNullable<PrepareContextOptions["refs"]>): void {
    for (const name of [
      "datastoreId",
      "datastoreGuid",
      "datasourceId",
      "datasourceName",
      "eventId",
    ] as const) {
      if (refs[name] !== undefined) context.setRef(name, refs[name]);
    }
    if (refs.datastoreId === undefined) return;
    const { dbClient } = this.#config;
    // A SELECT of a sum without FROM always gives exactly one row, so the first one is there even
    // when all counts are 0.
    const eventCount = dbClient.executeSync(COUNT_EVENTS, Array(3).fill(refs.datastoreId)).rows[0]!
      .count as number;
    const highest = refs.datastoreGuid ? highestEventSequence(dbClient, refs.datastoreGuid) : 0;
    // The larger figure wins, so that gaps can't lead to a number already used. Three counted
    // events with a highest sequence of 7 give 8; with a highest of 0 they give 4.
    context.setRef("eventSequence", Math.max(eventCount, highest) + 1);
  }

  /**
   * Returns normally after a success or a tolerated failure and throws otherwise.
   */
  async #executeStage(stage: ContextPipelineStage, context: PipelineContext): Promise<void> {
    const { name } = stage;
    const { logger, tempDb } = context;
    // Taken before logging and bookkeeping, so the later snapshots compare with the state before
    // the stage.
    const before = captureMemoryUsage();
    const start = performance.now();
    const sinceStart = () => Math.round(performance.now() - start);
    logger.info(`Starting stage: ${name}`);
    await tempDb.markStageRunning(name);
    await recordStageMemory(context, { stage: name, phase: "start", memory: before });
    try {
      await stage.execute(context);
    } catch (error) {
      const durationMs = sinceStart();
      // If this mark can't be written, that must not hide the stage's own error.
      await tempDb.markStageFailed(name).catch(() => {});
      logger.error(`Stage ${name} failed`, error, { durationMs });
      const memoryTelemetry = await recordStageMemory(context, {
        stage: name,
        phase: "failed",
        before,
        durationMs,
      });
      // The snapshots travel with the error, since the caller may never see the context. A thrown
      // value that isn't an Error can't carry them.
      if (error instanceof Error) attachMemoryTelemetryToError(error, context.memoryTelemetry);
      logger.warn(`Stage ${name} memory diagnostics after failure`, { durationMs, memoryTelemetry });
      this.#accumulate(error, name, context);
      return;
    }
    const durationMs = sinceStart();
    // A mark that can't be written doesn't turn a finished stage into a failed one.
    await tempDb.markStageCompleted(name).catch(() => {});
    const memoryTelemetry = await recordStageMemory(context, {
      stage: name,
      phase: "completed",
      before,
      durationMs,
    });
    logger.info(`Stage ${name} completed`, { durationMs, memoryTelemetry });
  }

  /** Throws the error again unless the import may go on without the stage. */
  #accumulate(error: unknown, stage: string, context: PipelineContext): void {
    const { continueOnRecoverableErrors = false } = this.#config;
    const known = error instanceof ImportError ? error : undefined;
    // Both conditions have to hold. Without the tolerant setting each error ends the import; with
    // it, only an ImportError whose details have fatal set to true does. A plain Error has no
    // details and is tolerated.
    const recoverable = continueOnRecoverableErrors && known?.details?.fatal !== true;
    const message = messageOf(error);
    // Added before the throw below, so that later runs and the result find the error in the
    // context. Errors that aren't an ImportError get the general transformation code.
    context.pushError({
      stage,
      code: known?.code ?? ImportErrorCode.TRANSFORMATION_FAILED,
      message,
      recoverable,
      ...(known?.details && { details: known.details }),
      ...(error instanceof Error && { cause: error }),
    });
    if (!recoverable) throw error;
    context.logger.warn(`Stage ${stage} failed but continuing due to error accumulation mode`, {
      error: message,
      continueOnRecoverableErrors,
    });
  }
}

/**
 * Gathers everything that is missing before it throws, so one message names all of it.
 */
function validateDependencies(stage: ContextPipelineStage, { tempDb, stages }: PipelineContext): void {
  const missingTables = stage.requiresTables.filter((table) => {
    try {
      // One row is enough; an empty table gives undefined and counts as missing. A query that
      // throws, as for an unknown table, counts the same.
      return tempDb.get(`SELECT 1 FROM ${table} LIMIT 1`) === undefined;
    } catch {
      return true;
    }
  });
  // Only undefined counts as missing: metadata that is empty or null still meets the need.
  const missingMetadata = stage.requiresMetadata.filter((key) => stages[key] === undefined);
  if (missingTables.length > 0 || missingMetadata.length > 0) {
    throw new DependencyValidationError(stage.name, missingTables, missingMetadata);
  }
}
