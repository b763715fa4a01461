import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import type { PipelineContext } from "./pipeline-context.ts";

/** What an import's source gave before its plugin runs. */
export interface PluginExtraction {
  readonly files: unknown;
  readonly totalBytes: number;
  readonly rawData: string | Uint8Array | null;
  readonly fileType: string;
}

export interface PluginInput {
  readonly extraction: PluginExtraction;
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
