/*
 * Hands out one store for each vault, made when first asked for.
 */
import { remembered } from "../bridge/remembered.ts";
import type { Store } from "../bridge/store.ts";

/** Like `remembered`, apart for each vault. */
export function rememberedPerVault<Value>(name: string, initial: Value): (vaultId: string) => Store<Value> {
  const stores = new Map<string, Store<Value>>();
  return (vaultId) => {
    // Later calls get the same store object, so whoever uses a vault's store shares it.
    const store = stores.get(vaultId) ?? remembered(`${name}.${vaultId}`, initial);
    stores.set(vaultId, store);
    return store;
  };
}
