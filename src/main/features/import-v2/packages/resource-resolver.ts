/*
 * Turns a stored file name into the path of an event that holds it. A name of the right form is
 * first sought through the cached index, then by walking the events upwards, then once more in the
 * highest event. The index is loaded again when its modification time changes, and calls that
 * arrive during a load share it. What a walk finds is noted in the cached index, so the next
 * search for that name needs no walk. Datastores whose index failed are collected until the caller
 * clears them.
 */
import { access, stat } from "node:fs/promises";
import { join } from "node:path";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { eventResourcesFolder, listEventSequences, resourceIndexPath } from "./event-folders.ts";
import { RESOURCE_FILENAME_PATTERN } from "./resource-file-name.ts";
import { loadResourceIndex, ResourceIndexIntegrityError } from "./resource-index.ts";
import { ResourceOwners, type ResourceOwnerTable, tabulateOwners } from "./resource-owners.ts";

export interface StoredResource {
  readonly datastoreDir: string;
  readonly datastoreGuid: string;
  /** The SHA-256 of its bytes and its extension. */
  readonly filename: string;
}

export interface ResolvedResource {
  readonly eventNumber: number;
  readonly absolutePath: string;
  readonly source: "index" | "forward-walk" | "last-resort-highest-event";
}

interface CachedIndex {
  readonly owners: ResourceOwners;
  readonly mtimeMs: number;
}

const PREVIEW_LENGTH = 80;

/**
 * Finds the file of a stored attachment, wherever later imports have moved it. The datastore's index tells where it
 * lies; should that be missing or wrong, the events are searched one by one.
 */
export class ResourceResolver {
  readonly #logger: NamedLogger;
  readonly #loadOwners: (indexPath: string) => Promise<ResourceOwnerTable>;
  // Both by the datastore's folder: copies of a vault hold datastores of the same GUID.
  readonly #indexCache = new Map<string, CachedIndex>();
  readonly #inflightLoads = new Map<string, Promise<ResourceOwners | null>>();
  /**
   * Holds GUIDs, unlike the two maps above. A datastore that fails repeatedly is listed once, at
   * the place of its first failure.
   */
  readonly #rebuildSignal = new Set<string>();

  /** Reading a large index takes a while, so on the main thread it is left to a worker. */
  constructor(logger: NamedLogger, loadOwners = loadResourceOwners) {
    this.#logger = logger;
    this.#loadOwners = loadOwners;
  }

