import { VaultEventType, VaultRendererChannel } from "../../../../shared/channels/vault.ts";
import { bridge } from "./bridge.ts";
import { remembered } from "./remembered.ts";
import type { Store } from "./store.ts";
import type { PushedEvent } from "./use-pushed.ts";

/** Like `remembered`, apart for each vault. Nothing stays of a vault that is deleted. */
export function rememberedPerVault<Value>(name: string, initial: Value): (vaultId: string) => Store<Value> {
  const stores = new Map<string, Store<Value>>();
  const storeOf = (vaultId: string) => {
    const store = stores.get(vaultId) ?? remembered(`${name}.${vaultId}`, initial);
    stores.set(vaultId, store);
    return store;
  };
  bridge.on<PushedEvent<{ vaultId: string }>>(VaultRendererChannel.VAULT_UPDATES, ({ type, data }) => {
    if (type === VaultEventType.VAULT_DELETED) storeOf(data.vaultId).set(initial);
  });
  return storeOf;
}
