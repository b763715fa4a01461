import type { ImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import type { ImportMemoryTelemetry } from "../../../libs/import-memory-telemetry.ts";
import type { PipelineReferences, StageError, StageWarning } from "../framework/pipeline-context.ts";

/** What became of an import. */
export interface ImportResult
  extends Pick<
    PipelineReferences,
    "datastoreId" | "datastoreGuid" | "eventId" | "eventSequence" | "localAiV1SnapshotGuids"
  > {
  readonly importId: string;
  /** The virtual path of the package's `metadata.json`; absent when the import wrote no package. */
  readonly eventPackagePath?: string;
  readonly statistics: ImportStatistics;
  readonly csvPaths: { readonly full: string; readonly diff?: string };
  readonly artifactsReady?: readonly string[];
  readonly memoryTelemetry?: ImportMemoryTelemetry;
  readonly warnings?: readonly StageWarning[];
  readonly errors?: readonly Omit<StageError, "cause">[];
  /** What the plugin told of its source. */
  readonly pluginMetadata?: Readonly<Record<string, unknown>>;
}
