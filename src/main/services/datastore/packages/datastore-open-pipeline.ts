import { basename, join } from "node:path";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { CommitReconcileOutcome } from "../../../features/import-v2/packages/commit-journal-reconcile.ts";
import type { EnsuredResourceIndex } from "../../../features/import-v2/packages/ensure-resource-index.ts";
import type { PendingCompactionOutcome } from "../../../features/import-v2/packages/process-pending-compactions.ts";
import { ReconciliationCorruptionError } from "../../../features/import-v2/packages/reconciliation-corruption-error.ts";
import type { ResourceIndexDamage } from "../../../features/import-v2/packages/resource-index.ts";
import { requireFolder } from "../../../filesystem/guards/require-folder.ts";
import { messageOf } from "../../../libs/message-of.ts";

export interface PruneOutcome {
  readonly eventSequence: number;
  readonly outcome: "rolled-forward" | "abandoned" | "failed";
  readonly error?: string;
}

/** What is done to a datastore's folder before its attachments are read, in this order. */
export interface DatastoreOpenSteps {
  trimDatastoreEventTrace(datastoreDir: string): Promise<void>;
  reconcileDatastoreCommitJournals(datastoreDir: string): Promise<readonly CommitReconcileOutcome[]>;
  reconcileRewindJournalsOnDatastoreOpen?(datastoreDir: string, datastoreGuid: string): Promise<void>;
  reaugmentOwedRewindsOnDatastoreOpen?(datastoreDir: string, datastoreGuid: string): Promise<void>;
  processPendingCompactions(datastoreDir: string): Promise<readonly PendingCompactionOutcome[]>;
  reconcilePendingPrunes?(datastoreDir: string): Promise<readonly PruneOutcome[]>;
  reconcilePendingTailPrunes?(datastoreDir: string): Promise<readonly PruneOutcome[]>;
  ensureResourceIndex(datastoreDir: string): Promise<EnsuredResourceIndex>;
}

export interface IndexRebuildState {
  readonly rebuiltOnOpen: boolean;
  readonly reason: ResourceIndexDamage | null;
}

/**
 * Repairs what a crash left half done in a datastore's folder, once in the life of the process and before anybody
 * reads its attachments.
 */
export class DatastoreOpenPipeline {
  readonly #steps: DatastoreOpenSteps;
  readonly #logger: NamedLogger;
  // Both by folder: copies of a vault hold datastores of the same GUID.
  readonly #indexEnsured = new Set<string>();
  readonly #running = new Map<string, Promise<void>>();
  readonly #reconciliationOutcomes = new Map<string, CommitReconcileOutcome>();
  readonly #indexEnsureState = new Map<string, IndexRebuildState>();

  constructor(steps: DatastoreOpenSteps, logger: NamedLogger) {
    this.#steps = steps;
    this.#logger = logger;
  }

  /** Fails only while the vault’s folder is away, and for a datastore whose files contradict the journal of its imports. */
  async ensureResourceIndexForDatastore(datastoreDir: string, datastoreGuid: string): Promise<void> {
    // While the vault's drive is unplugged, no file is missing, and nothing may be settled without them.
    await requireFolder(join(datastoreDir, "../.."));
    if (this.#indexEnsured.has(datastoreDir)) return;
    if (basename(datastoreDir) !== datastoreGuid)
      throw new Error(`Not a datastore's folder: ${datastoreGuid}`);
    // A page full of pictures asks for all of them at once.
    const running = this.#running.get(datastoreDir) ?? this.#start(datastoreDir, datastoreGuid);
    await running;
  }

  /** What came of the last interrupted import. Told once, for the report of the next one. */
  consumeReconciliationOutcome(datastoreGuid: string): CommitReconcileOutcome | null {
    const outcome = this.#reconciliationOutcomes.get(datastoreGuid) ?? null;
    this.#reconciliationOutcomes.delete(datastoreGuid);
    return outcome;
  }

  getIndexRebuildState(datastoreGuid: string): IndexRebuildState {
    return this.#indexEnsureState.get(datastoreGuid) ?? { rebuiltOnOpen: false, reason: null };
  }

  #start(datastoreDir: string, datastoreGuid: string): Promise<void> {
    const pass = this.#open(datastoreDir, datastoreGuid).finally(() => this.#running.delete(datastoreDir));
    this.#running.set(datastoreDir, pass);
    return pass;
  }

