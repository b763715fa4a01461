/*
 * Decides whether a vault's vectors are due for compaction, and compacts them if so. `run` looks
 * for an obstacle, reads the tally of deletions, compares it with the thresholds and looks for an
 * obstacle again before `#compact` starts. The tally is reduced only after a successful
 * compaction, so a failed one stays due. Each way out gives `NOTHING_DONE` with the one field
 * changed that tells why, or `ran` with its statistics.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import {
  type CompactionTally,
  type CompactionThresholds,
  meetsCompactionThreshold,
} from "../vectors/compaction-tally.ts";
import type { CompactionStats } from "../vectors/datastore-vectors.ts";

export interface VectorCompactionDeps {
  readonly logger: NamedLogger;
  isBusy(): boolean;
  isStopped(): boolean;
  getTally(): Promise<CompactionTally>;
  /**
   * Gets the tally as it was read before the compaction, not a fresh one, so deletions counted in
   * the meantime aren't written off.
   */
  subtractTally(snapshot: CompactionTally): Promise<void>;
  /** Gives nothing when the vault's vectors lie where nothing can be compacted. */
  optimize(): Promise<CompactionStats | null>;
  readonly thresholds?: CompactionThresholds;
}

export interface VectorCompactionOutcome {
  readonly ran: boolean;
  readonly belowThreshold: boolean;
  readonly skippedBusy: boolean;
  readonly skippedStopped: boolean;
  readonly unsupported: boolean;
  readonly stats?: CompactionStats;
  /**
   * Set when the compaction failed; all the flags are false then.
   */
  readonly error?: string;
}

const NOTHING_DONE: VectorCompactionOutcome = {
  ran: false,
  belowThreshold: false,
  skippedBusy: false,
  skippedStopped: false,
  unsupported: false,
};

/** Compacts the vectors of a vault once enough of them were deleted, or some of them long enough ago. */
export class VectorCompaction {
  readonly #deps: VectorCompactionDeps;

  constructor(deps: VectorCompactionDeps) {
    this.#deps = deps;
  }

  /**
   * Only failures inside `#compact` become an outcome. One from `getTally` or from the obstacle
   * checks rejects.
   */
  async run(): Promise<VectorCompactionOutcome> {
    const { getTally, thresholds } = this.#deps;
    const obstacle = this.#findObstacle();
    if (obstacle) return obstacle;
    const tally = await getTally();
    if (!meetsCompactionThreshold(tally, Date.now(), thresholds))
      return { ...NOTHING_DONE, belowThreshold: true };
    // Reading the tally takes time, in which the vault may have become busy or been stopped, so
    // both are asked again.
    return this.#findObstacle() ?? this.#compact(tally);
  }

  #findObstacle(): VectorCompactionOutcome | undefined {
    // Being stopped goes before being busy when both hold.
    if (this.#deps.isStopped()) return { ...NOTHING_DONE, skippedStopped: true };
    if (this.#deps.isBusy()) return { ...NOTHING_DONE, skippedBusy: true };
    return undefined;
  }

  async #compact(tally: CompactionTally): Promise<VectorCompactionOutcome> {
    const { logger, optimize, subtractTally } = this.#deps;
    try {
      const stats = await optimize();
      // Nothing was compacted, so the tally stays as it is.
      if (!stats) return { ...NOTHING_DONE, unsupported: true };
      await subtractTally(tally);
      const { oldVersionsRemoved, bytesRemoved, fragmentsRemoved } = stats;
      logger.info("[VectorCompaction] Compacted vector table", {
        oldVersionsRemoved,
        bytesRemoved,
        fragmentsRemoved,
      });
      return { ...NOTHING_DONE, ran: true, stats };
    } catch (failure) {
      const error = messageOf(failure);
      logger.warn("[VectorCompaction] Compaction failed; tally preserved for retry", { error });
      return { ...NOTHING_DONE, error };
    }
  }
}
