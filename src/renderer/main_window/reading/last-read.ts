import { rememberedPerVault } from "../search/remembered-per-vault.ts";

interface ReadEntry {
  /** Of the block that it begins with. */
  readonly id: number;
  /** Milliseconds since the epoch. */
  readonly readAt: number;
}

const KEPT = 20;

/** What somebody opened to read, the latest first. */
export const lastRead = rememberedPerVault<readonly ReadEntry[]>("last-read", []);

export function noteReading(vaultId: string, id: number): void {
  lastRead(vaultId).set((entries) =>
    [{ id, readAt: Date.now() }, ...entries.filter((entry) => entry.id !== id)].slice(0, KEPT),
  );
}
