/*
 * Reduces the parents named in a request to distinct block ids and a flag for the roots, which
 * null stands for.
 */
import type { TreeScope } from "../../../../../shared/data-grid/ui-tree-block.ts";

export interface TreeParents {
  readonly includeRoots: boolean;
  readonly ids: readonly number[];
}

/** The parents whose children a request is about; nothing when it names none. */
export function readTreeParents({ scopeKind, parentIds }: TreeScope): TreeParents | undefined {
  const includeRoots = parentIds.includes(null);
  const ids = [...new Set(parentIds.map(readBlockId).filter((id) => id !== undefined))];
  if (!includeRoots && ids.length === 0) return undefined;
  // A top-level request gives the roots alone, even if it named only block ids.
  return scopeKind === "top-level" ? { includeRoots: true, ids: [] } : { includeRoots, ids };
}

export function readBlockId(value: unknown): number | undefined {
  // Parsing stops at the first character that is no digit, so "2x" gives 2, while "none" gives NaN
  // and is refused.
  const id = typeof value === "string" ? Number.parseInt(value, 10) : value;
  return typeof id === "number" && Number.isFinite(id) && id >= 0 ? Math.trunc(id) : undefined;
}
