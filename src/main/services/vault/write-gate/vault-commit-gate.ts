import { toVaultId } from "../../../database/vault-names.ts";

export type WritePriority = "manual" | "auto";

type Lanes = Readonly<Record<WritePriority, Waiter[]>>;

interface Waiter {
  enter(): void;
}

/**
 * Lets one writer at a time change the content of a vault. Those whom the user waits for go first. Nobody is turned
 * away for waiting long, so each holder must release the gate whatever happens.
 */
export class VaultCommitGate {
  /** Who waits for each gate that is held. */
  readonly #waiters = new Map<string, Lanes>();

  /** Resolves when the caller holds the vault's gate. Fails only when the signal ends the wait. */
  async acquire(vaultId: string, priority: WritePriority, signal?: AbortSignal): Promise<void> {
    if (signal?.aborted) throw abortErrorOf(signal);
    const lanes = this.#waiters.get(toVaultId(vaultId));
    if (lanes) await waitIn(lanes[priority], signal);
    else this.#waiters.set(toVaultId(vaultId), { manual: [], auto: [] });
  }

  /** Hands the gate to the next who waits for it. Does nothing when nobody holds it. */
  release(vaultId: string): void {
    const lanes = this.#waiters.get(toVaultId(vaultId));
    const next = lanes?.manual.shift() ?? lanes?.auto.shift();
    if (next) next.enter();
    else this.#waiters.delete(toVaultId(vaultId));
  }

  /** For diagnostics, as are the counts: the answer may be outdated before it is used. */
  isHeld(vaultId: string): boolean {
    return this.#waiters.has(toVaultId(vaultId));
  }

  waitingCount(vaultId: string): number {
    const lanes = this.#waiters.get(toVaultId(vaultId));
    return lanes ? lanes.manual.length + lanes.auto.length : 0;
  }

  trackedVaultCount(): number {
    return this.#waiters.size;
  }
}

function waitIn(lane: Waiter[], signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const giveUp = () => {
      lane.splice(lane.indexOf(waiter), 1);
      reject(abortErrorOf(signal!));
    };
    const waiter: Waiter = {
      enter: () => {
        signal?.removeEventListener("abort", giveUp);
        resolve();
      },
    };
    lane.push(waiter);
    signal?.addEventListener("abort", giveUp, { once: true });
  });
}

function abortErrorOf({ reason }: AbortSignal): Error {
  if (reason instanceof Error) return reason;
  if (reason !== null) return new Error(String(reason));
  return new DOMException("VaultCommitGate.acquire() aborted", "AbortError");
}
