/*
 * Checks a datastore's folder for contradictions between its manifests, its index and its files,
 * and reports them as a list of violations. One check object lives for a single run and gathers
 * violations and counts while its three stages go by. The manifests read in the second stage are
 * kept for the third, so rehashing without comparing first would find nothing to do. Problems with
 * the data become violations instead of exceptions, so one broken event doesn't hide what is wrong
 * with the others.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { mapConcurrently } from "../../../libs/map-concurrently.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { streamingFileHash } from "../shared/streaming-file-hash.ts";
import { inspectDatastoreLock } from "./datastore-write-lock.ts";
import { eventResourcesFolder, listEventSequences, listFolder, resourceIndexPath } from "./event-folders.ts";
import { isWholeFile } from "./is-whole-file.ts";
import { contentOf } from "./resource-file-name.ts";
import { loadResourceIndex, type ResourceIndex, ResourceIndexIntegrityError } from "./resource-index.ts";
import {
  parseResourceManifest,
  RESOURCE_MANIFEST_FILE_NAME,
  type ResourceManifest,
  type ResourceManifestV2,
  readResourceManifestText,
} from "./resource-manifest.ts";

/** "smoke" looks for leftovers, "standard" compares manifests, index and files, "deep" also reads every file. */
export type InvariantLevel = "smoke" | "standard" | "deep";

/**
 * One code can cover several faults: "phantom-manifest-entry" also stands for a manifest that
 * can't be read or parsed, and "hash-mismatch" for a file that can't be hashed. The message tells
 * them apart.
 */
export type InvariantCode =
  | "pending-commit-marker"
  | "stale-writer-lock"
  | "index-integrity-failure"
  | "phantom-manifest-entry"
  | "supersededby-not-later"
  | "orphan-file"
  | "retained-without-tip-owner"
  | "index-ownerref-file-missing"
  | "hash-mismatch";

/**
 * The optional fields depend on the code. Leftovers belong to no event, and a stale lock comes
 * without a path.
 */
export interface InvariantViolation {
  readonly code: InvariantCode;
  readonly message: string;
  readonly path?: string;
  readonly eventSequence?: number;
  readonly hashFilename?: string;
}

/**
 * The counts tell how far the run got: at "smoke" they all stay 0, so `passed` then speaks for the
 * leftovers alone.
 */
export interface InvariantReport {
  readonly level: InvariantLevel;
  /** In the order in which they were found. */
  readonly violations: readonly InvariantViolation[];
  readonly passed: boolean;
  readonly eventsScanned: number;
  readonly manifestsChecked: number;
  readonly resourceFilesChecked: number;
  readonly indexEntriesChecked: number;
  readonly filesRehashed: number;
}

/**
 * Limits how many files are examined at the same time, both when looking up indexed files and when
 * hashing.
 */
const FILES_AT_ONCE = 16;
const SHOWN_HASH_LENGTH = 12;

/** Looks for what contradicts itself in a datastore's folder. Changes nothing. */
export async function runResourceInvariants(
  datastoreDir: string,
  { level }: { readonly level: InvariantLevel },
): Promise<InvariantReport> {
  const check = new InvariantCheck(datastoreDir);
  await check.lookForLeftovers();
  if (level !== "smoke") await check.compareManifests();
  // Relies on the manifests that `compareManifests` has gathered, which "deep" has run as well
  // because it isn't "smoke".
  if (level === "deep") await check.rehashFiles();
  const { violations, counts } = check;
  return { level, violations, passed: violations.length === 0, ...counts };
}

class InvariantCheck {
  readonly violations: InvariantViolation[] = [];
  readonly counts = {
    eventsScanned: 0,
    manifestsChecked: 0,
    resourceFilesChecked: 0,
    indexEntriesChecked: 0,
    filesRehashed: 0,
  };
  readonly #datastoreDir: string;
  /** By event, oldest first. */
  readonly #manifests = new Map<number, ResourceManifestV2>();

  constructor(datastoreDir: string) {
    this.#datastoreDir = datastoreDir;
  }

  async lookForLeftovers(): Promise<void> {
    await this.#lookForCommitMarkers();
    await this.#checkWriterLock();
    await this.#checkIndex();
  }

