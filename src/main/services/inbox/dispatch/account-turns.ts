import { InboxSlotGate } from "../pipeline/inbox-slot-gate.ts";

/**
 * Has the exports of one account imported one after the other. Until the first of them is in the vault, nobody can tell
 * which source the others go on with.
 */
export class AccountTurns {
  readonly #gates = new Map<string, InboxSlotGate>();

  /** Gives what ends the turn, however often it is called. Rejects as soon as the signal is aborted. */
  async take(account: string | undefined, signal: AbortSignal): Promise<() => void> {
    if (account === undefined) return () => {};
    const gate = this.#gates.get(account) ?? new InboxSlotGate(1);
    this.#gates.set(account, gate);
    await gate.acquire(signal);
    let isOver = false;
    return () => {
      if (!isOver) gate.release();
      isOver = true;
    };
  }
}
