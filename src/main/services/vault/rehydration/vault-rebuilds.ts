import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { VaultEventType } from "../../../../../shared/channels/vault.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { isValidVaultId } from "../../../filesystem/paths/path-parser.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { getVaultCommitGate } from "../write-gate/get-vault-commit-gate.ts";
import type { RehydrationPlaces, RehydrationStage } from "./rehydrate-vault.ts";
import { RehydrationCancelledError } from "./rehydration-result.ts";
import { removeUnfinished } from "./remove-unfinished.ts";

interface VaultRebuildsParts {
  readonly places: Omit<RehydrationPlaces, "userId">;
  readonly logger: NamedLogger;
  /** Says why the user can't have this vault rebuilt now. */
  readonly findObstacle: (vaultId: string, userId: string) => Promise<string | undefined>;
  readonly publish: (event: string, payload: Record<string, unknown>) => void;
  /** For a vault that can be used again. */
  readonly reopen: (vaultId: string) => Promise<void>;
  /** Has the vault's inbox leave it alone while it is being rebuilt, and go on then. */
  readonly renewInbox: (vaultId: string) => Promise<void>;
}

interface RebuildRequest {
  readonly vaultId: string;
  readonly userId: string;
}

export interface RebuildAcceptance {
  readonly accepted: boolean;
  readonly taskId?: string;
  readonly message?: string;
}

/** Rebuilds vaults from their data folders, each by one run at a time. */
export class VaultRebuilds {
  readonly #parts: VaultRebuildsParts;
  readonly #activeRehydrations = new Map<string, AbortController>();
  /** One that was cancelled needs a moment to end. */
  readonly #runs = new Map<string, Promise<void>>();

  constructor(parts: VaultRebuildsParts) {
    this.#parts = parts;
  }

  get runningVaultIds(): readonly string[] {
    return [...this.#activeRehydrations.keys()];
  }

  isRunning(vaultId: string): boolean {
    return this.#runs.has(vaultId);
  }

  async start({ vaultId, userId }: RebuildRequest): Promise<RebuildAcceptance> {
    const refuse = (message: string) => ({ accepted: false, message });
    // It names folders.
    if (!isValidVaultId(vaultId)) return refuse(`Invalid vault ID format: ${vaultId}`);
    if (this.#activeRehydrations.has(vaultId)) {
      return refuse("Rehydration already in progress for this vault");
    }
    const cancellation = new AbortController();
    this.#activeRehydrations.set(vaultId, cancellation);
    const obstacle = await this.#parts.findObstacle(vaultId, userId).catch(messageOf);
    if (obstacle !== undefined) {
      this.#forget(vaultId, cancellation);
      return refuse(obstacle);
    }
    const taskId = `rehydrate-${vaultId}-${Date.now()}`;
    const run = (this.#runs.get(vaultId) ?? Promise.resolve())
      .then(() => this.#run(taskId, { vaultId, userId }, cancellation))
      .then(async (isRebuilt) => {
        if (this.#runs.get(vaultId) !== run) return;
        this.#runs.delete(vaultId);
        await (isRebuilt ? this.#parts.reopen(vaultId) : this.#parts.renewInbox(vaultId));
      });
    this.#runs.set(vaultId, run);
    return { accepted: true, taskId };
  }

  cancel(vaultId: string): { readonly success: boolean; readonly message?: string } {
    const cancellation = this.#activeRehydrations.get(vaultId);
    if (!cancellation) return { success: false, message: "No active rehydration for this vault" };
    cancellation.abort();
    this.#forget(vaultId, cancellation);
    return { success: true };
  }

  async whenEnded(vaultId: string): Promise<void> {
    await this.#runs.get(vaultId);
  }

  /** Answers once nobody works on the vault's database any more. */
  async stop(vaultId: string): Promise<void> {
    this.cancel(vaultId);
    await this.whenEnded(vaultId);
  }

  async shutdown(): Promise<void> {
    await Promise.all([...this.#runs.keys()].map((vaultId) => this.stop(vaultId)));
  }

  /** For the start: what a killed process was building is of no use, and can be large. */
  async removeUnfinished(): Promise<void> {
    const { vaultsBasePath } = this.#parts.places;
    for (const name of await readdir(vaultsBasePath).catch(() => [])) {
      await removeUnfinished(join(vaultsBasePath, name));
    }
  }

  /** Says whether it has succeeded. */
  async #run(
    taskId: string,
    { vaultId, userId }: RebuildRequest,
    cancellation: AbortController,
  ): Promise<boolean> {
    const { logger, places, publish } = this.#parts;
    const run = { vaultId, taskId };
    const tell = (
      datastoreIndex: number,
      datastoreCount: number,
      datastoreGuid: string,
      stage: RehydrationStage,
      percent: number,
    ) => {
      const progress = { datastoreIndex, datastoreCount, datastoreGuid, stage, percent };
      publish(VaultEventType.REHYDRATION_PROGRESS, { ...run, ...progress });
    };
    try {
      await this.#parts.renewInbox(vaultId);
      const { rehydrateVault } = await import("./rehydrate-vault.ts");
      const result = await this.#whileNobodyWrites(vaultId, cancellation.signal, () =>
        rehydrateVault({ ...places, userId }, vaultId, tell, cancellation.signal),
      );
      this.#forget(vaultId, cancellation);
      const { datastoresSucceeded, datastoresFailed, totalBlocks, durationMs } = result;
      const { leftBehind, incomplete } = result;
      logger.info("Rehydration completed", { ...run, result });
      const counts = { datastoresSucceeded, datastoresFailed, totalBlocks, durationMs };
      publish(VaultEventType.REHYDRATION_COMPLETED, { ...run, ...counts, leftBehind, incomplete });
      return true;
    } catch (error) {
      this.#forget(vaultId, cancellation);
      const { aborted } = cancellation.signal;
      const message = messageOf(aborted ? new RehydrationCancelledError() : error);
      logger[aborted ? "info" : "error"]("Rehydration failed", { ...run, message });
      publish(VaultEventType.REHYDRATION_FAILED, { ...run, error: message, datastoresCompleted: 0 });
      return false;
    }
  }

  /** What others write to the old database meanwhile would be missing in the new one. */
  async #whileNobodyWrites<Result>(
    vaultId: string,
    signal: AbortSignal,
    work: () => Promise<Result>,
  ): Promise<Result> {
    const gate = getVaultCommitGate();
    await gate.acquire(vaultId, "manual", signal);
    try {
      return await work();
    } finally {
      gate.release(vaultId);
    }
  }

  /** A successor's entry stays. */
  #forget(vaultId: string, cancellation: AbortController): void {
    if (this.#activeRehydrations.get(vaultId) === cancellation) this.#activeRehydrations.delete(vaultId);
  }
}
