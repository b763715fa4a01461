/*
 * Leads an import through its last step: prepare, then either commit or rollback, then optionally
 * reset for the next one. `prepare` keeps the participants, and the state decides which call is
 * allowed next. Committing the package is the point of no return: a failure before it triggers a
 * rollback, a failure after it is only logged. The rollback undoes recorded effects, closes the
 * temporary database and then removes the package, collecting errors on the way.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { isDevelopmentMode } from "../../../core/platform/is-development-mode.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { RollbackEngine, type RollbackResult } from "../blocks/rollback-engine.ts";
import type { TempDatabase } from "../framework/temp-database.ts";
import type { EventPackage } from "./event-package.ts";
import type { EventPackageManager } from "./event-package-manager.ts";
import type { EventCommitOptions } from "./event-package-metadata.ts";

/**
 * `failed` is passed through briefly: `commit` sets it and then starts the rollback, which moves
 * on to `rolling_back`. The final states are `committed` and `rolled_back`.
 */
export type TransactionState =
  "idle" | "preparing" | "prepared" | "committing" | "committed" | "failed" | "rolling_back" | "rolled_back";

/** Whoever closes an import's temporary database. */
export interface TempDbParticipant {
  /**
   * Both commit and rollback pass `true` for `deleteFile`, as the database is of no use after
   * either.
   */
  close(importId: string, deleteFile: boolean): Promise<void>;
}

interface Participants {
  readonly tempDb: TempDbParticipant;
  readonly eventPackage: EventPackage;
  readonly activeTempDatabase: TempDatabase | null;
}

const log = OTelLoggerFactory.getLogger("kestrune.import-v2.transaction");

/** Commits the event package and the temporary database of an import together, or undoes what the import did. */
export class TransactionCoordinator {
  readonly #eventPackageManager: EventPackageManager;
  /**
   * Without this client no effects are undone, though a rollback still closes the database and
   * rolls back the package.
   */
  readonly #vaultDbClient: WorkerDbClient | undefined;
  #state: TransactionState = "idle";
  #participants: Participants | undefined;
  #lastRollbackResult: RollbackResult | null = null;

  constructor(eventPackageManager: EventPackageManager, vaultDbClient?: WorkerDbClient) {
    this.#eventPackageManager = eventPackageManager;
    this.#vaultDbClient = vaultDbClient;
  }

  /** Without the open temporary database, a rollback can't undo what it recorded. */
  async prepare(
    tempDb: TempDbParticipant,
    eventPackage: EventPackage,
    activeTempDatabase: TempDatabase | null = null,
  ): Promise<void> {
    // A coordinator serves one transaction at a time; after a finished one, `reset` has to come
    // first.
    if (this.#state !== "idle") throw new Error(`Cannot prepare transaction in state: ${this.#state}`);
    this.#participants = { tempDb, eventPackage, activeTempDatabase };
    this.#state = "prepared";
  }

  /** A package that can't be committed is rolled back, and the failure is told. */
  async commit(options: EventCommitOptions): Promise<void> {
    if (this.#state !== "prepared") throw new Error(`Cannot commit transaction in state: ${this.#state}`);
    if (!this.#participants) throw new Error("Transaction not prepared");
    const { tempDb, eventPackage } = this.#participants;
    const { importId } = eventPackage.metadata;
    // Set before the first `await`, so a second `commit` that arrives meanwhile is refused.
    this.#state = "committing";
    try {
      await this.#eventPackageManager.commitEventPackage(eventPackage, options);
    } catch (error) {
      this.#state = "failed";
      // A rollback that fails too tells only of itself.
      log.error("Event package could not be committed", { importId, error: messageOf(error) });
      // An error with an empty message would give the rollback no reason, hence the fallback text.
      await this.rollback(messageOf(error) || "Commit failed");
      throw error;
    }
    // This has to precede the closing: from here on a rollback is refused, so trouble with the
    // temporary database can't undo a package that is already in place.
    this.#state = "committed";
    await tempDb.close(importId, true).catch((error) => {
      log.warn("Temp database of a committed import could not be closed", {
        importId,
        error: messageOf(error),
      });
    });
  }

  /** Does as much as it can; throws one error that lists what it could not undo. */
  async rollback(reason: string): Promise<void> {
    // A caller may roll back after a failed `commit` that has already done so; the repeated call
    // ends quietly. From `idle` there are no participants, and only the state changes.
    if (this.#state === "rolled_back") return;
    if (this.#state === "committed") throw new Error("Cannot rollback committed transaction");
    this.#state = "rolling_back";
    const errors: string[] = [];
    if (this.#participants) {
      const { tempDb, eventPackage, activeTempDatabase } = this.#participants;
      // Turns a step's rejection into a line of the final error, so that the following steps still
      // run.
      const attempt = async (failure: string, step: () => Promise<void>) => {
        await step().catch((error) => errors.push(`${failure}: ${messageOf(error)}`));
      };
      // The temporary database holds the list of what is to be undone.
      await attempt("Failed to execute rollback engine", async () => {
        // Undoing can fail in two ways: the engine throws, which `attempt` notes, or it finishes
        // and reports single effects that it could not undo, which are noted here.
        const failures = await this.#undoEffects(activeTempDatabase);
        if (failures) errors.push(`Effect rollback errors: ${failures}`);
      });
      await attempt("Failed to close temp database", () =>
        tempDb.close(eventPackage.metadata.importId, true),
      );
      await attempt("Failed to rollback event package", () =>
        this.#eventPackageManager.rollbackEventPackage(eventPackage, reason),
      );
    }
    // Set even when steps failed, and before the throw, so the transaction counts as finished and
    // can be reset.
    this.#state = "rolled_back";
    if (errors.length > 0) throw new Error(`Rollback completed with errors:\n${errors.join("\n")}`);
  }

  /**
   * Null until a rollback engine has finished, and again after `reset`; a rollback without vault
   * client or open database leaves it unchanged.
   */
  getLastRollbackResult(): RollbackResult | null {
    return this.#lastRollbackResult;
  }

  getState(): TransactionState {
    return this.#state;
  }

  isFinalized(): boolean {
    return this.#state === "committed" || this.#state === "rolled_back";
  }

  reset(): void {
    // Resetting earlier would drop the participants that a rollback still needs.
    if (!this.isFinalized()) throw new Error(`Cannot reset transaction in state: ${this.#state}`);
    this.#participants = undefined;
    this.#lastRollbackResult = null;
    this.#state = "idle";
  }

  async #undoEffects(tempDb: TempDatabase | null): Promise<string> {
    if (!this.#vaultDbClient || !tempDb) return "";
    const engine = new RollbackEngine({ tempDb, dbClient: this.#vaultDbClient, debug: isDevelopmentMode() });
    // Kept before the errors are put into words, so callers can read the counts even though
    // `rollback` throws.
    this.#lastRollbackResult = await engine.execute();
    // One failed effect reads like `file_create:/a/b.txt: no right`, and several are joined by
    // semicolons. Without errors the result is an empty string, which the caller takes for
    // success.
    return this.#lastRollbackResult.errors
      .map(({ effect, message }) => `${effect.effectType}:${effect.targetId}: ${message}`)
      .join("; ");
  }
}