  async compareManifests(): Promise<void> {
    // When the events can't be listed, the comparison ends here and its counts stay 0.
    const eventSequences = await listEventSequences(this.#datastoreDir).catch(() => undefined);
    if (!eventSequences) return;
    this.counts.eventsScanned = eventSequences.length;
    // One after another, so that violations come in the order of the events and `#manifests` is
    // filled oldest first, on which `#checkRetainedEntries` depends.
    for (const eventSequence of eventSequences) await this.#checkEvent(eventSequence);
    // Has to wait for all manifests, since a retained entry is judged by what later events list.
    this.#checkRetainedEntries();
    await this.#checkIndexedFiles();
  }

  async rehashFiles(): Promise<void> {
    for (const [eventSequence, { resources }] of this.#manifests) {
      // A name that doesn't begin with 64 hex digits makes no claim about its bytes that a hash
      // could refute.
      const names = Object.keys(resources).filter((name) => /^[0-9a-f]{64}/.test(name));
      const mismatches = await mapConcurrently(names, FILES_AT_ONCE, (name) =>
        this.#rehash(eventSequence, name),
      );
      // Each file yields an empty list or a list of one, so flattening leaves just the mismatches.
      this.violations.push(...mismatches.flat());
    }
  }

  async #lookForCommitMarkers(): Promise<void> {
    const names = await readdir(this.#datastoreDir).catch(() => []);
    for (const name of names) {
      // Matches `.import-commit-import-9.json`, for example; something must stand between the
      // prefix and `.json`.
      if (!/^\.import-commit-.+\.json$/.test(name)) continue;
      this.violations.push({
        code: "pending-commit-marker",
        message: `Pending commit marker on disk: ${name} (prior import crashed or has not finished)`,
        path: join(this.#datastoreDir, name),
      });
    }
  }

  async #checkWriterLock(): Promise<void> {
    const lock = await inspectDatastoreLock(this.#datastoreDir).catch(() => undefined);
    // A lock whose holder is still running is no leftover, so an import in progress is not
    // reported for it.
    if (!lock?.present || !lock.stale) return;
    const message = lock.holder
      ? `Writer lock file present but holder pid=${lock.holder.pid} is not alive`
      : "Writer lock file present but unparseable — treating as stale";
    this.violations.push({ code: "stale-writer-lock", message });
  }

  async #checkIndex(): Promise<void> {
    const path = resourceIndexPath(this.#datastoreDir);
    try {
      await loadResourceIndex(path);
    } catch (error) {
      // A datastore without an index is no contradiction. An index that is there but damaged or
      // unreadable is one.
      if (hasErrorCode(error, "ENOENT")) return;
      const failure = error instanceof ResourceIndexIntegrityError ? "integrity failure" : "load failed";
      const message = `Resource index ${failure}: ${messageOf(error)}`;
      this.violations.push({ code: "index-integrity-failure", message, path });
    }
  }

  async #checkEvent(eventSequence: number): Promise<void> {
    const manifest = await this.#readManifest(eventSequence);
    // Leaves for an event without a usable manifest, and for v1 manifests, whose entries have no
    // `materialization` to compare by. Those v1 manifests are still included in
    // `manifestsChecked`.
    if (manifest?.schemaVersion !== "kestrune.resource-manifest.v2") return;
    this.#manifests.set(eventSequence, manifest);
    const { supersededBy } = manifest;
    // In event 2, a `supersededBy` of 2 or 1 is reported, while 3 and null pass. The number
    // compared is the manifest's own, whereas the violation names the event by its folder.
    if (supersededBy !== null && supersededBy <= manifest.eventSequence) {
      const comparison = `supersededBy=${supersededBy} is not greater than eventSequence=${manifest.eventSequence}`;
      const message = `event ${eventSequence}: ${comparison}`;
      this.violations.push({ code: "supersededby-not-later", message, eventSequence });
    }
    await this.#compareWithFiles(eventSequence, manifest);
  }

  async #readManifest(eventSequence: number): Promise<ResourceManifest | undefined> {
    // `void` drops the new length that `push` returns, so the helper gives back nothing.
    const blame = (message: string) =>
      void this.violations.push({ code: "phantom-manifest-entry", message, eventSequence });
    let text: string | undefined;
    try {
      text = await readResourceManifestText(this.#datastoreDir, eventSequence);
    } catch (error) {
      const place = `events/${eventSequence}/resources/${RESOURCE_MANIFEST_FILE_NAME}`;
      blame(`Failed to read manifest at ${place}: ${messageOf(error)}`);
    }
    // Reached with no text in two cases: the event has no manifest, which is not reported, or
    // reading failed, which has been reported above.
    if (text === undefined) return undefined;
    this.counts.manifestsChecked += 1;
    try {
      return parseResourceManifest(text);
    } catch (error) {
      blame(`Manifest schema validation failed at event ${eventSequence}: ${messageOf(error)}`);
      return undefined;
    }
  }

  async #compareWithFiles(eventSequence: number, { resources }: ResourceManifestV2): Promise<void> {
    const folder = eventResourcesFolder(this.#datastoreDir, eventSequence);
    // The manifest doesn't list itself, and names with a leading dot are not counted as resources;
    // without this filter both would show up as orphans.
    const files = new Set(
      (await listFolder(folder)).filter(
        (name) => name !== RESOURCE_MANIFEST_FILE_NAME && !name.startsWith("."),
      ),
    );
    const blame = (code: InvariantCode, hashFilename: string, message: string) => {
      const path = join(folder, hashFilename);
      this.violations.push({ code, message, eventSequence, hashFilename, path });
    };
    // The first loop looks for entries without a file, the second for files without an entry. A
    // retained entry may lack its file, because its bytes lie in another event.
    for (const [name, { materialization }] of Object.entries(resources)) {
      if (files.has(name)) {
        this.counts.resourceFilesChecked += 1;
      } else if (materialization !== "retained") {
        const claim = `manifest claims ${name} but the file is missing on disk`;
        blame("phantom-manifest-entry", name, `Phantom manifest entry at event ${eventSequence}: ${claim}`);
      }
    }
    for (const name of files) {
      // Looks at own keys only, so a file called `constructor` isn't taken for a listed one.
      if (Object.hasOwn(resources, name)) continue;
      const message = `File ${name} in events/${eventSequence}/resources/ is not listed in the manifest`;
      blame("orphan-file", name, message);
    }
  }

  #checkRetainedEntries(): void {
    // Keyed by the hash without the extension, so a file that a later event lists under another
    // extension still counts as the same content. Later events overwrite earlier ones, which
    // leaves the newest event to list each content.
    const newestEvents = new Map<string, number>();
    for (const [eventSequence, { resources }] of this.#manifests) {
      for (const name of Object.keys(resources)) newestEvents.set(contentOf(name), eventSequence);
    }
    for (const [eventSequence, { resources }] of this.#manifests) {
      for (const [hashFilename, { materialization }] of Object.entries(resources)) {
        // The newest event that lists a content must hold it itself. Retained in event 1 and
        // unchanged in event 2 gives 2 as the newest, so event 1 passes; retained in event 2 with
        // nothing after it is a violation.
        if (materialization !== "retained" || newestEvents.get(contentOf(hashFilename)) !== eventSequence)
          continue;
        const fault = "has no later-event owner (manifest-first invariant violated)";
        const message = `event ${eventSequence}: retained entry ${hashFilename} ${fault}`;
        this.violations.push({ code: "retained-without-tip-owner", message, eventSequence, hashFilename });
      }
    }
  }

