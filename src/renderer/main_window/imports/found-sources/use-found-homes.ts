import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { isSamePlace } from "../../../../../shared/datasources/is-same-place.ts";
import { type AppHome, useAppHomes } from "../app-homes.ts";
import { findImporter } from "../importers.ts";
import { useRoamBackups } from "./roam-backups.ts";

/** What programs keep on this computer, and the backups that some make of what they keep elsewhere. */
export function useFoundHomes(): readonly AppHome[] {
  const backups = useRoamBackups();
  return [...useAppHomes(), ...backups];
}

export function holdsHome(datastore: UiDatastore, { kind, path, folder }: AppHome): boolean {
  const { datasourceName, sourceUri, status } = datastore;
  if (datasourceName !== kind || status !== "active" || !sourceUri) return false;
  if (folder !== undefined && sourceUri.startsWith(path.slice(0, folder.length + 1))) return true;
  const importer = findImporter(kind);
  return importer !== undefined && isSamePlace(sourceUri, path, importer);
}
