import type { ResourceReference } from "../framework/resource-reference.ts";
import { contentOf, findNameAmong } from "./resource-file-name.ts";
import type { ResourceIndex } from "./resource-index.ts";
import type { ResourceManifest } from "./resource-manifest.ts";

/** A file that an import refers to, under the name by which it is stored. */
export interface ClassifierResource {
  readonly hashFilename: string;
  readonly sizeBytes: number;
  readonly originalName: string;
  readonly resourceType: string;
  readonly opaqueRef: ResourceReference;
}

/** One that an earlier event holds. */
export interface HeldResource extends ClassifierResource {
  /** Its name there: the extension may have been another one. */
  readonly heldAs: string;
}

/** One that the import no longer refers to. */
export interface LostResource {
  readonly hashFilename: string;
  readonly originalName: string;
  readonly previousOwnerEventSequence: number;
  /** The new file of the same name but other bytes, if there is one. */
  readonly replacedByRebytes: { readonly hashFilename: string } | null;
}

/** Where the files of a new event come from. */
export interface ResourceClassification {
  /** The previous event holds them. */
  readonly unchanged: readonly HeldResource[];
  /** An older event holds them. */
  readonly resurrect: readonly (HeldResource & { readonly sourceEventSequence: number })[];
  readonly added: readonly ClassifierResource[];
  /** The previous event should hold them but does not. */
  readonly repair: readonly ClassifierResource[];
  readonly lost: readonly LostResource[];
  readonly resurrectSourceEventSequences: readonly number[];
}

export interface ClassificationRequest {
  readonly currentResources: readonly ClassifierResource[];
  readonly previousManifest: ResourceManifest | null;
  readonly previousEventSequence: number | null;
  readonly predecessorFilesPresent: ReadonlySet<string>;
  readonly resourceIndex: ResourceIndex | null;
  /** The files that really lie in older events; without it, the index is believed. */
  readonly resurrectCandidatePresence?: ReadonlyMap<number, ReadonlySet<string>>;
}

export function classifyResources(request: ClassificationRequest): ResourceClassification {
  const { currentResources, previousManifest, previousEventSequence, predecessorFilesPresent } = request;
  const heldNames = Object.keys(previousManifest?.resources ?? {}).filter((name) =>
    predecessorFilesPresent.has(name),
  );
  const findHeld = findNameAmong(heldNames);
  const findOlder = findNameAmong(Object.keys(request.resourceIndex?.entries ?? {}));
  const unchanged: HeldResource[] = [];
  const resurrect: ResourceClassification["resurrect"][number][] = [];
  const added: ClassifierResource[] = [];
  const repair: ClassifierResource[] = [];
  for (const resource of currentResources) {
    const { hashFilename } = resource;
    const listed = previousManifest?.resources[hashFilename];
    const heldAs = findHeld(hashFilename);
    // The bytes of a "retained" one were never in the previous event, or not for long.
    const isRetained = listed && "materialization" in listed && listed.materialization === "retained";
    if (heldAs !== undefined) unchanged.push({ ...resource, heldAs });
    else if (listed && !isRetained) repair.push(resource);
    else {
      const olderName = findOlder(hashFilename) ?? hashFilename;
      const sourceEventSequence = findOlderOwner(request, olderName);
      if (sourceEventSequence === undefined) added.push(resource);
      else resurrect.push({ ...resource, heldAs: olderName, sourceEventSequence });
    }
  }
  const currentContents = new Set(currentResources.map(({ hashFilename }) => contentOf(hashFilename)));
  const sources = new Set(resurrect.map(({ sourceEventSequence }) => sourceEventSequence));
  return {
    unchanged,
    resurrect,
    added,
    repair,
    lost: computeLostResources(previousManifest, previousEventSequence, currentContents, currentResources),
    resurrectSourceEventSequences: [...sources].sort((a, b) => a - b),
  };
}

function findOlderOwner(request: ClassificationRequest, hashFilename: string): number | undefined {
  const { previousManifest, resourceIndex, resurrectCandidatePresence } = request;
  const owner = previousManifest && resourceIndex?.entries[hashFilename]?.ownerEventSequence;
  if (owner === null || owner === undefined) return undefined;
  const isThere = resurrectCandidatePresence?.get(owner)?.has(hashFilename) ?? !resurrectCandidatePresence;
  return isThere ? owner : undefined;
}

export function computeLostResources(
  previousManifest: ResourceManifest | null,
  previousEventSequence: number | null,
  currentContents: ReadonlySet<string>,
  currentResources: readonly ClassifierResource[],
): LostResource[] {
  if (!previousManifest) return [];
  const previousOwnerEventSequence =
    "eventSequence" in previousManifest ? previousManifest.eventSequence : (previousEventSequence ?? 0);
  const newFiles = new Map<string, string>();
  for (const { hashFilename, originalName } of currentResources) {
    const name = normalizeResourceName(originalName);
    if (!previousManifest.resources[hashFilename] && !newFiles.has(name)) newFiles.set(name, hashFilename);
  }
  return Object.entries(previousManifest.resources)
    .filter(([hashFilename]) => !currentContents.has(contentOf(hashFilename)))
    .map(([hashFilename, { originalName }]) => {
      const name = normalizeResourceName(originalName);
      const replacement = name ? newFiles.get(name) : undefined;
      const replacedByRebytes = replacement === undefined ? null : { hashFilename: replacement };
      return { hashFilename, originalName, previousOwnerEventSequence, replacedByRebytes };
    });
}

/** Equal for names that people take for the same. */
export function normalizeResourceName(originalName: string): string {
  return originalName.normalize("NFC").trim().toLowerCase();
}
