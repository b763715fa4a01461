/*
 * Takes files out of earlier events once a later event holds the same content, guided by a marker
 * that lists them. A pass first looks at what the later event really holds, then rewrites the
 * manifests of the earlier events so that they give up those files, and only then deletes them.
 * Stopped in between, it leaves files that their event no longer claims, which a repeated pass can
 * still delete; the reverse order would leave claims on files that are gone. Failures are gathered
 * in one list that the steps share, and a failure in one event doesn't keep the others from being
 * handled.
 */
import { unlink } from "node:fs/promises";
import { join } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { CompactionMarker } from "./compaction-marker.ts";
import { DATASTORE_EVENT_SCHEMA_VERSION } from "./datastore-trace-event.ts";
import { eventResourcesFolder, listFolder } from "./event-folders.ts";
import { appendDatastoreEvent } from "./event-trace.ts";
import { faultInjector } from "./fault-injector.ts";
import { FAULT_LABELS } from "./fault-labels.ts";
import { contentOf } from "./resource-file-name.ts";
import {
  parseResourceManifest,
  type ResourceManifestV2,
  readResourceManifestText,
  resourceManifestPath,
} from "./resource-manifest.ts";
import { rewriteResourceManifest } from "./rewrite-resource-manifest.ts";

const log = OTelLoggerFactory.getLogger("kestrune.import-v2.compaction");

/**
 * Complete means that no step failed. An event without a v2 manifest is passed over with a warning
 * and doesn't count as a failure.
 */
export interface CompactionResult {
  readonly complete: boolean;
  readonly errors: string[];
}

type RevivedFile = CompactionMarker["resurrectEntries"][number];

/** Nothing for an event whose manifest could not be rewritten. */
type ReleasedFiles = ReadonlySet<string> | undefined;

/** How the log speaks of the two kinds of events that hold files which a later one has taken over. */
interface SourceKind {
  readonly sequence: "predecessorEventSequence" | "sourceEventSequence";
  readonly manifest: string;
  readonly manifestMissing: string;
  readonly file: string;
  readonly fileMissing: string;
  readonly traceContext: string;
}

const PREDECESSOR: SourceKind = {
  sequence: "predecessorEventSequence",
  manifest: "predecessor manifest",
  manifestMissing: "Predecessor manifest missing or v1 — skipping rewrite AND file deletion (manifest-first)",
  file: "predecessor file",
  fileMissing: "Predecessor file already missing (idempotent)",
  traceContext: "compaction-predecessor",
};

const RESURRECT_SOURCE: SourceKind = {
  sequence: "sourceEventSequence",
  manifest: "resurrect-source manifest",
  manifestMissing: "Resurrect-source manifest missing or v1 — skipping rewrite AND file deletion",
  file: "resurrect file",
  fileMissing: "Resurrect-source file already missing (idempotent)",
  traceContext: "compaction-resurrect-source",
};

/**
 * Deletes the files of earlier events that a later one has taken over, each only after its event's manifest has
 * stopped claiming it. A repeated pass does no harm.
 */
export async function compactPredecessors({
  datastoreDir,
  compactionMarker,
}: {
  readonly datastoreDir: string;
  readonly compactionMarker: CompactionMarker;
}): Promise<CompactionResult> {
  return new CompactionPass(datastoreDir, compactionMarker.eventSequence).run(compactionMarker);
}

/**
 * One object serves one pass, since #errors only grows: a second run on it would report the
 * failures of the first again.
 */
class CompactionPass {
  readonly #datastoreDir: string;
  readonly #eventSequence: number;
  readonly #errors: string[] = [];

  constructor(datastoreDir: string, eventSequence: number) {
    this.#datastoreDir = datastoreDir;
    this.#eventSequence = eventSequence;
  }

