import type { StageLogger } from "../framework/stage-logger.ts";

export interface EventSequenceCandidates {
  /** The number of the package's folder. */
  readonly fsAllocatedSequence: number | null | undefined;
  /** The number that the vault's events led one to expect. */
  readonly dbCountSequence: number | null | undefined;
  readonly importId: string;
  readonly datastoreGuid: string;
  readonly logger: StageLogger;
}

/** An event bears the number of its package's folder. */
export function resolveEventSequence(candidates: EventSequenceCandidates): number | null {
  const { fsAllocatedSequence, dbCountSequence, importId, datastoreGuid, logger } = candidates;
  if (typeof fsAllocatedSequence !== "number") return null;
  if (typeof dbCountSequence === "number" && dbCountSequence !== fsAllocatedSequence) {
    logger.warn(
      "[CleanupStage] Event-sequence allocator divergence (DB COUNT vs FS max+1) — using FS value",
      { importId, datastoreGuid, dbCountSequence, fsAllocatedSequence },
    );
  }
  return fsAllocatedSequence;
}
