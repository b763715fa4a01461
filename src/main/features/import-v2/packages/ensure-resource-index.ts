/*
 * Gives the number of entries in a datastore's attachment index, and first creates or rewrites the
 * index file when it is missing or damaged. Loading the index is the check, and the way it fails
 * picks the path: a missing file leads to a first write, an integrity error to a rebuild. Both
 * paths write from the datastore's events under its writer lock. That lock never waits, so they
 * reject with `LockBusyError` while another writer is at work, or when the caller already holds
 * the lock itself.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import { acquireDatastoreLock } from "./datastore-write-lock.ts";
import { resourceIndexPath } from "./event-folders.ts";
import {
  loadResourceIndex,
  type ResourceIndexDamage,
  ResourceIndexIntegrityError,
} from "./resource-index.ts";
import { writeIndexFromEvents } from "./write-index-from-events.ts";

export interface DatastoreToIndex {
  readonly datastoreDir: string;
  /** Names the holder of the writer lock. */
  readonly importId?: string;
}

interface IndexState {
  readonly entryCount: number;
  readonly indexPath: string;
}

/**
 * `reason` exists only where `action` is "rebuilt", so check `action` before reading it.
 */
export type EnsuredResourceIndex =
  | (IndexState & { readonly action: "already-valid" | "bootstrapped" })
  | (IndexState & { readonly action: "rebuilt"; readonly reason: ResourceIndexDamage });

const bootstrapLogger = OTelLoggerFactory.getLogger("kestrune.import-v2.resource-index.bootstrap");
const rebuildLogger = OTelLoggerFactory.getLogger("kestrune.import-v2.resource-index.rebuild");

/** Makes sure that a datastore has a sound index of its attachments. */
export async function ensureResourceIndex(datastore: DatastoreToIndex): Promise<EnsuredResourceIndex> {
  const indexPath = resourceIndexPath(datastore.datastoreDir);
  try {
    const { entryCount } = await loadResourceIndex(indexPath);
    return { action: "already-valid", entryCount, indexPath };
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) {
      const { entryCount } = await bootstrapResourceIndex(datastore);
      return { action: "bootstrapped", entryCount, indexPath };
    }
    // Other failures, such as a denied read, say nothing about the content, so they go to the
    // caller and cause no rewrite.
    if (!(error instanceof ResourceIndexIntegrityError)) throw error;
    const { entryCount, reason } = await rebuildResourceIndex({ ...datastore, reason: error.reason });
    return { action: "rebuilt", entryCount, indexPath, reason };
  }
}

/** Writes a datastore's first index. One that is there stays, whatever its state. */
export async function bootstrapResourceIndex({ datastoreDir, importId = "bootstrap" }: DatastoreToIndex) {
  const startTime = performance.now();
  const indexPath = resourceIndexPath(datastoreDir);
  // The duration is taken when this is called, so call it only once the work is done.
  const describe = (entryCount: number, wrote: boolean) => {
    return { entryCount, wrote, indexPath, durationMs: elapsedSince(startTime) };
  };
  // Looking before locking lets this succeed for an existing index even while an import holds the
  // lock.
  if (await pathExists(indexPath)) return describe(await countEntries(indexPath), false);
  const lock = await acquireDatastoreLock(datastoreDir, { importId });
  try {
    // Another writer may have made the index between the first look and the lock. Without this
    // second look it would be written again.
    if (await pathExists(indexPath)) return describe(await countEntries(indexPath), false);
    const result = describe((await writeIndexFromEvents(datastoreDir)).entryCount, true);
    const { entryCount, durationMs } = result;
    bootstrapLogger.info("Bootstrapped resource-index.json", { datastoreDir, entryCount, durationMs });
    return result;
  } finally {
    await lock.release();
  }
}

/**
 * Unlike the bootstrap, this does not look again once it has the lock: it writes anew even if
 * somebody else has just done so.
 */
export async function rebuildResourceIndex({
  datastoreDir,
  importId = "rebuild",
  reason,
}: DatastoreToIndex & { readonly reason: ResourceIndexDamage }) {
  const startTime = performance.now();
  rebuildLogger.warn("Rebuilding resource-index.json from manifests", { datastoreDir, reason });
  const lock = await acquireDatastoreLock(datastoreDir, { importId });
  try {
    const { entryCount } = await writeIndexFromEvents(datastoreDir);
    const durationMs = elapsedSince(startTime);
    rebuildLogger.warn("Rebuilt resource-index.json", { datastoreDir, reason, entryCount, durationMs });
    return { entryCount, indexPath: resourceIndexPath(datastoreDir), durationMs, reason };
  } finally {
    await lock.release();
  }
}

/**
 * An index that can't be loaded counts as 0, because the bootstrap leaves it alone. A result of 0
 * with `wrote` false can therefore mean an empty index or an unreadable one.
 */
async function countEntries(indexPath: string): Promise<number> {
  return loadResourceIndex(indexPath).then(
    ({ entryCount }) => entryCount,
    () => 0,
  );
}

function elapsedSince(startTime: number): number {
  return Math.round(performance.now() - startTime);
}
