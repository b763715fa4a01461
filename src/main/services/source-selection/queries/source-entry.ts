import type {
  SourceInventoryItem,
  SourceWarning,
} from "../../../../../shared/context-packages/source-inventory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { UnmarkedItems } from "../../collections/resolution/mark-vanished-items.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";

/** The vault as those see it for whom sources are taken out of it. */
export interface SelectionView {
  readonly vault: QueryConnection;
  readonly vaultId: string;
  readonly reader: ReadingScope;
  readonly hiddenDatastores: ReadonlySet<number>;
}

/** A source as one selector came upon it. */
export type SourceEntry = Omit<SourceInventoryItem, "selectorIndexes">;

/** What one selector comes to. */
export interface SelectorAnswer {
  readonly entries: readonly SourceEntry[];
  readonly warning?: SourceWarning;
  /** A collection of whose items some were just found to be gone. */
  readonly incompleteCollection?: UnmarkedItems;
}
