import type { ExportPipelineStage } from "./export-pipeline-stage.ts";

/** The steps of every export. What each one declares decides about their order. */
export function createExportStages(): ExportPipelineStage[] {
  return [];
}