  async #checkIndexedFiles(): Promise<void> {
    // Loads the index a second time. If that fails, there are no entries to compare, and
    // `#checkIndex` is where a damaged index gets reported.
    const index = await loadResourceIndex(resourceIndexPath(this.#datastoreDir)).catch(() => undefined);
    if (!index) return;
    this.counts.indexEntriesChecked = index.entryCount;
    const missing = await mapConcurrently(Object.entries(index.entries), FILES_AT_ONCE, (entry) =>
      this.#findIndexedFile(...entry),
    );
    this.violations.push(...missing.flat());
  }

  async #findIndexedFile(
    hashFilename: string,
    { ownerEventSequence: eventSequence, sizeBytes }: ResourceIndex["entries"][string],
  ): Promise<InvariantViolation[]> {
    const path = join(eventResourcesFolder(this.#datastoreDir, eventSequence), hashFilename);
    const place = `lives at event ${eventSequence} but the file is missing there`;
    const message = `Resource index says ${hashFilename} ${place}`;
    // The size from the index is part of the test, so a file of another length is reported under
    // the same code as one that is gone.
    if (await isWholeFile(path, sizeBytes)) return [];
    return [{ code: "index-ownerref-file-missing", message, eventSequence, hashFilename, path }];
  }

  async #rehash(eventSequence: number, hashFilename: string): Promise<InvariantViolation[]> {
    const path = join(eventResourcesFolder(this.#datastoreDir, eventSequence), hashFilename);
    const blame = (fault: string): InvariantViolation[] => {
      const message = `event ${eventSequence}: ${fault}`;
      return [{ code: "hash-mismatch", message, eventSequence, hashFilename, path }];
    };
    try {
      const { sha256 } = await streamingFileHash(path);
      // Counted after the hash is done, so files that are missing or can't be read don't add to
      // `filesRehashed`.
      this.counts.filesRehashed += 1;
      // The name is the hash plus an optional extension, so comparing the start is enough.
      if (hashFilename.startsWith(sha256)) return [];
      const [actual, named] = [sha256, hashFilename].map((hash) => `${hash.slice(0, SHOWN_HASH_LENGTH)}…`);
      return blame(`${hashFilename} actual SHA-256 ${actual} does not match filename ${named}`);
    } catch (error) {
      // Normal for a retained entry, whose bytes lie elsewhere. For the other kinds
      // `#compareWithFiles` reports a missing file, and it shouldn't appear twice.
      if (hasErrorCode(error, "ENOENT")) return [];
      return blame(`failed to re-hash ${hashFilename}: ${messageOf(error)}`);
    }
  }
}