  async #open(datastoreDir: string, datastoreGuid: string): Promise<void> {
    const steps = this.#steps;
    await this.#attempt("Event trace could not be trimmed", () =>
      steps.trimDatastoreEventTrace(datastoreDir),
    );
    const isReconciled = await this.#reconcileCommitJournals(datastoreDir, datastoreGuid);
    await steps.reconcileRewindJournalsOnDatastoreOpen?.(datastoreDir, datastoreGuid);
    await steps.reaugmentOwedRewindsOnDatastoreOpen?.(datastoreDir, datastoreGuid);
    await this.#recover(datastoreGuid, () => steps.processPendingCompactions(datastoreDir), {
      done: "Processed pending compaction markers on datastore open",
      failed: "Pending compaction retry failed; proceeding without recovery",
    });
    await this.#recover(datastoreGuid, () => steps.reconcilePendingPrunes?.(datastoreDir), {
      done: "Reconciled pending prunes on datastore open",
      failed: "Pending prune reconciliation failed; proceeding without recovery",
    });
    await this.#recover(datastoreGuid, () => steps.reconcilePendingTailPrunes?.(datastoreDir), {
      done: "Reconciled pending tail prunes on datastore open",
      failed: "Pending tail-prune reconciliation failed; proceeding without recovery",
    });
    const isIndexed = await this.#ensureResourceIndex(datastoreDir, datastoreGuid);
    if (isReconciled && isIndexed) this.#indexEnsured.add(datastoreDir);
  }

  /** False when the journals have to be looked at again at the next opening. */
  async #reconcileCommitJournals(datastoreDir: string, datastoreGuid: string): Promise<boolean> {
    let outcomes: readonly CommitReconcileOutcome[];
    try {
      outcomes = await this.#steps.reconcileDatastoreCommitJournals(datastoreDir);
    } catch (error) {
      const details = { datastoreGuid, error: messageOf(error) };
      if (error instanceof ReconciliationCorruptionError) {
        const { detail } = error;
        const refusal = "Commit journal corruption detected — refusing to open datastore";
        this.#logger.error(`[DatastoreSubsystem] ${refusal}`, { ...details, detail });
        throw error;
      }
      this.#warn("Commit journal reconciliation failed; proceeding without recovery", details);
      return true;
    }
    if (outcomes.length === 0) return true;
    const details = { datastoreGuid, outcomes };
    this.#logger.info("[DatastoreSubsystem] Reconciled commit journals on datastore open", details);
    const last = outcomes.findLast(({ outcome }) => outcome !== "deferred");
    if (last && last.phaseAtCrash !== "index-written") this.#reconciliationOutcomes.set(datastoreGuid, last);
    const count = outcomes.filter(({ outcome }) => outcome === "deferred").length;
    if (count === 0) return true;
    const deferral = "Some commit markers could not be reconciled (lock busy) — will retry on next open";
    this.#warn(deferral, { datastoreGuid, count });
    return false;
  }

  async #recover(
    datastoreGuid: string,
    step: () => Promise<readonly object[]> | undefined,
    messages: { readonly done: string; readonly failed: string },
  ): Promise<void> {
    await this.#attempt(messages.failed, async () => {
      const outcomes = await step();
      if (!outcomes?.length) return;
      this.#logger.info(`[DatastoreSubsystem] ${messages.done}`, { datastoreGuid, outcomes });
    });
  }

  /** False when the index could not be looked at, so that attachments are searched for without it. */
  async #ensureResourceIndex(datastoreDir: string, datastoreGuid: string): Promise<boolean> {
    return this.#attempt("ensureResourceIndex failed; resolver will fall back", async () => {
      const index = await this.#steps.ensureResourceIndex(datastoreDir);
      const { action, entryCount } = index;
      if (action === "bootstrapped") {
        const details = { datastoreGuid, entryCount };
        this.#logger.info("[DatastoreSubsystem] Bootstrapped resource-index.json", details);
        this.#indexEnsureState.set(datastoreGuid, { rebuiltOnOpen: false, reason: null });
      } else if (action === "rebuilt") {
        const { reason } = index;
        this.#warn("Rebuilt resource-index.json", { datastoreGuid, entryCount, reason });
        this.#indexEnsureState.set(datastoreGuid, { rebuiltOnOpen: true, reason });
      }
    });
  }

  async #attempt(failure: string, step: () => Promise<void>): Promise<boolean> {
    try {
      await step();
      return true;
    } catch (error) {
      this.#warn(failure, { error: messageOf(error) });
      return false;
    }
  }

  #warn(message: string, details: Record<string, unknown>): void {
    this.#logger.warn(`[DatastoreSubsystem] ${message}`, details);
  }
}
