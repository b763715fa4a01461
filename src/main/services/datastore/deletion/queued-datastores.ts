import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { DatastoreInfo } from "../datastore-records.ts";
import type { DatastoreDeletionSaga } from "./datastore-deletion-saga.ts";
import type { GuardResult, OperationGuard } from "./operation-guard.ts";

export interface QueuedDatastoresParts {
  readonly vaultId: string;
  readonly saga: Pick<DatastoreDeletionSaga, "hideDatastores" | "showDatastoreAgain">;
  readonly guard: OperationGuard;
  readonly logger: NamedLogger;
  isInUse(datastore: DatastoreInfo): boolean;
}

/** Those that are deleted one after the other. Readers see none of them any more from the beginning. */
export class QueuedDatastores {
  readonly #parts: QueuedDatastoresParts;
  readonly #heldKeys = new Map<string, readonly string[]>();
  readonly #hidden = new Set<string>();

  constructor(parts: QueuedDatastoresParts) {
    this.#parts = parts;
  }

  /** Nobody else can begin to work on them either. Those that somebody works on stay as they are until their turn. */
  async hide(datastores: readonly DatastoreInfo[], deleteFiles: boolean | undefined): Promise<void> {
    const { vaultId, saga, guard, logger, isInUse } = this.#parts;
    const free = datastores.filter((datastore) => {
      if (isInUse(datastore)) return false;
      const hold = guard.acquire(vaultId, datastore._id, datastore.guid);
      if (hold.acquired) this.#heldKeys.set(datastore.guid, hold.keys);
      return hold.acquired;
    });
    try {
      await saga.hideDatastores(vaultId, free, deleteFiles);
      for (const { guid } of free) this.#hidden.add(guid);
    } catch (error) {
      const details = { vaultId, error: messageOf(error) };
      logger.warn("[DatastoreSubsystem] Datastores stay visible until their deletion begins", details);
    }
  }

  /** The caller releases the guard. */
  takeTurn({ _id, guid }: DatastoreInfo): GuardResult {
    const keys = this.#heldKeys.get(guid);
    this.#heldKeys.delete(guid);
    return keys ? { acquired: true, keys } : this.#parts.guard.acquire(this.#parts.vaultId, _id, guid);
  }

  /** For one that is not deleted after all. */
  async showAgain(datastore: DatastoreInfo): Promise<void> {
    // An earlier deletion has left this one in pieces.
    if (!this.#hidden.has(datastore.guid) || datastore.status === "deleting") return;
    const { vaultId, saga, logger } = this.#parts;
    try {
      await saga.showDatastoreAgain(vaultId, datastore, datastore.status);
    } catch (error) {
      const details = { vaultId, guid: datastore.guid, error: messageOf(error) };
      logger.error("[DatastoreSubsystem] A datastore stays hidden that could not be deleted", details);
    }
  }

  end(): void {
    for (const keys of this.#heldKeys.values()) this.#parts.guard.release(keys);
    this.#heldKeys.clear();
  }
}
