/*
 * Holds the orders a list can be shown in and remembers which one each list uses, apart for each
 * vault. A choice is stored under the list's own name and read back through the store, so that a
 * change redraws whoever uses it.
 */
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import { remembered } from "../../bridge/remembered.ts";
import { rememberedPerVault } from "../../bridge/remembered-per-vault.ts";
import { useStore } from "../../bridge/store.ts";
import { useVault } from "../../queries/vault-context.ts";
import type { BrowseRoute } from "./browse-route.ts";

export type EntryOrder = "edited" | "edited-first" | "created" | "title" | "source";

/**
 * EntryList puts the list's own time in place of editedTime, so the first two orders may go by
 * another field.
 */
export const ENTRY_ORDERS: Readonly<Record<EntryOrder, { label: string; sorts: readonly UiSort[] }>> = {
  edited: { label: "Latest first", sorts: [{ field: "editedTime", direction: "desc" }] },
  "edited-first": { label: "Oldest first", sorts: [{ field: "editedTime", direction: "asc" }] },
  created: { label: "Latest begun first", sorts: [{ field: "createdTime", direction: "desc" }] },
  title: { label: "By title", sorts: [{ field: "content", direction: "asc" }] },
  source: { label: "As in the source", sorts: [] },
};

/** By the id of the source, or "all". */
const entryOrders = rememberedPerVault<Readonly<Record<string, EntryOrder>>>("browse-orders", {});
/** It was the same for all lists once. */
const formerOrder = remembered<EntryOrder>("browse-order", "edited");

/** Each list keeps its order, also when a link leads into it. */
export function useEntryOrder({ isAll, datastoreId }: BrowseRoute) {
  const orders = entryOrders(useVault().id);
  const list = isAll ? "all" : String(datastoreId);
  // A list without a choice of its own takes the former one. Choosing never writes that, so other
  // lists stay as they are.
  const order = useStore(orders)[list] ?? formerOrder.value;
  const setOrder = (next: EntryOrder) => orders.set((known) => ({ ...known, [list]: next }));
  return { order, setOrder };
}
