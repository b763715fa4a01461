import type { ExportStageContext } from "./export-stage-context.ts";
import type { StageMetadataKey } from "./stage-metadata.ts";

/** A step of an export. Its declarations decide when it runs. */
export interface ExportPipelineStage {
  readonly name: string;
  /** Tables of the working database that must exist before the stage runs. */
  readonly requiresTables: readonly string[];
  /** The table that the stage fills. */
  readonly providesTable?: string;
  readonly requiresMetadata: readonly StageMetadataKey[];
  readonly providesMetadata?: StageMetadataKey;
  readonly parallelizable: boolean;
  /** Fails by throwing, and only when it can't provide its metadata. */
  execute(context: ExportStageContext): Promise<void>;
}
