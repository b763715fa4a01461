import type { ImportCancellation } from "../../../../../shared/imports/import-acknowledgment.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { toVaultId } from "../../../database/vault-names.ts";
import { claimCancellation } from "../pipeline/commit-race.ts";
import type { ActiveImport } from "./active-import.ts";
import type { ActiveImports } from "./active-imports.ts";
import type { ImportAnnouncer } from "./import-announcer.ts";
import type { ImportDispatcher } from "./import-dispatcher.ts";
import type { ImportPower } from "./import-power.ts";
import type { ImportWorkerExecutor } from "./import-worker-executor.ts";
import { inSlices } from "./in-slices.ts";
import type { PerFileBatches } from "./per-file-batches.ts";
import type { ReprocessFolders } from "./reprocess/reprocess-folders.ts";

export interface ImportCancellerParts {
  readonly logger: NamedLogger;
  readonly imports: ActiveImports;
  readonly announcer: Pick<ImportAnnouncer, "cancelled">;
  readonly power: Pick<ImportPower, "letSleep">;
  readonly executor: Pick<ImportWorkerExecutor, "cancel">;
  readonly dispatcher: Pick<ImportDispatcher, "settleVault">;
  readonly batches: Pick<PerFileBatches, "findInput" | "listUnfinished" | "noteEnd" | "stopQueueing">;
  readonly reprocessFolders: Pick<ReprocessFolders, "removeFor">;
}

const REASON = "User requested cancellation";
const REQUESTED: ImportCancellation = { success: true, message: "Import cancellation requested" };
const TOO_LATE: ImportCancellation = {
  success: false,
  message: "It is too late to cancel the import: its changes are already being saved.",
};

/** Stops imports that the user no longer wants. */
export class ImportCanceller {
  readonly #parts: ImportCancellerParts;

  constructor(parts: ImportCancellerParts) {
    this.#parts = parts;
  }

  /** What was asked for in the import or the batch that could be cancelled by this id. */
  findInput(id: string): ActiveImport["input"] | undefined {
    const { imports, batches } = this.#parts;
    return imports.get(id)?.input ?? batches.findInput(id);
  }

  /** Takes the id of an import, or that of a batch, none of whose files is then imported any more. */
  async handleCancelImport(id: string): Promise<ImportCancellation> {
    const { batches } = this.#parts;
    if (!batches.findInput(id)) return this.#cancelSingle(id);
    batches.stopQueueing((batchId) => batchId === id);
    await this.#cancelAll(batches.listUnfinished(id));
    return REQUESTED;
  }

  /** For who is about to delete the vault. Waits until nothing works on it, also for what is too late to cancel. */
  async cancelImportsInto(vaultId: string): Promise<void> {
    const { imports, dispatcher, batches } = this.#parts;
    const isIntoVault = (input: ActiveImport["input"]) => toVaultId(input.vaultId) === toVaultId(vaultId);
    batches.stopQueueing((_, input) => isIntoVault(input));
    while (imports.isImportingInto(vaultId)) {
      const ofVault = imports.list().filter(({ input }) => isIntoVault(input));
      await this.#cancelAll(ofVault.map(({ importId }) => importId));
      await dispatcher.settleVault(vaultId);
    }
  }

  /** The last first, or the next in line would begin in place of each that is cancelled. */
  async #cancelAll(importIds: readonly string[]): Promise<void> {
    await inSlices(importIds.toReversed(), (importId) => this.#cancelSingle(importId));
  }

  #cancelSingle(id: string): ImportCancellation {
    const { imports } = this.#parts;
    const active = imports.get(id);
    // One that has just ended may still be tidied up.
    if (!active || active.failed || active.result) {
      return { success: false, message: `Import not found: ${id}` };
    }
    if (!claimCancellation(active.commitRace)) return TOO_LATE;
    return imports.queue.remove(active.importId) ? this.#cancelQueued(active) : this.#cancelRunning(active);
  }

  #cancelQueued(active: ActiveImport): ImportCancellation {
    const { power, reprocessFolders } = this.#parts;
    power.letSleep(active.importId);
    void reprocessFolders.removeFor(active.importId);
    active.progress = 0;
    this.#cancel(active);
    return { success: true, message: "Queued import cancelled" };
  }

  /** Its slot becomes free when its thread has come to an end. */
  #cancelRunning(active: ActiveImport): ImportCancellation {
    const { logger, executor } = this.#parts;
    const { importId } = active;
    if (!executor.cancel(importId)) logger.debug("No thread works on the cancelled import yet", { importId });
    this.#cancel(active);
    return REQUESTED;
  }

  #cancel(active: ActiveImport): void {
    const { imports, announcer, batches } = this.#parts;
    active.cancellationToken.cancel(REASON);
    active.currentStage = "cancelled";
    announcer.cancelled(active, REASON);
    batches.noteEnd(active.importId, true);
    imports.remove(active.importId);
  }
}
