import { z } from "zod";
import { EntryChangesSchema } from "./entry-changes.ts";
import { type LeftOut, LeftOutSchema } from "./left-out.ts";
import { ResourceDiffSchema } from "./resource-diff-report.ts";

export const EVALUATION_REPORT_SCHEMA_VERSION = "kestrune.evaluation-report.v1";

const Counts = z.record(z.string(), z.number());
const AnyRecord = z.record(z.string(), z.unknown());

export const ContentProfileSchema = z.object({
  totalBlocks: z.number(),
  /** The blocks that begin something of their own, such as a note. */
  tempDbStageRoots: z.number(),
  blocksByStructureType: Counts,
  blocksByEntityType: Counts,
  hierarchyDepth: z.object({ max: z.number(), mean: z.number() }),
  /** In characters. */
  contentLength: z.object({
    min: z.number(),
    max: z.number(),
    mean: z.number(),
    median: z.number(),
    total: z.number(),
  }),
  dateRange: z.object({ earliest: z.string(), latest: z.string() }).nullable(),
});
export type ContentProfile = z.infer<typeof ContentProfileSchema>;

export const FidelitySchema = z.object({
  /** 0 to 1. */
  nonEmptyBlockRate: z.number(),
  emptyBlocks: z.number(),
  resourceResolution: z.object({ declared: z.number(), resolved: z.number() }),
  warningCount: z.number(),
  errorCount: z.number(),
  duplicateResolution: z.object({ found: z.number(), resolved: z.number() }),
  annotationCoverage: z.object({ annotated: z.number(), total: z.number() }),
});
export type Fidelity = z.infer<typeof FidelitySchema>;

export const SourceCoverageSchema = z.object({
  filesProcessed: z.number(),
  totalBytes: z.number(),
  resourceTypeBreakdown: Counts,
});
export type SourceCoverage = z.infer<typeof SourceCoverageSchema>;

export const ActivitySummarySchema = z.object({
  rootBlocksAdded: z.number(),
  rootBlocksModified: z.number(),
  rootBlocksDeleted: z.number(),
  rootBlocksUnchanged: z.number(),
  blocksAdded: z.number(),
  blocksModified: z.number(),
  blocksDeleted: z.number(),
  blocksUnchanged: z.number(),
  wordCountDelta: z.number(),
  charCountDelta: z.number(),
});

export const TimingSchema = z.object({ totalDurationMs: z.number(), stages: Counts });
export type Timing = z.infer<typeof TimingSchema>;

export const CollectionWarningSchema = z.object({ section: z.string(), message: z.string() });
export type CollectionWarning = z.infer<typeof CollectionWarningSchema>;

export const ImporterWarningSchema = z.object({
  code: z.string(),
  /** For the person whose source it is. */
  message: z.string(),
  count: z.number(),
  /** What stood in the way, where the message doesn't say it. */
  cause: z.string().optional(),
});
export type ImporterWarning = z.infer<typeof ImporterWarningSchema>;

/** How much memory an import has taken says nothing of its source. */
export const isAboutMemory = ({ code }: Pick<ImporterWarning, "code">): boolean =>
  code.startsWith("import.memory.") || code === "MEMORY_TELEMETRY_PARTIAL";

/** What an event tells of what the vault lacks of its source. */
export interface NotedLeftOut extends LeftOut {
  /** Of all together. Older events know no more, and mean files. */
  readonly count: number;
  /** Why. An import with a report tells it there. */
  readonly warnings?: readonly ImporterWarning[];
}

/** What an import made of its source. A section that could not be measured is null, and a warning says why. */
export const EvaluationReportSchema = z.object({
  schemaVersion: z.string(),
  generatedAt: z.string(),
  importId: z.string(),
  datastoreGuid: z.string(),
  datasourceName: z.string(),
  importType: z.string(),
  contentProfile: ContentProfileSchema.nullable(),
  fidelity: FidelitySchema.nullable(),
  sourceCoverage: SourceCoverageSchema.nullable(),
  activity: ActivitySummarySchema.nullable(),
  /** What the import did to the entries of its datastore. Older reports don't tell it. */
  entries: EntryChangesSchema.optional(),
  timing: TimingSchema.nullable(),
  memoryTelemetry: AnyRecord.nullable(),
  resourceDiff: ResourceDiffSchema.nullable(),
  /** What the importer itself found in the source, by the name of the data source. */
  pluginEvaluation: z.record(z.string(), AnyRecord).nullable(),
  /** Older reports have none. */
  importerWarnings: z.array(ImporterWarningSchema).optional(),
  /** How much of the source the vault lacks. Older reports know no more of it. */
  leftOutFiles: z.number().optional(),
  leftOut: LeftOutSchema.optional(),
  collectionWarnings: z.array(CollectionWarningSchema),
});
export type EvaluationReport = z.infer<typeof EvaluationReportSchema>;
