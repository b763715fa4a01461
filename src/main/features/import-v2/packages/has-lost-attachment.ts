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
  let stored: ReadonlySet<string> | undefined;
  let described: ReadonlySet<string> | undefined;
  for await (const reference of references) {
    context.cancellationToken.throwIfCancelled();
    const { sha256, ...unidentified } = reference;
    stored ??= await listStoredNames(datastoreDir);
    if (sha256 !== undefined) {
      if (stored.has(hashFilenameOf(sha256, reference.originalName))) continue;
    } else {
      // To compute the hashes of all attachments would take long at each import.
      described ??= await describeStored(datastoreDir, stored);
      const sizeBytes = reference.sizeBytes || sizeOf(reference.sourcePath, context);
      if (described.has(describe({ originalName: reference.originalName, sizeBytes }))) continue;
    }
    // Reads the whole file: one that can't be read must not have every import write a package.
    const { isIdentified, hashFilename } = await identifyResource(unidentified, context);
    if (isIdentified && isStorable(hashFilename) && !stored.has(hashFilename)) return true;
  }
  return false;
}

async function listStoredNames(datastoreDir: string): Promise<ReadonlySet<string>> {
  const names = new Set<string>();
  for (const sequence of await listEventSequences(datastoreDir)) {
    for (const name of await listFolder(eventResourcesFolder(datastoreDir, sequence))) names.add(name);
  }
  return names;
}

/** Without an index, the files are told apart by their bytes. */
async function describeStored(
  datastoreDir: string,
  stored: ReadonlySet<string>,
): Promise<ReadonlySet<string>> {
  const index = await loadResourceIndex(resourceIndexPath(datastoreDir)).catch(() => undefined);
  const entries = Object.entries(index?.entries ?? {}).filter(([name]) => stored.has(name));
  return new Set(entries.map(([, entry]) => describe(entry)));
}

/** The name that a file had in the source, and its size. */
function describe({
  originalName,
  sizeBytes,
}: Pick<ResourceIndexEntry, "originalName" | "sizeBytes">): string {
  return `${sizeBytes} ${originalName}`;
}

function isStorable(hashFilename: string): boolean {
  return RESOURCE_FILENAME_PATTERN.test(hashFilename) && Buffer.byteLength(hashFilename) <= MAX_NAME_BYTES;
}
