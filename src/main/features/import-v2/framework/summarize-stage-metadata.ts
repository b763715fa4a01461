/*
 * Reduces the metadata that import stages report to small records for logging.
 * summarizeStageMetadata looks up a summarizer by the stage's key and falls back to the mere shape
 * of the value when the key has none. Some summarizers pick their fields by hand, while countsOf
 * walks a record of any shape. Those for source archives, parsing diagnostics and cleanup are
 * exported too, so they can be called without the map.
 */
import { isRecord } from "../../../../../shared/values.ts";
import type { ParsingMetadata } from "../parsing/parsing-statistics.ts";
import type { ExtractionMetadata } from "../pipeline/extraction-stage.ts";
import type { PluginResult } from "./plugin-result.ts";
import type { SourceArchiveDescriptor } from "./source-archive.ts";

type Summary = Record<string, unknown>;

interface TransformationRecord
  extends Partial<
    Pick<
      PluginResult,
      | "resources"
      | "pluginSupportsResources"
      | "sourceArchive"
      | "temporaryResourceDirs"
      | "processedDataSources"
    >
  > {
  readonly blockCount?: number;
  readonly datasourceName?: string;
  readonly sourceFormat?: string;
  readonly pluginMetadata?: Readonly<Record<string, unknown>>;
}

interface CleanupRecord {
  readonly artifactsReady?: readonly string[];
  readonly resourceCount?: number;
  readonly resourcesCopied?: number;
  readonly resourcesDeduplicated?: number;
  readonly sourceArchived?: boolean;
  readonly sourceArchiveSize?: number;
  readonly success?: boolean;
}

/**
 * Each function takes another type of metadata, and a parameter of type never is what lets them
 * share one map. The compiler therefore can't tell whether a key fits its function: a wrong
 * pairing shows only at run time.
 */
const SUMMARIES = new Map<string, (metadata: never) => Summary>([
  ["extraction", summarizeExtraction],
  ["transformation", summarizeTransformation],
  ["diff", countsOf],
  ["hierarchy", countsOf],
  ["duplicateResolution", countsOf],
  ["parsing", summarizeParsing],
  ["persistence", summarizePersistence],
  ["cleanup", summarizeCleanupMetadata],
]);

/** What a log line may tell of a stage's metadata: counts and flags, nothing that the user imports. */
export function summarizeStageMetadata(key: string, metadata: unknown): Summary {
  // Holds for known keys too, so the summarizers below get an object and need no check for null. A
  // bare 7 becomes { value: 7 }.
  if (typeof metadata !== "object" || metadata === null) return { value: metadata };
  const summarize = SUMMARIES.get(key);
  if (summarize) return summarize(metadata as never);
  // For a key without a summarizer the names of the fields are told, but none of their values. An
  // array of three gives the keys "0", "1" and "2".
  return { kind: Array.isArray(metadata) ? "array" : "object", keys: Object.keys(metadata) };
}

export function getSourceArchiveSummary(archive: SourceArchiveDescriptor | undefined): Summary | undefined {
  if (!archive) return undefined;
  const { type, containsEmbeddedMedia } = archive;
  switch (archive.type) {
    case "file":
      return { type, fileCount: 1, containsEmbeddedMedia };
    case "files":
      return { type, fileCount: archive.files.length, containsEmbeddedMedia };
    case "directory":
      return { type, totalSizeBytes: archive.totalSizeBytes, containsEmbeddedMedia };
    case "archive":
      return { type, fileCount: 1, containsEmbeddedMedia, originalFilename: archive.file.name };
    case "manifest":
      // Only entries of kind "file" are counted, but the sizes of all are added, a missing one as
      // 0. Files of 10 and 5 bytes and a folder without a size give a fileCount of 2 and a
      // totalSizeBytes of 15.
      return {
        type,
        fileCount: archive.entries.filter(({ kind }) => kind === "file").length,
        totalSizeBytes: archive.entries.reduce((sum, { sizeBytes = 0 }) => sum + sizeBytes, 0),
        containsEmbeddedMedia,
      };
    // The cases above cover the whole union. A type added there without a case here still compiles
    // and ends up at this error.
    default:
      throw new Error(`getSourceArchiveSummary: unknown source archive type: ${JSON.stringify(archive)}`);
  }
}

