/*
 * Starts exports, follows them and publishes what becomes of them. start enters an export in
 * activeExports and sends it down one of two ways, the service's pipeline or the source-native
 * one. Both go through #seeThrough, which turns the outcome into a completion or a failure and
 * then removes the entry. That map is the shared state: an export that is no longer in it reports
 * no progress and can't be cancelled. After close, nothing is published any more.
 */
import { randomUUID } from "node:crypto";
import { ExportEventType, ExportOperationEventType } from "../../../../../shared/channels/export.ts";
import {
  EXPORT_CANCELLED,
  type ExportProblem,
  type ExportStarted,
} from "../../../../../shared/exports/export-events.ts";
import type { ExportStatistics } from "../../../../../shared/exports/export-statistics.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { recordExportCompletion } from "../../../database/storage/export-events.ts";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import { createStageLogger } from "../../../features/import-v2/pipeline/create-stage-logger.ts";
import type { PublishOptions } from "../../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { ExportService } from "../export-service.ts";
import { nameChosenFolder } from "../name-chosen-folder.ts";
import type { ExportInput } from "../pipeline/export-input.ts";
import type { ExportResult } from "../pipeline/export-result.ts";
import { RESOURCES_MISSING } from "../pipeline/stage-problems.ts";
import {
  computeSourceNativeQuality,
  runSourceNativeExport,
} from "../source-native/run-source-native-export.ts";
import type { FoundSource } from "../source-native/source-native-exports.ts";
import { type ActiveExport, callerOf, createActiveExport } from "./active-export.ts";
import type { ExportOrder } from "./export-order.ts";
import { progressToStage } from "./progress-to-stage.ts";
import { noteRunningExport } from "./running-exports.ts";

export type ExportVault = Pick<UserVault, "id" | "path" | "databasePath">;

interface ExportRunsParts {
  readonly logger: NamedLogger;
  readonly publish: (eventType: string, payload: object, options: PublishOptions) => void;
  readonly appVersion: string;
}

/**
 * What both ways hand over on success. #seeThrough tells it from an ExportProblem by its
 * statistics, so a problem must not have a field of that name.
 */
interface ArrivedExport {
  readonly outputPath: string;
  readonly statistics: ExportStatistics;
  readonly problems: readonly string[];
}

const SHOWN_PROBLEMS = 5;
/** The statistics tell how much is missing. */
const COUNTED_PROBLEMS: readonly string[] = [RESOURCES_MISSING, "PROJECTION_ARTIFACT_NOT_PACKAGED"];

/** The exports that run now: as many at once as are asked for. */
export class ExportRuns {
  /**
   * Read when a pipeline builds its service, so a change reaches only exports that start
   * afterwards.
   */
  tempDir = "";
  readonly activeExports = new Map<string, ActiveExport>();
  readonly #parts: ExportRunsParts;
  #isClosing = false;

  constructor(parts: ExportRunsParts) {
    this.#parts = parts;
  }

  /** Goes on by itself. With a source, the datastore is given back as that. */
  start(exportId: string, order: ExportOrder, vault: ExportVault, source?: FoundSource): void {
    const active = createActiveExport(exportId, order, vault.id);
    // It must be in the map before the work begins: the first progress is reported synchronously,
    // and emitProgress drops reports of exports that aren't there.
    this.activeExports.set(exportId, active);
    const { datastoreId: datastoreGuid, datastoreName } = order;
    const sources = [{ datastoreGuid, datastoreName }];
    // From here until release is called, findExportObstacle names this source as being exported.
    active.release = noteRunningExport({ vaultId: vault.id, name: datastoreName, sources });
    this.#tellStart(active);
    if (source === undefined) void this.executeExportPipeline(active, vault);
    else void this.runSourceNativeExportInternal(active, vault, source);
  }

  /** For one that can't begin, and whose answer nobody reads. */
  refuse(order: ExportOrder, vaultId: string, message: string): void {
    // It never enters activeExports. Listeners see a start and, right after it, a failure under a
    // new id.
    const active = createActiveExport(randomUUID(), order, vaultId);
    this.#tellStart(active);
    this.#fail(active, { code: "EXPORT_REFUSED", message, recoverable: false });
  }

