import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import type { ExtractionMetadata } from "../pipeline/extraction-stage.ts";
import type { PipelineContext } from "./pipeline-context.ts";

export interface PluginInput {
  readonly extraction: ExtractionMetadata;
  readonly importInput: ImportInput;
}

export interface PluginWarning {
  readonly code: string;
  readonly message: string;
  readonly details?: unknown;
}

/** What a plugin works with while it imports. */
export interface PluginContext
  extends Pick<PipelineContext, "fsApi" | "tempDb" | "logger" | "cancellationToken"> {
  /** 0 to 100 of the plugin's own work. */
  emitProgress(percent: number, message: string): void;
  pushWarning(warning: PluginWarning): void;
}
