/*
 * Runs the registered stages one after another on a shared context and makes a result of how that
 * went. Stages are registered first, then sorted, then executed; `execute` doesn't sort by itself.
 * Before each stage it checks for a cancellation and for the tables and metadata that the stage
 * requires. What a stage throws is recorded in the context and then either left at that or thrown
 * on, which ends the run with a failed result.
 */
import { DependencyValidationError } from "../../../features/import-v2/pipeline/dependency-validation-error.ts";
import { StageGraph } from "../../../features/import-v2/pipeline/stage-graph.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ExportTempDatabase } from "../working-database/export-temp-database.ts";
import { buildFailedResult, buildSuccessfulResult } from "./build-export-result.ts";
import { ExportError } from "./export-error.ts";
import type { ExportPipelineStage } from "./export-pipeline-stage.ts";
import type { ExportResult, StageTiming } from "./export-result.ts";
import type { ExportStageContext } from "./export-stage-context.ts";

export interface OrchestratorConfig {
  readonly debug?: boolean;
  /** Goes on after a stage that failed, unless its error says that it is fatal. */
  readonly continueOnRecoverableErrors?: boolean;
}

/** Runs an export as a sequence of stages that work on one context. */
export class ExportPipelineOrchestrator {
  readonly #config: OrchestratorConfig;
  #stages: ExportPipelineStage[] = [];

  constructor(config: OrchestratorConfig = {}) {
    this.#config = config;
  }

  registerStage(stage: ExportPipelineStage): void {
    this.#stages.push(stage);
  }

  registerStages(stages: readonly ExportPipelineStage[]): void {
    for (const stage of stages) this.registerStage(stage);
  }

  getStage(name: string): ExportPipelineStage | undefined {
    // Where several stages share a name, the last one in the list is returned.
    return this.#stages.findLast((stage) => stage.name === name);
  }

  getStages(): readonly ExportPipelineStage[] {
    return this.#stages;
  }

  sortStagesTopologically(): readonly ExportPipelineStage[] {
    this.#stages = new StageGraph(this.#stages).sort();
    return this.#stages;
  }

  getParallelizableGroups(): readonly (readonly ExportPipelineStage[])[] {
    return new StageGraph(this.#stages).group();
  }

  /** How the export ended, also when stages fail. Throws only when it can't begin. */
  async execute(context: ExportStageContext): Promise<ExportResult> {
    const stages = this.#stages.map(({ name }) => name);
    context.logger.info("Starting export pipeline", { exportId: context.exportId, stages });
    // This stands outside the `try`, so if it fails, `execute` rejects instead of returning a
    // failed result.
    for (const stage of stages) await context.tempDb.initStageStats(stage);
    const timing: StageTiming[] = [];
    try {
      await this.#runStages(context, timing);
      // A stage can push an unrecoverable error without throwing. Without this step such a run
      // would reach its end and count as a success.
      failOnFatalErrors(context);
      return buildSuccessfulResult(context, timing);
    } catch (error) {
      return buildFailedResult(context, timing, messageOf(error));
    }
  }

  async #runStages(context: ExportStageContext, timing: StageTiming[]): Promise<void> {
    for (const stage of this.#stages) {
      context.cancellationToken.throwIfCancelled();
      // Returning is enough here, as `failOnFatalErrors` turns the recorded error into a failure
      // afterwards. With the setting on, the later stages still run, but the export fails all the
      // same.
      if (!this.#config.continueOnRecoverableErrors && context.hasFatalErrors()) return;
      // Called outside `#executeStage`, so what it throws ends the export whatever the setting
      // says. This is how a recoverable failure becomes final once a later stage needs the
      // metadata that was never provided.
      validateDependencies(stage, context);
      const startedAt = Date.now();
      await this.#executeStage(stage, context);
      const completedAt = Date.now();
      // Also reached after a failure that the export may survive. A stage whose error is thrown on
      // gets no entry.
      timing.push({ stage: stage.name, startedAt, completedAt, durationMs: completedAt - startedAt });
    }
  }

  async #executeStage(stage: ExportPipelineStage, context: ExportStageContext): Promise<void> {
    const { name } = stage;
    const { logger, tempDb } = context;
    const startedAt = Date.now();
    logger.info(`Starting stage: ${name}`, { stage: name });
    await tempDb.markStageRunning(name);
    try {
      await stage.execute(context);
    } catch (error) {
      // Trouble with noting the state must not replace the stage's own error, which is handled
      // next.
      await tempDb.markStageFailed(name).catch(() => {});
      logger.error(`Stage ${name} failed`, error, { stage: name, durationMs: Date.now() - startedAt });
      this.#recordFailure(error, name, context);
      return;
    }
    // The stage has done its work by now, so a failure to note that doesn't fail it.
    await tempDb.markStageCompleted(name).catch(() => {});
    const { heapUsed, heapTotal } = process.memoryUsage();
    const durationMs = Date.now() - startedAt;
    logger.info(`Stage ${name} completed`, { stage: name, durationMs, heapUsed, heapTotal });
  }

  /** Throws the error again unless the export may go on without the stage. */
  #recordFailure(error: unknown, stage: string, context: ExportStageContext): void {
    const { code = "STAGE_FAILED", details } = error instanceof ExportError ? error : {};
    // Any error that isn't an `ExportError` has no details and counts as recoverable when the
    // setting is on. One from `nothingToExport` is fatal in either case.
    const recoverable = this.#config.continueOnRecoverableErrors === true && details?.fatal !== true;
    const message = messageOf(error);
    context.pushError({ stage, code, message, recoverable, ...(details && { details }) });
    if (!recoverable) throw error;
    context.logger.warn(`Stage ${stage} failed but continuing`, { stage, error: message });
  }
}

function validateDependencies(stage: ExportPipelineStage, { tempDb, stages }: ExportStageContext): void {
  const missingTables = stage.requiresTables.filter((table) => !hasTable(tempDb, table));
  const missingMetadata = stage.requiresMetadata.filter((key) => !stages[key]);
  if (missingTables.length > 0 || missingMetadata.length > 0) {
    throw new DependencyValidationError(stage.name, missingTables, missingMetadata);
  }
}

function hasTable(tempDb: ExportTempDatabase, name: string): boolean {
  try {
    // The table only has to exist; it may be empty.
    return tempDb.execute("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?", [name]).length > 0;
  } catch {
    // If the query fails, the table counts as missing, and the export ends with an unmet
    // dependency instead of a database error.
    return false;
  }
}

function failOnFatalErrors(context: ExportStageContext): void {
  // The first fatal error lends its message and code, while the count covers all of them: with
  // two, the text says 2 and quotes the first.
  const fatal = context.errors.find(({ recoverable }) => !recoverable);
  if (!fatal) return;
  const errorSummary = context.getErrorSummary();
  throw new ExportError(
    `Export failed with ${errorSummary.fatalCount} fatal error(s): ${fatal.message}`,
    fatal.code,
    { errorSummary },
  );
}
