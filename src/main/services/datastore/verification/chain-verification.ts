/*
 * Goes through a vault's datastores one at a time, has the chain of each verified by a callback,
 * and adds up the links that passed and failed. A stop or busy signal ends the pass before the
 * list is asked for, or right after it has come, with an outcome that tells which of them it was.
 * Once the loop runs, a stop alone can end it. What the two callbacks throw becomes log entries
 * and counts, so the caller reads the outcome instead of catching their errors.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { WorkSignal } from "../maintenance/work-signal.ts";

export interface VerifiedDatastore {
  readonly guid: string;
  readonly id: number;
}

export interface VerifiedLinks {
  readonly linksVerified: number;
  readonly linksFailed: number;
}

/** What one pass can do to its vault. */
export interface ChainVerificationDeps extends WorkSignal {
  readonly logger: NamedLogger;
  listDatastores(): Promise<readonly VerifiedDatastore[]>;
  verifyChain(datastore: VerifiedDatastore): Promise<VerifiedLinks>;
}

export interface ChainVerificationOutcome extends VerifiedLinks {
  readonly ran: boolean;
  readonly skippedBusy: boolean;
  readonly skippedStopped: boolean;
  readonly datastoresScanned: number;
}

/**
 * The other outcomes are spread from this one and name just the fields that differ.
 */
const NOTHING_DONE: ChainVerificationOutcome = {
  ran: false,
  skippedBusy: false,
  skippedStopped: false,
  datastoresScanned: 0,
  linksVerified: 0,
  linksFailed: 0,
};

/** Verifies the histories of a vault's datastores, one after the other. One that fails doesn't end the pass. */
export class ChainVerification {
  readonly #deps: ChainVerificationDeps;

  constructor(deps: ChainVerificationDeps) {
    this.#deps = deps;
  }

  async run(): Promise<ChainVerificationOutcome> {
    const { logger } = this.#deps;
    const atStart = this.#findObstacle();
    if (atStart) return atStart;
    let datastores: readonly VerifiedDatastore[];
    try {
      datastores = await this.#deps.listDatastores();
    } catch (error) {
      const details = { error: messageOf(error) };
      logger.warn("[ChainVerification] listDatastores failed; pass skipped", details);
      return NOTHING_DONE;
    }
    // Asked again, as the application may have become busy or been stopped while the list was
    // read.
    const outcome = this.#findObstacle() ?? (await this.#verifyAll(datastores));
    const { datastoresScanned, linksVerified, linksFailed } = outcome;
    if (datastoresScanned > 0) {
      const details = { datastoresScanned, linksVerified, linksFailed };
      logger.info("[ChainVerification] Verified datastore chains", details);
    }
    return outcome;
  }

  async #verifyAll(datastores: readonly VerifiedDatastore[]): Promise<ChainVerificationOutcome> {
    const counts = { datastoresScanned: 0, linksVerified: 0, linksFailed: 0 };
    for (const datastore of datastores) {
      // The application would wait for the end of the pass before it quits.
      if (this.#deps.isStopped()) break;
      counts.datastoresScanned += 1;
      const { linksVerified, linksFailed } = await this.#verify(datastore);
      counts.linksVerified += linksVerified;
      counts.linksFailed += linksFailed;
    }
    // Read after the loop, so a stop during the last datastore is reported too. `ran` and
    // `skippedStopped` can therefore both be true.
    const skippedStopped = this.#deps.isStopped();
    return { ...NOTHING_DONE, ...counts, ran: counts.datastoresScanned > 0, skippedStopped };
  }

  async #verify(datastore: VerifiedDatastore): Promise<VerifiedLinks> {
    try {
      return await this.#deps.verifyChain(datastore);
    } catch (error) {
      // A stop makes the verification reject as well. That says nothing about the chain, so it is
      // neither logged nor counted.
      if (this.#deps.isStopped()) return { linksVerified: 0, linksFailed: 0 };
      this.#deps.logger.warn(
        "[ChainVerification] Datastore chain verify failed (fail-soft — pass continues)",
        { datastoreGuid: datastore.guid, error: messageOf(error) },
      );
      // A chain whose verification throws counts as one failed link. If three datastores give 5
      // verified, an error, and 2 verified with 1 failed, the pass reports 3 scanned, 7 verified
      // and 2 failed.
      return { linksVerified: 0, linksFailed: 1 };
    }
  }

  #findObstacle(): ChainVerificationOutcome | undefined {
    // A stop goes before busy: when both hold, `skippedStopped` alone is set.
    if (this.#deps.isStopped()) return { ...NOTHING_DONE, skippedStopped: true };
    return this.#deps.isBusy() ? { ...NOTHING_DONE, skippedBusy: true } : undefined;
  }
}