  /** The application closes. Nobody has cancelled them: the next start tells that they were interrupted. */
  close(): void {
    // Set first, so that failures which the cancelled work still brings are not published.
    this.#isClosing = true;
    for (const [exportId, { service, release }] of this.activeExports) {
      service?.cancel(exportId);
      release?.();
    }
    this.activeExports.clear();
  }

  /** False when there is no such export. What it has begun may still come to its end. */
  cancel(exportId: string): boolean {
    const active = this.activeExports.get(exportId);
    if (!active) return false;
    active.service?.cancel(exportId);
    active.release?.();
    // #fail reads this stage later and then gives the failure the code EXPORT_CANCELLED. As the
    // entry is deleted below, late progress can't overwrite it.
    active.currentStage = "cancelled";
    const reason = "User requested cancellation";
    this.#publish(active, ExportEventType.CANCELLED, { exportId, reason, stage: active.currentStage });
    this.activeExports.delete(exportId);
    return true;
  }

  async executeExportPipeline(active: ActiveExport, vault: ExportVault): Promise<void> {
    const { exportId, input } = active;
    this.emitProgress(active, "initializing", 0, "Initializing export...");
    await this.#seeThrough(active, vault, "PIPELINE_ERROR", async () => {
      const service = new ExportService({
        dbPath: vault.databasePath,
        vaultPath: vault.path,
        vaultId: vault.id,
        tempDir: this.tempDir,
        appVersion: this.#parts.appVersion,
        debug: input.options?.debug,
        createLogger: () => createStageLogger(this.#parts.logger, "export"),
        onProgress: (id, percent, message) => this.handleServiceProgress(id, percent, message),
      });
      // No await comes before this in the whole way from start, so a later cancel or close finds
      // the service.
      active.service = service;
      const result = await service.export(toExportInput(input), { exportId });
      // A result without success is an outcome here, not an exception. Only what throws gets the
      // code PIPELINE_ERROR.
      return result.success ? toArrivedExport(result, input) : toProblem(result);
    });
  }

  async runSourceNativeExportInternal(
    active: ActiveExport,
    vault: ExportVault,
    { datasource, emitters: registry }: FoundSource,
  ): Promise<void> {
    const { exportId, input: request } = active;
    const { logger, appVersion } = this.#parts;
    const control = new AbortController();
    // There is no ExportService on this way, so this object gives cancel and close the same
    // handle. It aborts the signal that the run is given.
    active.service = {
      cancel: () => {
        control.abort(new Error("Cancelled by user"));
        return true;
      },
    };
    // The stage is named outright, as progressToStage would make “reference-resolution” of 50
    // percent (50 is below 55). The next report comes only when the run has returned.
    this.emitProgress(active, "format-rendering", 50, "Reconstructing source artifact...");
    await this.#seeThrough(active, vault, "SOURCE_NATIVE_EXPORT_FAILED", async () => {
      const run = { request, datasource, registry, exportId, appVersion, logger, signal: control.signal };
      const result = await runSourceNativeExport(run);
      this.emitProgress(active, "completed", 100, "Export complete");
      // Blocks and references aren't counted on this way, so their fields are 0. The computed
      // quality comes last and would win over a field of the same name.
      const statistics = {
        totalBlocks: 0,
        rootCount: 0,
        transformedBlocks: 0,
        missingDocuments: result.missingDocuments,
        missingFiles: result.missingFiles,
        resolvedReferences: 0,
        unresolvedReferences: 0,
        filesCreated: result.emittedFiles.length,
        totalBytes: result.totalSizeBytes,
        ...computeSourceNativeQuality(result),
      };
      const problems = result.problems.slice(0, SHOWN_PROBLEMS);
      return { outputPath: result.packageDir, statistics, problems };
    });
  }

  handleServiceProgress(exportId: string, percent: number, message: string): void {
    const active = this.activeExports.get(exportId);
    if (active) this.emitProgress(active, progressToStage(percent), percent, message);
  }

  emitProgress(active: ActiveExport, stage: string, percent: number, message: string): void {
    const { exportId } = active;
    // After a cancel the work may still report. Its “completed” must not replace the stage
    // “cancelled”, which #fail relies on.
    if (!this.activeExports.has(exportId)) return;
    active.currentStage = stage;
    active.progress = percent;
    this.#publish(active, ExportEventType.PROGRESS, { exportId, stage, percent, message });
  }

  /** Does the work and tells how it ended. */
  async #seeThrough(
    active: ActiveExport,
    vault: ExportVault,
    failureCode: string,
    work: () => Promise<ArrivedExport | ExportProblem>,
  ): Promise<void> {
    const { exportId } = active;
    const { logger } = this.#parts;
    try {
      // However the work ends, the source is released before the end is told, so whoever hears of
      // it no longer meets this obstacle. After a cancel, release has run already, and a second
      // call changes nothing.
      const outcome = await work().finally(active.release);
      // Fixed here, so that the duration leaves out the recording: a start at 1000 and an end at
      // 4500 make 3500 ms.
      active.completedAt = Date.now();
      if ("statistics" in outcome) await this.#complete(active, vault, outcome);
      else this.#fail(active, outcome);
    } catch (error) {
      logger.error("Export pipeline error", { error, exportId });
      active.completedAt = Date.now();
      const message = nameChosenFolder(messageOf(error), active.input.outputPath);
      this.#fail(active, { code: failureCode, message, recoverable: false });
    } finally {
      // Only now does the entry go, so it can still be found as “completed” while the database is
      // written. After a cancel it is gone already.
      this.activeExports.delete(exportId);
    }
  }

  async #complete(active: ActiveExport, vault: ExportVault, arrived: ArrivedExport): Promise<void> {
    active.currentStage = "completed";
    const { exportId, input } = active;
    const { datastoreId, datastoreName, targetFormat } = input;
    const { outputPath, statistics, problems } = arrived;
    const { totalBlocks, filesCreated, totalBytes, qualityScore } = statistics;
    const counts = { totalBlocks, filesCreated, totalBytes, qualityScore };
    const durationMs = durationOf(active);
    const completion = { exportId, statistics, outputPath, durationMs, datastoreName, problems };
    this.#publish(active, ExportEventType.COMPLETED, completion);
    this.#publish(active, ExportOperationEventType.OPERATION_COMPLETED, {
      exportId,
      datastoreId,
      datastoreName,
      targetFormat,
      outputPath,
      durationMs,
      statistics: counts,
      correlation: correlationOf(active),
    });
    // Comes after both events, so listeners don't wait for the database. When the answer is no
    // success, that is only logged, and the export stays completed.
    const recorded = await recordExportCompletion({
      dbPath: vault.databasePath,
      datastoreId: null,
      datastoreGuid: datastoreId,
      datastoreName,
      targetFormat,
      outputPath,
      ...counts,
      durationMs,
    });
    if (recorded.success) return;
    this.#parts.logger.warn("Failed to record export event", { exportId, error: recorded.error });
  }

  #fail(active: ActiveExport, reason: ExportProblem): void {
    // Read before the stage becomes “failed” below. Afterwards a cancelled export would look like
    // any other failure.
    const isCancelled = active.currentStage === "cancelled";
    const error = isCancelled ? { ...reason, code: EXPORT_CANCELLED } : reason;
    active.currentStage = "failed";
    const { exportId, input } = active;
    const { datastoreId, datastoreName } = input;
    // A problem without a stage, such as that of a refused export, gets “failed”, which was set
    // just above. The operation event has the stage beside its error, so it is taken out of the
    // problem.
    const { stage = active.currentStage, ...problem } = error;
    const ending = { stage, durationMs: durationOf(active) };
    this.#publish(active, ExportEventType.FAILED, { exportId, error, ...ending });
    this.#publish(active, ExportOperationEventType.OPERATION_FAILED, {
      exportId,
      datastoreId,
      datastoreName,
      error: problem,
      ...ending,
      correlation: correlationOf(active),
    });
  }

  #tellStart(active: ActiveExport): void {
    const { exportId, vaultId, input } = active;
    const { datastoreId: datastoreGuid, datastoreName, targetFormat, outputPath, selection } = input;
    // No selection, or one of type “datastore”, means the whole source. One of type “block-ids”
    // makes the export partial.
    const isPartial = selection !== undefined && selection.type !== "datastore";
    const of = { vaultId, datastoreGuid, datastoreName, isPartial };
    const started: Omit<ExportStarted, "timestamp"> = { exportId, ...of, targetFormat, outputPath };
    this.#publish(active, ExportEventType.STARTED, started);
  }

  #publish({ vaultId }: ActiveExport, eventType: string, payload: object): void {
    if (this.#isClosing) return;
    // The timestamp is added after the payload, so it replaces one that came with it.
    this.#parts.publish(eventType, { ...payload, timestamp: Date.now() }, { metadata: { vaultId } });
  }
}

