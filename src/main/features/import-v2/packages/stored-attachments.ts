import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { ResourceReference } from "../framework/resource-reference.ts";
import { eventResourcesFolder, listEventSequences, listFolder, resourceIndexPath } from "./event-folders.ts";
import { sizeOf } from "./identify-resource.ts";
import { hashFilenameOf } from "./resource-file-name.ts";
import { loadResourceIndex, type ResourceIndexEntry } from "./resource-index.ts";

/** Knows the attachments that the events of a datastore hold. They are listed once, and only when somebody asks. */
export class StoredAttachments {
  readonly #datastoreDir: string;
  #names: Promise<ReadonlySet<string>> | undefined;
  #descriptions: Promise<ReadonlySet<string>> | undefined;

  constructor(datastoreDir: string) {
    this.#datastoreDir = datastoreDir;
  }

  /** Whether there is a file of this name, which its bytes give it. */
  async includeFile(hashFilename: string): Promise<boolean> {
    this.#names ??= listStoredNames(this.#datastoreDir);
    return (await this.#names).has(hashFilename);
  }

  /** To compute the hashes of all attachments would take long at each import: without one, name and size tell. */
  async include(
    { sha256, originalName, sizeBytes, sourcePath }: ResourceReference,
    context: Pick<PipelineContext, "fsApi">,
  ): Promise<boolean> {
    if (sha256 !== undefined) return this.includeFile(hashFilenameOf(sha256, originalName));
    this.#descriptions ??= this.#describeStored();
    const description = describe({ originalName, sizeBytes: sizeBytes || sizeOf(sourcePath, context) });
    return (await this.#descriptions).has(description);
  }

  /** Without an index, the files are told apart by their bytes. */
  async #describeStored(): Promise<ReadonlySet<string>> {
    const index = await loadResourceIndex(resourceIndexPath(this.#datastoreDir)).catch(() => undefined);
    const descriptions = new Set<string>();
    for (const [name, entry] of Object.entries(index?.entries ?? {})) {
      if (await this.includeFile(name)) descriptions.add(describe(entry));
    }
    return descriptions;
  }
}

async function listStoredNames(datastoreDir: string): Promise<ReadonlySet<string>> {
  const names = new Set<string>();
  for (const sequence of await listEventSequences(datastoreDir)) {
    for (const name of await listFolder(eventResourcesFolder(datastoreDir, sequence))) names.add(name);
  }
  return names;
}

/** The name that a file had in the source, and its size. */
function describe({
  originalName,
  sizeBytes,
}: Pick<ResourceIndexEntry, "originalName" | "sizeBytes">): string {
  return `${sizeBytes} ${originalName}`;
}
