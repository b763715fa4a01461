import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { findImporter } from "../../imports/importers.ts";
import type { Task } from "./tasks.ts";

const IMPORT_KIND = "import";
const EXPORT_KIND = "export";

export const isImport = ({ taskKind }: Task): boolean => taskKind === IMPORT_KIND;

/** Whether the task gets its records from a service, for which it needs a token. */
export const isFetched = (task: Task): boolean =>
  isImport(task) && findImporter(String(task.actionInput.datasourceName))?.isRemote === true;

export const isExport = ({ taskKind }: Task): boolean => taskKind === EXPORT_KIND;

/** The source that the task exports. */
export function exportedGuidOf({ actionInput }: Task): string | undefined {
  const { exportConfig } = actionInput as { readonly exportConfig?: { readonly datastoreId?: string } };
  return exportConfig?.datastoreId;
}

/** The source that the task keeps up to date. Until its first import is done, that bears the import's id. */
export function datastoreGuidOf(task: Task): string | undefined {
  const { datastoreId, firstImportId } = task.actionInput;
  return isImport(task) ? ([datastoreId, firstImportId].find(isFilledText) ?? undefined) : undefined;
}

/** The vault that the task works on. Older exports get to know theirs at a start. */
export function vaultIdOf({ actionInput: { vaultId } }: Task): string | undefined {
  return isFilledText(vaultId) ? vaultId : undefined;
}

const UPDATE_CHECK = "system:auto-update-check";

/** What Kestrune does for itself, by the ids of the tasks. */
const UPKEEP: Readonly<Record<string, string>> = {
  "storage-reconciler": "Clean-up after deleted sources",
  "vector-compaction": "Clean-up of the search by meaning",
  "sqlite-reclaim": "Clean-up of the database",
  "chain-verification": "Check of each source’s history",
  "tempdb-cleanup-expired": "Clean-up of working files",
  [UPDATE_CHECK]: "Check for a new version",
};

export const isUpkeep = ({ id }: Task): boolean => id in UPKEEP;

/** As long as Kestrune has no updater, the check for a new version does nothing when its time comes. */
export const canRun = ({ id }: Task): boolean => id !== UPDATE_CHECK;

/** "Update of “Notes”". */
export function nameTask(task: Task, datastore: Pick<UiDatastore, "name"> | undefined): string {
  const { datastoreConfig } = task.actionInput;
  const wanted = (datastoreConfig as { readonly name?: unknown } | undefined)?.name;
  const source = datastore?.name ?? wanted;
  return isImport(task) && isFilledText(source) ? `Update of “${source}”` : (UPKEEP[task.id] ?? task.name);
}

/** The import that the task has started last. */
export function lastImportIdOf({ actionInput }: Task): string | undefined {
  const last = actionInput.lastExecution as { readonly importId?: unknown } | undefined;
  return isFilledText(last?.importId) ? last.importId : undefined;
}

const isFilledText = (value: unknown): value is string => typeof value === "string" && value !== "";
