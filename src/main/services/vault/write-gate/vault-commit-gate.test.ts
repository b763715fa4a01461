/*
 * Starts every test with vault-1a already held, so that later callers have to queue until a
 * release lets them in. Names are added to a shared list as their waits end, which makes the order
 * of entry visible.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { VaultCommitGate, type WritePriority } from "./vault-commit-gate.ts";

const VAULT = "vault-1a";
let gate: VaultCommitGate;
let entered: string[];

beforeEach(async () => {
  gate = new VaultCommitGate();
  entered = [];
  await gate.acquire(VAULT, "auto");
});

function queue(name: string, priority: WritePriority, signal?: AbortSignal): Promise<void> {
  return gate.acquire(VAULT, priority, signal).then(() => void entered.push(name));
}

describe("the gate of a vault", () => {
  it("lets in one after another, first those whom the user waits for", async () => {
    const waiting = [queue("a", "auto"), queue("b", "manual"), queue("c", "auto"), queue("d", "manual")];
    expect(gate.waitingCount(VAULT)).toBe(4);
    for (let inside = 1; inside <= waiting.length; inside += 1) {
      gate.release(VAULT);
      // Entry is recorded in promise callbacks, which run only after release returns, so the loop
      // yields once before it counts.
      await new Promise(setImmediate);
      expect(entered).toHaveLength(inside);
    }
    expect(entered).toEqual(["b", "d", "a", "c"]);
    // The first release finds both lanes empty and drops the vault's entry; the second finds no
    // entry and changes nothing.
    for (const _ of ["the last holder", "nobody"]) gate.release(VAULT);
    expect([gate.isHeld(VAULT), gate.trackedVaultCount()]).toEqual([false, 0]);
  });

  it("is the same one with and without the prefix of the vault's id, and not that of another vault", async () => {
    await gate.acquire("vault-2b", "manual");
    const waiting = gate.acquire("1a", "manual");
    // The waiter counts at once because acquire runs synchronously up to its wait.
    expect(gate.waitingCount(VAULT)).toBe(1);
    gate.release(VAULT);
    await waiting;
  });

  it("forgets who gives up, and nobody else", async () => {
    const gaveUp = new AbortController();
    const late = new AbortController();
    const lost = queue("a", "manual", gaveUp.signal);
    const kept = queue("b", "manual", late.signal);
    gaveUp.abort(new Error("Import cancelled"));
    await expect(lost).rejects.toThrow("Import cancelled");

    gate.release(VAULT);
    // The release has already shifted b out of its lane and removed its abort listener, so this
    // abort comes too late to reject.
    late.abort();
    await kept;
    expect(gate.isHeld(VAULT)).toBe(true);
    gate.release(VAULT);
    // An aborted signal is refused before the free gate is taken, so no entry is left behind.
    await expect(gate.acquire(VAULT, "auto", AbortSignal.abort("no time"))).rejects.toThrow("no time");
    expect(gate.trackedVaultCount()).toBe(0);
  });
});
