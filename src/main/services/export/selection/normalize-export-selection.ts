/*
 * Checks a selection against its schema and fills in what was left open, so that later steps find
 * an order, a hierarchy and both rules for unusable blocks. No selection at all means the whole
 * datastore.
 */
import {
  type ExportSelection,
  type ExportSelectionType,
  exportSelectionSchema,
} from "../../../../../shared/exports/export-selection.ts";

type Parsed = ReturnType<typeof exportSelectionSchema.parse>;
export type SelectionOrder = NonNullable<Parsed["order"]>;
export type SelectionHierarchy = NonNullable<Parsed["hierarchy"]>;

export interface NormalizedExportSelection {
  readonly type: ExportSelectionType;
  /** Each id once. Missing as long as nobody has searched. */
  readonly blockIds?: readonly number[];
  readonly order: SelectionOrder;
  readonly hierarchy: SelectionHierarchy;
  readonly onMissing: "error" | "skip";
  readonly onCrossDatastoreBlock: "error" | "skip";
  readonly requiresQueryResolution: boolean;
}

/**
 * Picked blocks keep the order they were given in and search results their rank; a datastore
 * follows its tree.
 */
const DEFAULT_ORDERS: Readonly<Record<ExportSelectionType, SelectionOrder>> = {
  datastore: { by: "stable-tree", direction: "asc" },
  "block-ids": { by: "input", direction: "asc" },
  "search-results": { by: "search-rank", direction: "asc" },
};

// Whoever picks a note or a folder means what is in it, too.
const DEFAULT_HIERARCHY: SelectionHierarchy = { mode: "descendants" };

export function normalizeExportSelection(
  selection: ExportSelection = { type: "datastore" },
): NormalizedExportSelection {
  const parsed = exportSelectionSchema.parse(selection);
  const { type, order, hierarchy, onMissing = "error", onCrossDatastoreBlock = "error" } = parsed;
  // A Set keeps the first place of each id, so [7, 3, 7] becomes [7, 3] and the ranks stay right.
  const blockIds = listBlockIds(parsed);
  return {
    type,
    ...(blockIds && { blockIds: [...new Set(blockIds)] }),
    order: order ?? DEFAULT_ORDERS[type],
    hierarchy: hierarchy ?? DEFAULT_HIERARCHY,
    onMissing,
    onCrossDatastoreBlock,
    requiresQueryResolution: type === "search-results" && !blockIds,
  };
}

/**
 * A search that found nothing gives an empty list and counts as done. Only missing results give
 * undefined, and the query has yet to be run.
 */
function listBlockIds(selection: Parsed): readonly number[] | undefined {
  if (selection.type === "block-ids") return selection.blockIds;
  if (selection.type === "search-results") return selection.results?.map(({ blockId }) => blockId);
  return undefined;
}