  async run(marker: CompactionMarker): Promise<CompactionResult> {
    const { predecessorEventSequence, unchangedHashes, resurrectEntries } = marker;
    const eventSequence = this.#eventSequence;
    log.info("Starting compaction pass", {
      eventSequence,
      predecessorEventSequence,
      unchangedCount: unchangedHashes.length,
      resurrectCount: resurrectEntries.length,
    });
    const held = await this.#listHeldFiles();
    // The marker is only a plan: a file that has since gone from the newer event is dropped from
    // the lists here, so neither its older copy nor the claim on that is touched.
    const unchanged = unchangedHashes.filter((hash) => held.has(contentOf(hash)));
    const revived = resurrectEntries.filter(({ hash }) => held.has(contentOf(hash)));

    const released = await this.#releasePredecessorFiles(predecessorEventSequence, unchanged);
    const releasedBySource = await this.#releaseRevivedFiles(revived);
    // What this throws is caught nowhere in the pass, which then ends as in a crash, with the
    // manifests rewritten and no file deleted.
    faultInjector.maybeThrow(FAULT_LABELS.COMPACTION_AFTER_REWRITE);
    await this.#deletePredecessorFiles(predecessorEventSequence, unchanged, released);
    await this.#deleteRevivedFiles(revived, releasedBySource);

    const errors = this.#errors;
    if (errors.length === 0) log.info("Compaction pass complete", { eventSequence });
    else log.warn("Compaction pass completed with errors", { eventSequence, errorCount: errors.length });
    return { complete: errors.length === 0, errors };
  }

  /** What the newer event does not hold, under whatever name, an earlier one must keep: it could be the last copy. */
  async #listHeldFiles(): Promise<ReadonlySet<string>> {
    try {
      const names = await listFolder(eventResourcesFolder(this.#datastoreDir, this.#eventSequence));
      return new Set(names.map(contentOf));
    } catch (error) {
      this.#fail(`Failed to list the files of event ${this.#eventSequence}: ${messageOf(error)}`);
      // An empty set filters both lists down to nothing, so a folder that can't be listed leads to
      // no deletion; the error recorded above keeps the pass from counting as complete.
      return new Set();
    }
  }

  async #releasePredecessorFiles(predecessor: number, hashes: readonly string[]): Promise<ReleasedFiles> {
    // An empty set, unlike undefined, means success with nothing to do: no skipped deletion is
    // logged, and the manifest isn't marked as superseded.
    if (hashes.length === 0) return new Set();
    faultInjector.maybeThrow(FAULT_LABELS.COMPACTION_BEFORE_REWRITE);
    const released = await this.#releaseFiles(PREDECESSOR, predecessor, hashes);
    if (released) faultInjector.maybeThrow(FAULT_LABELS.PREDECESSOR_MANIFEST_REWRITTEN);
    return released;
  }

  async #releaseRevivedFiles(revived: readonly RevivedFile[]): Promise<ReadonlyMap<number, ReleasedFiles>> {
    const releasedBySource = new Map<number, ReleasedFiles>();
    // Entries are gathered by event because a manifest once rewritten stays as it is: with two
    // files from event 1, a second rewrite for the second file would change nothing and leave it
    // claimed.
    for (const [source, entries] of Map.groupBy(revived, (entry) => entry.sourceEventSequence)) {
      const hashes = entries.map(({ hash }) => hash);
      releasedBySource.set(source, await this.#releaseFiles(RESURRECT_SOURCE, source, hashes));
    }
    return releasedBySource;
  }

