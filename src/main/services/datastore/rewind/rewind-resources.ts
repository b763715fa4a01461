import { readFile } from "node:fs/promises";
import { basename, dirname, extname } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { TempDatabase } from "../../../features/import-v2/framework/temp-database.ts";
import { removeDrafts } from "../../../features/import-v2/packages/remove-drafts.ts";
import {
  parseResourceManifest,
  type ResourceManifestV2,
  resourceManifestPath,
} from "../../../features/import-v2/packages/resource-manifest.ts";
import { ResourceResolver } from "../../../features/import-v2/packages/resource-resolver.ts";
import { writeIndexFromEvents } from "../../../features/import-v2/packages/write-index-from-events.ts";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { PredecessorEntry, ResourceManifestPlan, RewindResourceRef } from "./rewind-marker.ts";

export interface RewindResourceSet {
  readonly reconstructedResourceCount: number;
  readonly unresolvableFromScan: number;
  /** How many files only the source tip's manifest names. */
  readonly derivedVsManifestReconciliation: number;
  /** By file name, as are the entries of the source tip's manifest. */
  readonly resolvable: ReadonlyMap<string, RewindResourceRef>;
  /**
   * Kept whole, including entries whose file no longer resolves. Persisting takes names, types and
   * sizes from here.
   */
  readonly predecessorEntries: ReadonlyMap<string, PredecessorEntry>;
}

export interface ResourceSetSource {
  /** Holds the blocks that come back. */
  readonly tempDb: TempDatabase;
  readonly datastoreDir: string;
  readonly datastoreGuid: string;
  readonly sourceTipSequence: number;
  readonly resolver?: ResourceResolver;
}

export interface RewindManifest {
  readonly datastoreDir: string;
  readonly datastoreGuid: string;
  readonly newEventSequence: number;
  readonly sourceTipSequence: number;
  readonly importId: string;
  readonly set: RewindResourceSet;
}

const log = OTelLoggerFactory.getLogger("kestrune.datastore.rewind-resources");
const TAG = "[RewindResourceDerivation]";

const PAGE_ROWS = 1000;
const RESOURCE_URI = /res:\/\/([0-9a-f]{64})(?:\.([\w-]+))?/g;

/**
 * The primary key removes duplicates and also gives the order in which the references are paged
 * through.
 */
const CREATE_REFS = `
  CREATE TABLE IF NOT EXISTS rewind_resource_refs (hash TEXT PRIMARY KEY, ext TEXT NOT NULL) WITHOUT ROWID`;
/**
 * Goes on after the last id seen instead of using an offset, so later pages don't count through
 * earlier rows. Without an index, SQLite can still seek by row id if `id` is the integer primary
 * key.
 */
const SELECT_REFERRING = `
  SELECT id, content, metadata FROM new_state NOT INDEXED
  WHERE id > ? AND (instr(content, 'res://') OR instr(metadata, 'res://')) ORDER BY id`;
const SELECT_REFS = `SELECT hash, ext FROM rewind_resource_refs WHERE hash > ? ORDER BY hash LIMIT ${PAGE_ROWS}`;

/** Gives the name under which a file lies now: a later import may have given it another extension. */
type FindStored = (filename: string) => Promise<string | undefined>;

/** Finds the attachments of the blocks that come back. Their files stay in the events that brought them. */
export async function deriveRewindResourceSet(source: ResourceSetSource): Promise<RewindResourceSet> {
  const { tempDb, datastoreDir, datastoreGuid, sourceTipSequence } = source;
  const resolver = source.resolver ?? new ResourceResolver(log);
  const findStored = async (filename: string) => {
    const found = await resolver.resolve({ datastoreDir, datastoreGuid, filename });
    return found ? basename(found.absolutePath) : undefined;
  };

  // Must come before the resolving, which reads the table that this fills.
  collectRewindResourceRefs(tempDb);
  const { resolvable, unresolvableFromScan } = await resolveRewindResourceRefs(source, findStored);
  const { predecessorEntries, carriedForward } = await reconcileWithPredecessorManifest(
    source,
    resolvable,
    findStored,
  );
  // Added after the scan's own finds; those names were left out of `carriedForward`, so nothing is
  // overwritten here. The total below therefore includes both kinds.
  for (const reference of carriedForward) resolvable.set(reference.filename, reference);

  const counts = {
    reconstructedResourceCount: resolvable.size,
    unresolvableFromScan,
    derivedVsManifestReconciliation: carriedForward.length,
  };
  log.info("Rewind resource set derived", { datastoreGuid, sourceTipSequence, ...counts });
  return { ...counts, resolvable, predecessorEntries };
}