function toExportInput(order: ExportOrder): ExportInput {
  const { datastoreId, datastoreName, targetFormat, outputPath, selection, options = {} } = order;
  const { isIntoInbox = false } = order;
  const { activeProfiles, ruleOverrides, markdownProjection, maxUnresolvedPercent } = options;
  // Only a missing option gets its default: an explicit false for includeMetadata stays false.
  return {
    caller: callerOf(order),
    datastoreId,
    datastoreName,
    targetFormat,
    outputPath,
    isIntoInbox,
    ...(selection && { selection }),
    options: {
      includeMetadata: options.includeMetadata ?? true,
      flattenHierarchy: options.flattenHierarchy ?? false,
      referenceStrategy: options.referenceStrategy ?? "preserve",
      debug: options.debug ?? false,
      markdownHtmlPassthrough: options.markdownHtmlPassthrough ?? true,
      activeProfiles,
      ruleOverrides,
      markdownProjection,
      maxUnresolvedPercent,
      ...(options.documentPer && { documentPer: options.documentPer }),
    },
  };
}

function toArrivedExport(
  { outputPath, statistics: written, errors, warnings }: ExportResult,
  { missingEntries = 0 }: ExportOrder,
): ArrivedExport {
  // toExportInput doesn't pass on how many chosen entries are gone, so they are added here: 1
  // document missing in the result and 2 entries gone make 3.
  const statistics = { ...written, missingDocuments: written.missingDocuments + missingEntries };
  // Errors come before warnings, so the cut to five messages drops warnings first. Equal messages
  // are told once.
  const told = [...errors, ...warnings].filter(({ code }) => !COUNTED_PROBLEMS.includes(code));
  const messages = new Set(told.map(({ message }) => message));
  return { outputPath, statistics, problems: [...messages].slice(0, SHOWN_PROBLEMS) };
}

/** The stage that ended the export tells why, or else the first that had trouble. */
function toProblem({ errors }: ExportResult): ExportProblem {
  // Take a recoverable error of “validation”, then fatal ones of “orchestrator” and “packaging”:
  // “packaging” is told. If only the orchestrator's is fatal, the first in the list is told,
  // whatever its stage.
  const fatal = errors.find(({ recoverable, stage }) => !recoverable && stage !== "orchestrator");
  const first = fatal ?? errors[0];
  if (!first) {
    const message = "Export failed with unknown error";
    return { code: "UNKNOWN_ERROR", message, stage: "unknown", recoverable: false };
  }
  const { code, message, recoverable, stage } = first;
  return { code, message, recoverable, stage };
}

/**
 * Without completedAt, as in a refused export, the time runs until now.
 */
const durationOf = ({ startedAt, completedAt = Date.now() }: ActiveExport) => completedAt - startedAt;

const correlationOf = ({ scheduleTaskId, triggeredBy }: ActiveExport) => ({ scheduleTaskId, triggeredBy });
