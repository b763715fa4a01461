import { toVaultId } from "../../../database/vault-names.ts";

export type GuardResult =
  | { readonly acquired: true; readonly keys: readonly string[] }
  | { readonly acquired: false; readonly conflictKey: string };

/** Lets one deletion, rewind or prune at a time work on a datastore. It holds the guard for its whole run. */
export class OperationGuard {
  readonly #activeKeys = new Set<string>();

  acquire(vaultId: string, datastoreId: number, datastoreGuid?: string): GuardResult {
    const datastore = `${toVaultId(vaultId)}:`;
    const keys = [`${datastore}id:${datastoreId}`];
    if (datastoreGuid) keys.push(`${datastore}guid:${datastoreGuid}`);
    const conflictKey = keys.find((key) => this.#activeKeys.has(key));
    if (conflictKey) return { acquired: false, conflictKey };
    for (const key of keys) this.#activeKeys.add(key);
    return { acquired: true, keys };
  }

  release(keys: readonly string[]): void {
    for (const key of keys) this.#activeKeys.delete(key);
  }
}
