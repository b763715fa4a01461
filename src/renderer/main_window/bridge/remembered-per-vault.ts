import { remembered } from "./remembered.ts";
import type { Store } from "./store.ts";

const KEY_OF_VAULT = /^kestrune\.[^.]+\.(vault-[^ ]+)$/;

/** Like `remembered`, apart for each vault. */
export function rememberedPerVault<Value>(name: string, initial: Value): (vaultId: string) => Store<Value> {
  const stores = new Map<string, Store<Value>>();
  return (vaultId) => {
    const store = stores.get(vaultId) ?? remembered(`${name}.${vaultId}`, initial);
    stores.set(vaultId, store);
    return store;
  };
}

export function forgetRemembered(isGone: (vaultId: string) => boolean): void {
  for (const key of Object.keys(localStorage)) {
    const [, vaultId] = KEY_OF_VAULT.exec(key) ?? [];
    if (vaultId && isGone(vaultId)) localStorage.removeItem(key);
  }
}
