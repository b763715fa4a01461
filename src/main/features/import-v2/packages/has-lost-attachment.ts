import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { ResourceReference } from "../framework/resource-reference.ts";
import { eventResourcesFolder, listEventSequences, listFolder, resourceIndexPath } from "./event-folders.ts";
import { identifyResource, sizeOf } from "./identify-resource.ts";
import { hashFilenameOf, RESOURCE_FILENAME_PATTERN } from "./resource-file-name.ts";
import { loadResourceIndex, type ResourceIndexEntry } from "./resource-index.ts";

type Import = Pick<PipelineContext, "fsApi" | "logger" | "cancellationToken">;

/** File systems take no longer name. */
const MAX_NAME_BYTES = 255;

/** Whether no event holds an attachment that the import could bring. */
export async function hasLostAttachment(
  references: AsyncIterable<ResourceReference>,
  datastoreDir: string,
  context: Import,
): Promise<boolean> {
  let stored: StoredAttachments | undefined;
  for await (const reference of references) {
    context.cancellationToken.throwIfCancelled();
    stored ??= await listStoredAttachments(datastoreDir);
    if (isKnown(reference, stored, context)) continue;
    // Reads the whole file. One that can't be read now must not have every import write a package.
    const { sha256: _, ...unidentified } = reference;
    const { isIdentified, hashFilename } = await identifyResource(unidentified, context);
    if (isIdentified && isStorable(hashFilename) && !stored.names.has(hashFilename)) return true;
  }
  return false;
}

interface StoredAttachments {
  readonly names: ReadonlySet<string>;
  /** With the names that they had in the source, and their sizes. */
  readonly descriptions: ReadonlySet<string>;
}

async function listStoredAttachments(datastoreDir: string): Promise<StoredAttachments> {
  const names = new Set<string>();
  for (const sequence of await listEventSequences(datastoreDir)) {
    for (const name of await listFolder(eventResourcesFolder(datastoreDir, sequence))) names.add(name);
  }
  // Without an index, the files are told apart by their bytes.
  const index = await loadResourceIndex(resourceIndexPath(datastoreDir)).catch(() => undefined);
  const present = Object.entries(index?.entries ?? {}).filter(([name]) => names.has(name));
  return { names, descriptions: new Set(present.map(([, entry]) => describe(entry))) };
}

/** Not every importer knows the hashes, and to compute them all would take long at each import. */
function isKnown(reference: ResourceReference, stored: StoredAttachments, context: Import): boolean {
  const { sha256, originalName, sourcePath } = reference;
  if (sha256 !== undefined) return stored.names.has(hashFilenameOf(sha256, originalName));
  const sizeBytes = reference.sizeBytes || sizeOf(sourcePath, context);
  return stored.descriptions.has(describe({ originalName, sizeBytes }));
}

function describe({ originalName, sizeBytes }: Pick<ResourceIndexEntry, "originalName" | "sizeBytes">) {
  return `${sizeBytes} ${originalName}`;
}

function isStorable(hashFilename: string): boolean {
  return RESOURCE_FILENAME_PATTERN.test(hashFilename) && Buffer.byteLength(hashFilename) <= MAX_NAME_BYTES;
}
