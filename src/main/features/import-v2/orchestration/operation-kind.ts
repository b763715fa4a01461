/*
 * Sorts an import's input into one of three kinds.
 */
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";

export type OperationKind = "import" | "update" | "reparse";

export function operationKindOf({ forceReparse, datastoreId }: ImportInput): OperationKind {
  // Comes first, so forceReparse wins over a datastoreId.
  if (forceReparse) return "reparse";
  return datastoreId ? "update" : "import";
}
