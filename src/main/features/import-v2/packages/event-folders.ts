/*
 * Defines the folder layout of a datastore and lists what lies in it. Each event has a folder
 * under `events`, named by its plain number, with its metadata, data and resources inside; the
 * resource index lies beside `events`. The path functions only build strings and never check that
 * anything exists.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { hasErrorCode } from "../../../libs/has-error-code.ts";

export function eventPackageDir(datastoreDir: string, eventSequence: number): string {
  return join(datastoreDir, "events", String(eventSequence));
}

export function eventMetadataPath(datastoreDir: string, eventSequence: number): string {
  return join(eventPackageDir(datastoreDir, eventSequence), "metadata.json");
}

/** Where an event keeps a copy of its source. */
export function eventDataDir(datastoreDir: string, eventSequence: number): string {
  return join(eventPackageDir(datastoreDir, eventSequence), "data");
}

export function eventResourcesFolder(datastoreDir: string, eventSequence: number): string {
  return join(eventPackageDir(datastoreDir, eventSequence), "resources");
}

export function resourceIndexPath(datastoreDir: string): string {
  return join(datastoreDir, "resource-index.json");
}

/** The numbers of a datastore's events, oldest first. */
export async function listEventSequences(datastoreDir: string): Promise<number[]> {
  const names = await listFolder(join(datastoreDir, "events"));
  // Names with anything but digits are ignored. The sort compares numbers, since as text "10"
  // would come before "9".
  return names
    .filter((name) => /^\d+$/.test(name))
    .map(Number)
    .sort((a, b) => a - b);
}

/** A folder that does not exist holds nothing. */
export async function listFolder(path: string): Promise<string[]> {
  try {
    return await readdir(path);
  } catch (error) {
    // Only a missing folder counts as empty. Any other failure must surface, or an unreadable
    // datastore would look like one without events.
    if (hasErrorCode(error, "ENOENT")) return [];
    throw error;
  }
}
