/*
 * Makes the final result of an import from what the stages left in the pipeline context and from
 * their durations. Fatal errors are thrown first, then the metadata of the cleanup stage are
 * required; those of the other stages may be missing and count as zero or are left out.
 * buildStatistics gathers the figures of the stages into one record. The context is only read
 * here.
 */
import type { EntryChanges } from "../../../../../shared/imports/entry-changes.ts";
import type { ImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import { ImportError, ImportErrorCode } from "../framework/import-error.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { DiffType } from "../framework/write-block-row.ts";
import type { ImportResult } from "./import-result.ts";

/** Milliseconds by the name of the stage. */
export type StageDurations = ReadonlyMap<string, number>;

interface CleanupFigures {
  readonly entries?: EntryChanges;
  readonly resourceCount?: number;
  readonly resourcesCopied?: number;
  readonly resourcesAdded?: number;
  readonly resourcesDeduplicated?: number;
  readonly artifactsReady?: readonly string[];
}

/** Sums up what the stages did. Fails when one of them failed for good. */
export function buildImportResult(context: PipelineContext, durations: StageDurations): ImportResult {
  // Comes before the check for cleanup metadata, so that a fatal error is reported with its own
  // message and not as missing metadata.
  throwFatalError(context);
  const cleanup = context.getStageMetadata<CleanupFigures>("cleanup");
  if (!cleanup) {
    throw new ImportError(ImportErrorCode.TRANSFORMATION_FAILED, "Cleanup stage did not provide metadata");
  }
  // Ids that are undefined and empty lists of warnings or errors are left out of the result
  // altogether. Errors lose their cause on the way.
  const { importId, refs, warnings, errors, memoryTelemetry, executionContext } = context;
  const { datastoreId, datastoreGuid, eventId, eventSequence, localAiV1SnapshotGuids } = refs;
  const { artifactsReady } = cleanup;
  const pluginMetadata =
    context.getStageMetadata<Pick<ImportResult, "pluginMetadata">>("transformation")?.pluginMetadata;
  // Used only if the sequence is a number, as the path would otherwise contain "undefined".
  const eventFolder = `vault://${executionContext.vaultId}/datastores/${datastoreGuid}/events/${eventSequence}`;
  return {
    importId,
    ...(datastoreId !== undefined && { datastoreId }),
    ...(datastoreGuid !== undefined && { datastoreGuid }),
    ...(eventId !== undefined && { eventId }),
    ...(eventSequence !== undefined && { eventSequence }),
    ...(typeof eventSequence === "number" && { eventPackagePath: `${eventFolder}/metadata.json` }),
    statistics: buildStatistics(context, cleanup, durations),
    csvPaths: { full: "" },
    ...(artifactsReady && { artifactsReady }),
    ...(memoryTelemetry && { memoryTelemetry }),
    ...(warnings.length > 0 && { warnings }),
    ...(errors.length > 0 && { errors: errors.map(({ cause: _, ...error }) => error) }),
    ...(pluginMetadata && { pluginMetadata }),
    ...(localAiV1SnapshotGuids && { localAiV1SnapshotGuids }),
  };
}

function throwFatalError(context: PipelineContext): void {
  // The first error that isn't recoverable gives code, message and cause; the others only add to
  // the count in the message.
  const fatal = context.errors.find(({ recoverable }) => !recoverable);
  if (!fatal) return;
  const errorSummary = context.getErrorSummary();
  // Looks the code up among the known ones, since the error may carry a different one. That then
  // becomes TRANSFORMATION_FAILED.
  const code = Object.values(ImportErrorCode).find((known) => known === fatal.code);
  throw new ImportError(
    code ?? ImportErrorCode.TRANSFORMATION_FAILED,
    `Pipeline failed with ${errorSummary.fatalCount} fatal error(s): ${fatal.message}`,
    { errorSummary },
    fatal.cause,
  );
}

function buildStatistics(
  context: PipelineContext,
  cleanup: CleanupFigures,
  durations: StageDurations,
): ImportStatistics {
  const hierarchy = context.getStageMetadata<{ rootCount?: number }>("hierarchy");
  const transformation = context.getStageMetadata<{ blockCount?: number }>("transformation");
  const diff = context.getStageMetadata<{ stats?: Partial<Record<DiffType, number>> }>("diff")?.stats;
  // Without a persistence stage both are undefined, and the counts taken from them become 0.
  const { datastore: written, activity } =
    context.getStageMetadata<{ statistics?: Partial<ImportStatistics> }>("persistence")?.statistics ?? {};
  // The diff counts touched blocks as modified, but here they are moved to the unchanged ones.
  // With 10 modified, 5 unchanged and 3 touched, the result says 7 and 8, and the sum stays 15.
  const touched = activity?.blocksTouched ?? 0;
  // A resourceCount of 0 leaves out the resources as a whole, just as a missing one does.
  const { entries, resourceCount, resourcesCopied, resourcesAdded, resourcesDeduplicated } = cleanup;
  const { leftOut, missingParts } = context;
  // A stage that didn't run counts as 0. The total adds up every entry of the map, including
  // stages without a field of their own, so it can exceed the sum of the listed ones. The workers'
  // figures repeat those of their stages and must not be added to them.
  const ms = (stage: string) => durations.get(stage) ?? 0;
  return {
    datastore: {
      rootBlockCount: hierarchy?.rootCount ?? 0,
      blockCount: transformation?.blockCount ?? 0,
      wordCount: written?.wordCount ?? 0,
      charCount: written?.charCount ?? 0,
    },
    activity: {
      rootBlocksAdded: 0,
      rootBlocksModified: 0,
      rootBlocksDeleted: 0,
      rootBlocksUnchanged: 0,
      blocksAdded: diff?.added ?? 0,
      blocksModified: (diff?.modified ?? 0) - touched,
      blocksDeleted: diff?.deleted ?? 0,
      blocksUnchanged: (diff?.unchanged ?? 0) + touched,
      ...(touched > 0 && { blocksTouched: touched }),
      wordCountDelta: 0,
      charCountDelta: 0,
    },
    ...(entries && { entries }),
    timing: {
      totalDuration: [...durations.values()].reduce((sum, duration) => sum + duration, 0),
      stages: {
        extraction: ms("extraction"),
        transformation: ms("transformation"),
        diffCalculation: ms("diff"),
        hierarchyResolution: ms("hierarchy"),
        contentParsing: ms("parsing"),
        databaseWrite: ms("persistence"),
        cleanup: ms("cleanup"),
      },
      workers: {
        extractionWorker: ms("extraction"),
        transformWorker: ms("transformation"),
        dbWriteWorker: ms("persistence"),
      },
    },
    ...(resourceCount && {
      resources: {
        total: resourceCount,
        copied: resourcesCopied ?? 0,
        ...(resourcesAdded !== undefined && { added: resourcesAdded }),
        deduplicated: resourcesDeduplicated ?? 0,
        totalBytes: 0,
        deduplicatedBytes: 0,
      },
    }),
    ...(leftOut && { leftOut }),
    ...(missingParts && { missingParts }),
  };
}