/** Lists the files in the event of the rewind, which holds none of them itself. The caller holds the writer lock. */
export async function persistRewindResourceManifest(rewind: RewindManifest): Promise<void> {
  // `importId` and the sequence are given by the caller, and a second call with the same sequence
  // writes to the same path.
  const { datastoreDir, datastoreGuid, newEventSequence, sourceTipSequence, importId, set } = rewind;
  const manifest: ResourceManifestV2 = {
    schemaVersion: "kestrune.resource-manifest.v2",
    generatedAt: new Date().toISOString(),
    importId,
    eventSequence: newEventSequence,
    previousEventSequence: sourceTipSequence,
    supersededBy: null,
    resources: Object.fromEntries(
      [...set.resolvable.keys()].map((name) => [name, toRetained(name, set.predecessorEntries.get(name))]),
    ),
    changeSet: {
      addedCount: 0,
      unchangedCount: 0,
      resurrectCount: 0,
      repairedCount: 0,
      lostCount: 0,
      lost: [],
    },
  };
  const path = resourceManifestPath(datastoreDir, newEventSequence);
  // Clears drafts from the event's folder before the new manifest is put there.
  await removeDrafts(dirname(path));
  // Written atomically, so that a crash doesn't leave half a manifest under the final name.
  await AtomicOperations.atomicWrite(path, JSON.stringify(manifest));
  // Comes after the manifest is in place, so that the index can take the new event in.
  await writeIndexFromEvents(datastoreDir);
  const resourceCount = set.resolvable.size;
  log.info("Rewind resource manifest persisted", { datastoreGuid, newEventSequence, resourceCount });
}

/** Nothing for a manifest that is missing, damaged or of the first version. */
export async function readPredecessorResourceManifest(
  datastoreDir: string,
  sequence: number,
): Promise<ResourceManifestV2 | null> {
  const path = resourceManifestPath(datastoreDir, sequence);
  let text: string;
  try {
    text = await readFile(path, "utf8");
  } catch (error) {
    // A missing file is an ordinary case and gives null silently; other read errors are logged and
    // give null too.
    if (!hasErrorCode(error, "ENOENT")) {
      log.warn(`${TAG} failed to read predecessor manifest`, { path, error: messageOf(error) });
    }
    return null;
  }
  try {
    const manifest = parseResourceManifest(text);
    // Another version parses without a warning but is treated like a missing manifest, so nothing
    // is carried forward from it.
    return manifest.schemaVersion === "kestrune.resource-manifest.v2" ? manifest : null;
  } catch (error) {
    log.warn(`${TAG} predecessor manifest failed to parse`, { path, error: messageOf(error) });
    return null;
  }
}

/**
 * Turns the maps into arrays, because a `Map` becomes `{}` in JSON. The two counts that serve just
 * for logging are dropped.
 */
export function serializeRewindResourceSet(set: RewindResourceSet): ResourceManifestPlan {
  return {
    reconstructedResourceCount: set.reconstructedResourceCount,
    resolvable: [...set.resolvable.values()],
    predecessorEntries: [...set.predecessorEntries].map(([filename, entry]) => ({ filename, entry })),
  };
}

/**
 * The dropped counts come back as 0, which persisting doesn't notice: it reads the two maps alone.
 * Map order follows the arrays, so the manifest lists its files in the same order as before.
 */
export function restoreRewindResourceSet(plan: ResourceManifestPlan): RewindResourceSet {
  return {
    reconstructedResourceCount: plan.reconstructedResourceCount,
    unresolvableFromScan: 0,
    derivedVsManifestReconciliation: 0,
    resolvable: new Map(plan.resolvable.map((reference) => [reference.filename, reference])),
    predecessorEntries: new Map(plan.predecessorEntries.map(({ filename, entry }) => [filename, entry])),
  };
}

/**
 * Fills the table page by page, so that the blocks needn't all be in memory. Running it again on
 * the same database adds no duplicates.
 */