  async #deletePredecessorFiles(
    predecessorEventSequence: number,
    unchanged: readonly string[],
    released: ReleasedFiles,
  ): Promise<void> {
    if (!released) {
      const failure = "manifest rewrite failed (would create phantom entries)";
      const attributes = { predecessorEventSequence, skippedCount: unchanged.length };
      log.warn(`Skipping predecessor file deletion — ${failure}`, attributes);
      return;
    }
    faultInjector.maybeThrow(FAULT_LABELS.COMPACTION_BEFORE_DELETE);
    // Goes by released and not by unchanged, as the manifest may have kept some claims.
    for (const hash of released) await this.#deleteFile(PREDECESSOR, predecessorEventSequence, hash);
  }

  async #deleteRevivedFiles(
    revived: readonly RevivedFile[],
    releasedBySource: ReadonlyMap<number, ReleasedFiles>,
  ): Promise<void> {
    for (const { hash, sourceEventSequence } of revived) {
      const released = releasedBySource.get(sourceEventSequence);
      // No set means that the event's manifest gave nothing up at all; a set without the hash
      // means that it still claims this one file, which then stays without a warning.
      if (!released) {
        const attributes = { hash, sourceEventSequence };
        log.warn("Skipping resurrect-source file deletion — manifest rewrite failed", attributes);
      } else if (released.has(hash)) {
        await this.#deleteFile(RESURRECT_SOURCE, sourceEventSequence, hash);
      }
    }
  }

  /** Gives the files that the event's manifest no longer claims. */
  async #releaseFiles(kind: SourceKind, sequence: number, hashes: readonly string[]): Promise<ReleasedFiles> {
    try {
      const manifest = await this.#readManifest(sequence);
      if (!manifest) {
        log.warn(kind.manifestMissing, { [kind.sequence]: sequence, skippedCount: hashes.length });
        return undefined;
      }
      const { resources } = await this.#rewriteManifest(manifest, sequence, new Set(hashes));
      log.info(`Rewrote ${kind.manifest}`, { [kind.sequence]: sequence, droppedCount: hashes.length });
      // A manifest that an earlier pass has rewritten stays as it is, and may still claim some.
      const isReleased = (hash: string) => (resources[hash]?.materialization ?? "retained") === "retained";
      // An entry that is absent counts as released, like one that is retained. If the manifest has
      // a as retained, b as added and no c, then the hashes a, b and c give the set of a and c.
      return new Set(hashes.filter(isReleased));
    } catch (error) {
      this.#fail(`Failed to rewrite ${kind.manifest} for event ${sequence}: ${messageOf(error)}`);
      // Makes the deletion step leave this event's files alone, while the pass goes on with other
      // events.
      return undefined;
    }
  }

  async #readManifest(sequence: number): Promise<ResourceManifestV2 | undefined> {
    const text = await readResourceManifestText(this.#datastoreDir, sequence);
    const manifest = text === undefined ? undefined : parseResourceManifest(text);
    // A manifest that is missing and one of another version look the same to the caller. What
    // reading or parsing throws is left to #releaseFiles, which records it as a failed rewrite.
    return manifest?.schemaVersion === "kestrune.resource-manifest.v2" ? manifest : undefined;
  }

  async #rewriteManifest(
    manifest: ResourceManifestV2,
    sequence: number,
    dropHashes: ReadonlySet<string>,
  ): Promise<ResourceManifestV2> {
    // The manifest's own date is passed on, so the rewritten one doesn't bear the time of the
    // compaction.
    const { generatedAt } = manifest;
    const supersededBy = this.#eventSequence;
    const rewritten = rewriteResourceManifest(manifest, { dropHashes, supersededBy, generatedAt });
    const path = resourceManifestPath(this.#datastoreDir, sequence);
    // A plain write in place could leave half a manifest if the process died here.
    await AtomicOperations.atomicWrite(path, JSON.stringify(rewritten, null, 2));
    return rewritten;
  }

  async #deleteFile(kind: SourceKind, sequence: number, hash: string): Promise<void> {
    const path = join(eventResourcesFolder(this.#datastoreDir, sequence), hash);
    try {
      await unlink(path);
    } catch (error) {
      // A file that is gone is what was wanted: an earlier pass may have been stopped after this
      // very deletion, so it is no error.
      if (hasErrorCode(error, "ENOENT")) {
        log.debug(kind.fileMissing, { hash, [kind.sequence]: sequence });
        return;
      }
      this.#fail(`Failed to delete ${kind.file} ${hash} from event ${sequence}: ${messageOf(error)}`);
      // The manifest has already given the file up, so it now lies there unclaimed, and a repeated
      // pass can try to delete it again.
      await this.#traceFailedDeletion(kind, path, error);
    }
  }

  async #traceFailedDeletion(kind: SourceKind, path: string, error: unknown): Promise<void> {
    const now = new Date().toISOString();
    // The value behind "code" has no known type, hence String(); an error without one is traced as
    // UNKNOWN.
    const code = error instanceof Error && "code" in error ? String(error.code) : "UNKNOWN";
    await appendDatastoreEvent(this.#datastoreDir, {
      type: "unlink-failed",
      schemaVersion: DATASTORE_EVENT_SCHEMA_VERSION,
      ts: now,
      at: now,
      path,
      errno: code,
      errnoCode: code,
      context: kind.traceContext,
    });
  }

  #fail(message: string): void {
    this.#errors.push(message);
    log.error(message);
  }
}
