import type { PieceThreads } from "../pieces/piece-threads.ts";
import type { ExportTransformerRegistry } from "../transform/export-transformer-registry.ts";

/** What the stages of one export share. */
export interface StageServices {
  readonly transformRegistry?: ExportTransformerRegistry;
  readonly threads?: PieceThreads;
}
