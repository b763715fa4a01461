/*
 * Finds an import by its id, in the run store first and then among the earlier ones; isPending
 * tells of the earlier ones even when the store has the run.
 */
import { useStore } from "../bridge/store.ts";
import { useEarlierImport } from "./earlier-imports.ts";
import type { ImportRun } from "./import-run.ts";
import { runStore } from "./import-runs.ts";

/** One import of the vault, whenever it was. */
export function useImportRun(importId: string): { run: ImportRun | undefined; isPending: boolean } {
  const own = useStore(runStore).find((run) => run.importId === importId);
  const kept = useEarlierImport(importId);
  return { run: own ?? kept.data ?? undefined, isPending: kept.isPending };
}
