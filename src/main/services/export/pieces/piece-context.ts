import type { ExportStageContext } from "../pipeline/export-stage-context.ts";

/** What is at hand for a piece of a stage's work, in whatever thread it is done. */
export type PieceContext = Pick<
  ExportStageContext,
  "cancellationToken" | "exportId" | "input" | "logger" | "services" | "targetFormat" | "tempDb"
>;
