import type { ExportTransformerRegistry } from "../transform/export-transformer-registry.ts";

/** What the stages of one export share. */
export interface StageServices {
  readonly transformRegistry?: ExportTransformerRegistry;
}
