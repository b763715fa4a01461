import type {
  SourceAccounting,
  SourceInventoryItem,
} from "../../../../../shared/context-packages/source-inventory.ts";
import type { SourceEntry } from "./source-entry.ts";

export interface SourceInventory {
  readonly sourceInventory: SourceInventoryItem[];
  readonly sourceAccounting: SourceAccounting;
}

/** Lists each source once. It is included as soon as one of the selectors includes it. */
export function buildSourceInventory(
  entriesOfSelectors: readonly (readonly SourceEntry[])[],
): SourceInventory {
  const items = new Map<string, { entry: SourceEntry; readonly selectorIndexes: Set<number> }>();
  let selected = 0;
  for (const [selectorIndex, entries] of entriesOfSelectors.entries()) {
    selected += entries.length;
    for (const entry of entries) {
      const item = items.get(entry.sourceId);
      if (!item) {
        items.set(entry.sourceId, { entry, selectorIndexes: new Set([selectorIndex]) });
        continue;
      }
      item.selectorIndexes.add(selectorIndex);
      if (item.entry.status !== "included" && entry.status === "included") item.entry = entry;
    }
  }
  const sourceInventory = [...items.values()].map(({ entry, selectorIndexes }) =>
    toItem(entry, [...selectorIndexes]),
  );
  return { sourceInventory, sourceAccounting: accountFor(sourceInventory, selected) };
}

/** Manifests keep this order of fields. */
function toItem(
  { sourceId, kind, status, blockId, sourceUid, datastoreId, reason }: SourceEntry,
  selectorIndexes: number[],
): SourceInventoryItem {
  return {
    sourceId,
    selectorIndexes,
    kind,
    status,
    ...(blockId !== undefined && { blockId }),
    ...(sourceUid !== undefined && { sourceUid }),
    ...(datastoreId !== undefined && { datastoreId }),
    ...(reason !== undefined && { reason }),
  };
}

function accountFor(inventory: readonly SourceInventoryItem[], selected: number): SourceAccounting {
  const accounting = {
    selected,
    deduped: inventory.length,
    included: 0,
    denied: 0,
    missing: 0,
    disabled: 0,
    tombstoned: 0,
  };
  for (const { status } of inventory) accounting[status]++;
  return accounting;
}
