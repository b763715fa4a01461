import type { PipelineContext } from "../framework/pipeline-context.ts";

/** A step of an import. Its declarations decide when it runs. */
export interface ContextPipelineStage {
  readonly name: string;
  /** Tables of the temporary database that must hold at least one row before the stage runs. */
  readonly requiresTables: readonly string[];
  /** The table that the stage fills. */
  readonly providesTable?: string;
  /** Keys of stage metadata that must be there before the stage runs. */
  readonly requiresMetadata: readonly string[];
  /** The key under which the stage always stores its own metadata. */
  readonly providesMetadata: string;
  /** Fails by throwing. */
  execute(context: PipelineContext): Promise<void>;
}
