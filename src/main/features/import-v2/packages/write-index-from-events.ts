/*
 * Rebuilds a datastore's resource index from its events and saves it, taking the last part of the
 * folder's path as the datastore's guid.
 */
import { basename } from "node:path";
import { buildResourceIndexEntries } from "./build-resource-index-entries.ts";
import { resourceIndexPath } from "./event-folders.ts";
import { RESOURCE_INDEX_SCHEMA_VERSION, type ResourceIndex, saveResourceIndex } from "./resource-index.ts";

/** The caller holds the datastore's writer lock. */
export async function writeIndexFromEvents(datastoreDir: string): Promise<ResourceIndex> {
  // The entries are awaited first, so a failure while building them saves nothing.
  return saveResourceIndex(resourceIndexPath(datastoreDir), {
    schemaVersion: RESOURCE_INDEX_SCHEMA_VERSION,
    datastoreGuid: basename(datastoreDir),
    generatedAt: new Date().toISOString(),
    entries: await buildResourceIndexEntries(datastoreDir),
  });
}