function collectRewindResourceRefs(tempDb: TempDatabase): void {
  tempDb.run(CREATE_REFS);
  for (let lastId = 0; ; ) {
    const page = tempDb.page<{ id: number; content: string; metadata: string }>(SELECT_REFERRING, lastId);
    const last = page.at(-1);
    if (!last) return;
    // Moves on before the page is worked through; without this the same page would be read
    // forever.
    lastId = last.id;
    // One transaction for the page spares a commit for each reference.
    tempDb.transactionSync(() => {
      for (const { content, metadata } of page) {
        // The line break keeps a reference at the end of the content from running on into the
        // metadata. A reference without an extension gets an empty one.
        for (const [, sha256, ext = ""] of `${content}\n${metadata}`.matchAll(RESOURCE_URI)) {
          const filename = ext ? `${sha256}.${ext}` : sha256;
          // The `hash` column holds the whole file name. `H.png` and `H.jpg` are thus two rows,
          // while a second `H.png` is ignored.
          tempDb.run("INSERT OR IGNORE INTO rewind_resource_refs (hash, ext) VALUES (?, ?)", filename, ext);
        }
      }
    });
  }
}

/**
 * Looks each collected name up among the stored files. References that lead to the same stored
 * file end as one map entry, so the map's size counts files and not references.
 */
async function resolveRewindResourceRefs(
  { tempDb, datastoreGuid }: ResourceSetSource,
  findStored: FindStored,
) {
  const resolvable = new Map<string, RewindResourceRef>();
  let unresolvableFromScan = 0;
  for (let last = ""; ; ) {
    const page = tempDb.all<{ hash: string; ext: string }>(SELECT_REFS, last);
    if (page.length === 0) return { resolvable, unresolvableFromScan };
    // The last name is where the next page starts, which works because the query sorts by the same
    // column.
    last = page.at(-1)!.hash;
    for (const { hash } of page) {
      const filename = await findStored(hash);
      if (filename !== undefined) {
        const ext = extname(filename).slice(1);
        // Keyed by the name the file has now, which may differ from the one in the block's text.
        resolvable.set(filename, { filename, sha256: sha256Of(filename), ext });
      } else {
        // A file that can't be found is counted and logged but doesn't stop the rewind.
        unresolvableFromScan += 1;
        log.warn(`${TAG} res:// at state(N) did not resolve`, { datastoreGuid, hash });
      }
    }
  }
}

/** Blocks can refer to a file in ways that their text doesn't show, so whatever the tip had is kept. */
async function reconcileWithPredecessorManifest(
  { datastoreDir, datastoreGuid, sourceTipSequence }: ResourceSetSource,
  resolvable: ReadonlyMap<string, RewindResourceRef>,
  findStored: FindStored,
) {
  const manifest = await readPredecessorResourceManifest(datastoreDir, sourceTipSequence);
  const predecessorEntries = new Map<string, PredecessorEntry>(Object.entries(manifest?.resources ?? {}));
  const carriedForward: RewindResourceRef[] = [];
  for (const [noted, { resourceType = "" }] of predecessorEntries) {
    // A name that the scan has already confirmed needs no second look-up.
    const filename = resolvable.has(noted) ? noted : await findStored(noted);
    // Checked again under the present name: if the manifest says `H.jpeg` and the file is stored
    // as `H.jpg`, which the scan found, it isn't carried forward twice.
    if (filename === undefined || resolvable.has(filename)) continue;
    const dot = filename.indexOf(".");
    // Everything after the first dot counts, so `H.png` gives `png`. Without a dot, the manifest's
    // resource type takes its place, or an empty text if it has none.
    const ext = dot < 0 ? resourceType : filename.slice(dot + 1);
    carriedForward.push({ filename, sha256: sha256Of(filename), ext });
  }
  if (carriedForward.length > 0) {
    const details = { datastoreGuid, sourceTipSequence, count: carriedForward.length };
    log.info(`${TAG} derived-vs-manifest reconciliation`, details);
  }
  return { predecessorEntries, carriedForward };
}

/**
 * Copies what the tip's manifest knew under this exact name. A file without an entry gets
 * fallbacks: its own name, type `other` and size 0. `mimeType` is left out rather than written as
 * undefined.
 */
function toRetained(
  filename: string,
  entry: PredecessorEntry | undefined,
): ResourceManifestV2["resources"][string] {
  return {
    originalName: entry?.originalName ?? filename,
    resourceType: entry?.resourceType ?? "other",
    ...(entry?.mimeType !== undefined && { mimeType: entry.mimeType }),
    sizeBytes: entry?.sizeBytes ?? 0,
    referencedBy: entry?.referencedBy ?? "",
    sha256: entry?.sha256 ?? sha256Of(filename),
    materialization: "retained",
  };
}

/**
 * Relies on stored files being named after their hash: the part before the first dot, or the whole
 * name if there is none.
 */
function sha256Of(filename: string): string {
  return filename.split(".")[0]!;
}