  /** Nothing for a file that no event has. */
  async resolve(resource: StoredResource): Promise<ResolvedResource | null> {
    const { datastoreDir, datastoreGuid, filename } = resource;
    // The name becomes part of a path further down, so one with separators such as ../../secret
    // has to be stopped before any folder is touched.
    if (!RESOURCE_FILENAME_PATTERN.test(filename)) {
      const filenamePreview = filename.slice(0, PREVIEW_LENGTH);
      this.#logger.warn("[ResourceResolver] Rejected malformed filename", { datastoreGuid, filenamePreview });
      return null;
    }
    // The order goes from cheap to costly, and each step runs only if the one before gave null. An
    // index that is missing or unreadable therefore makes a search slower but doesn't end it.
    return (
      (await this.#lookUp(resource)) ??
      (await this.#forwardWalk(datastoreDir, filename)) ??
      (await this.#lastResortHighestEvent(resource))
    );
  }

  /** The datastores whose index proved damaged or wrong, in the order in which that came out. */
  getDatastoresNeedingIndexRebuild(): string[] {
    return [...this.#rebuildSignal];
  }

  clearIndexRebuildSignal(datastoreGuid: string): void {
    this.#rebuildSignal.delete(datastoreGuid);
  }

  async #lookUp({
    datastoreDir,
    datastoreGuid,
    filename: hash,
  }: StoredResource): Promise<ResolvedResource | null> {
    const owners = await this.#loadIndexIfPresent(datastoreDir, datastoreGuid);
    if (!owners) return null;
    const places = owners.list(hash);
    // The exact name comes first if it is known, then names with the same content and another
    // extension. The path returned can therefore end differently from the name that was asked for.
    for (const { filename, eventSequence } of places) {
      const found = await tryEventPath(datastoreDir, eventSequence, filename, "index");
      if (found) return found;
    }
    // Only the first place is reported, even if several were tried. An empty list means that the
    // index knows no file with this content.
    const [noted] = places;
    if (noted) {
      const { eventSequence: ownerEventSequence } = noted;
      const details = { indexMiss: "file-missing-at-owner", hash, datastoreGuid, ownerEventSequence };
      this.#logger.warn("[ResourceResolver] Index pointed at event with file missing", details);
    } else {
      const details = { indexMiss: "hash-not-in-index", hash, datastoreGuid };
      this.#logger.warn("[ResourceResolver] Index present but hash absent", details);
    }
    // Reached in both cases, so a name that no event holds also marks the datastore, as long as
    // its index could be loaded.
    this.#rebuildSignal.add(datastoreGuid);
    return null;
  }

  async #forwardWalk(datastoreDir: string, filename: string): Promise<ResolvedResource | null> {
    for (const eventSequence of await listEventSequencesAscending(datastoreDir)) {
      const found = await tryEventPath(datastoreDir, eventSequence, filename, "forward-walk");
      if (!found) continue;
      // Only until the index is written anew.
      this.#indexCache.get(datastoreDir)?.owners.correct(filename, eventSequence);
      return found;
    }
    return null;
  }

  /** An import may have moved the file into a new event during the walk. */
  async #lastResortHighestEvent({
    datastoreDir,
    datastoreGuid,
    filename: hash,
  }: StoredResource): Promise<ResolvedResource | null> {
    // The events are listed afresh, because one created since the walk began would be missing from
    // the earlier list. The order is ascending, so the last is the highest.
    const eventNumber = (await listEventSequencesAscending(datastoreDir)).at(-1);
    if (eventNumber === undefined) return null;
    const found = await tryEventPath(datastoreDir, eventNumber, hash, "last-resort-highest-event");
    if (found) {
      const details = { datastoreGuid, hash, eventNumber };
      this.#logger.error("[ResourceResolver] Resolved via last-resort highest-event branch", details);
    }
    return found;
  }

  async #loadIndexIfPresent(datastoreDir: string, datastoreGuid: string): Promise<ResourceOwners | null> {
    const indexPath = resourceIndexPath(datastoreDir);
    let mtimeMs: number;
    try {
      // The time is taken before the content is read. If the index is replaced during the load,
      // the cached time no longer matches and the next call loads it again.
      ({ mtimeMs } = await stat(indexPath));
    } catch (error) {
      if (hasErrorCode(error, "ENOENT")) {
        this.#logger.debug("[ResourceResolver] No resource-index.json present", { datastoreGuid });
      } else {
        const details = { datastoreGuid, error: messageOf(error) };
        this.#logger.warn("[ResourceResolver] Failed to stat resource-index.json", details);
      }
      return null;
    }
    const cached = this.#indexCache.get(datastoreDir);
    // Tests for equality, not for a later time, so an index put back with an older date is loaded
    // again too.
    if (cached?.mtimeMs === mtimeMs) return cached.owners;
    const underWay = this.#inflightLoads.get(datastoreDir);
    if (underWay) return underWay;
    // The entry is removed whether or not the load succeeded, so a failure isn't kept and the next
    // call tries again. Those who share a load that failed all get null, as errors are caught
    // inside it.
    const load = this.#doLoadIndex(datastoreDir, datastoreGuid, mtimeMs).finally(() =>
      this.#inflightLoads.delete(datastoreDir),
    );
    this.#inflightLoads.set(datastoreDir, load);
    return load;
  }

  async #doLoadIndex(
    datastoreDir: string,
    datastoreGuid: string,
    mtimeMs: number,
  ): Promise<ResourceOwners | null> {
    try {
      const owners = new ResourceOwners(await this.#loadOwners(resourceIndexPath(datastoreDir)));
      this.#indexCache.set(datastoreDir, { owners, mtimeMs });
      return owners;
    } catch (error) {
      // Drops the owners of the previous index, so that a walk doesn't note its finds in a table
      // that is no longer used.
      this.#indexCache.delete(datastoreDir);
      // Only damaged content asks for a rebuild. Other failures, such as one in reading the file,
      // are merely logged.
      if (error instanceof ResourceIndexIntegrityError) {
        const details = { datastoreGuid, reason: error.reason };
        this.#logger.warn("[ResourceResolver] Resource index failed integrity check", details);
        this.#rebuildSignal.add(datastoreGuid);
      } else {
        const details = { datastoreGuid, error: messageOf(error) };
        this.#logger.warn("[ResourceResolver] Failed to load resource-index.json", details);
      }
      return null;
    }
  }
}

export async function loadResourceOwners(indexPath: string): Promise<ResourceOwnerTable> {
  return tabulateOwners((await loadResourceIndex(indexPath)).entries);
}

async function tryEventPath(
  datastoreDir: string,
  eventNumber: number,
  filename: string,
  source: ResolvedResource["source"],
): Promise<ResolvedResource | null> {
  const absolutePath = join(eventResourcesFolder(datastoreDir, eventNumber), filename);
  // Any failure to reach the file counts as its absence, so the search goes on to the next place
  // instead of ending.
  return access(absolutePath).then(
    () => ({ eventNumber, absolutePath, source }),
    () => null,
  );
}

async function listEventSequencesAscending(datastoreDir: string): Promise<number[]> {
  // Events that can't be listed count as none, which makes the searches end with null instead of
  // an error.
  return listEventSequences(datastoreDir).catch(() => []);
}