export function summarizeParsingDiagnostics(
  diagnostics: ParsingMetadata["diagnostics"] | undefined,
): Summary | undefined {
  if (!diagnostics) return undefined;
  const { contentStats, parserOutputStats, metadataStats, sampleIssues } = diagnostics;
  // The record keyed by block type is taken out, and only the number of its keys goes on.
  const { blockTypeValues, ...blockTypeCounts } = metadataStats;
  return {
    contentStats,
    parserOutputStats,
    metadataStats: { ...blockTypeCounts, blockTypeCount: Object.keys(blockTypeValues).length },
    sampleIssueCount: sampleIssues.length,
  };
}

/**
 * Missing counts become 0 and a missing sourceArchived false, but success has no default:
 * undefined means that the cleanup didn't tell, which is not the same as a failure.
 */
export function summarizeCleanupMetadata(cleanup: CleanupRecord): Summary {
  return {
    artifactsReadyCount: cleanup.artifactsReady?.length ?? 0,
    resourceCount: cleanup.resourceCount ?? 0,
    resourcesCopied: cleanup.resourcesCopied ?? 0,
    resourcesDeduplicated: cleanup.resourcesDeduplicated ?? 0,
    sourceArchived: cleanup.sourceArchived ?? false,
    sourceArchiveSize: cleanup.sourceArchiveSize ?? 0,
    success: cleanup.success,
  };
}

/**
 * At most one of the two spreads applies. Raw data of another kind, such as a plain object, shows
 * in hasRawData alone. Node's Buffer extends Uint8Array, so the second one covers it.
 */
function summarizeExtraction({ files, totalBytes, fileType, rawData }: ExtractionMetadata): Summary {
  return {
    ...summarizeFiles(files),
    totalBytes,
    fileType,
    hasRawData: rawData !== undefined && rawData !== null,
    ...(typeof rawData === "string" && { rawDataKind: "string", rawDataBytes: rawData.length }),
    ...(rawData instanceof Uint8Array && { rawDataKind: "buffer", rawDataBytes: rawData.byteLength }),
  };
}

/**
 * The order of the checks matters: a directory is recognised by its totalFiles, and only what
 * lacks that field is asked for its type. Any type but "files" counts as one file.
 */
function summarizeFiles(files: ExtractionMetadata["files"] | undefined): Summary {
  if (!files) return { inputType: "none", fileCount: 0 };
  if ("totalFiles" in files) return { inputType: "directory", fileCount: files.totalFiles };
  return { inputType: files.type, fileCount: files.type === "files" ? files.files.length : 1 };
}

function summarizeTransformation(transformation: TransformationRecord): Summary {
  const { resources, sourceArchive } = transformation;
  return {
    blockCount: transformation.blockCount,
    datasourceName: transformation.datasourceName,
    sourceFormat: transformation.sourceFormat,
    hasResources: Boolean(resources),
    resourceCount: resources?.count ?? 0,
    pluginSupportsResources: transformation.pluginSupportsResources ?? false,
    pluginMetadataKeys: Object.keys(transformation.pluginMetadata ?? {}),
    hasSourceArchive: Boolean(sourceArchive),
    sourceArchive: getSourceArchiveSummary(sourceArchive),
    temporaryResourceDirCount: transformation.temporaryResourceDirs?.length ?? 0,
    processedDataSourceCount: transformation.processedDataSources?.length ?? 0,
  };
}

/**
 * Errors and processed items default to 0, while an annotatedCount that is missing stays
 * undefined.
 */
function summarizeParsing(parsing: Partial<ParsingMetadata>): Summary {
  return {
    annotatedCount: parsing.annotatedCount,
    errorCount: parsing.errorCount ?? 0,
    totalProcessed: parsing.totalProcessed ?? 0,
    diagnostics: summarizeParsingDiagnostics(parsing.diagnostics),
  };
}

function summarizePersistence({ written, statistics }: { written?: number; statistics?: object }): Summary {
  return { written, statistics: statistics && countsOf(statistics) };
}

/** The numbers and flags of a record and of the records in it. */
function countsOf(record: object): Summary {
  const counts: Summary = {};
  for (const [key, value] of Object.entries(record)) {
    // Texts, nulls and whatever else is neither a count, a flag nor a record are dropped. { rows:
    // 3, name: "x", by: { ok: true } } becomes { rows: 3, by: { ok: true } }. A record must not
    // contain itself, since the walk follows the nesting to its end.
    if (typeof value === "number" || typeof value === "boolean") counts[key] = value;
    else if (isRecord(value)) counts[key] = countsOf(value);
  }
  return counts;
}
