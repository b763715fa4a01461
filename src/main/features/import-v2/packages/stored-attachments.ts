import { join } from "node:path";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { ResourceReference } from "../framework/resource-reference.ts";
import { eventResourcesFolder, listEventSequences, listFolder, resourceIndexPath } from "./event-folders.ts";
import { sizeOf } from "./identify-resource.ts";
import { isWholeFile } from "./is-whole-file.ts";
import { hashFilenameOf } from "./resource-file-name.ts";
import { loadResourceIndex, type ResourceIndexEntries, type ResourceIndexEntry } from "./resource-index.ts";

/** Knows the attachments that a datastore has whole. Its events are listed once, and only when somebody asks. */
export class StoredAttachments {
  readonly #datastoreDir: string;
  #owners: Promise<ReadonlyMap<string, number>> | undefined;
  #entries: Promise<ResourceIndexEntries> | undefined;
  #descriptions: Promise<ReadonlySet<string>> | undefined;

  constructor(datastoreDir: string) {
    this.#datastoreDir = datastoreDir;
  }

  /** Whether there is a file of this name, which its bytes give it. */
  async includeFile(hashFilename: string): Promise<boolean> {
    this.#owners ??= findNewestOwners(this.#datastoreDir);
    const owner = (await this.#owners).get(hashFilename);
    if (owner === undefined) return false;
    const noted = (await this.#loadEntries())[hashFilename];
    const path = join(eventResourcesFolder(this.#datastoreDir, owner), hashFilename);
    return !noted || isWholeFile(path, noted.sizeBytes);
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
    const descriptions = new Set<string>();
    for (const [name, entry] of Object.entries(await this.#loadEntries())) {
      if (await this.includeFile(name)) descriptions.add(describe(entry));
    }
    return descriptions;
  }

  #loadEntries(): Promise<ResourceIndexEntries> {
    this.#entries ??= loadResourceIndex(resourceIndexPath(this.#datastoreDir)).then(
      ({ entries }) => entries,
      () => ({}),
    );
    return this.#entries;
  }
}

async function findNewestOwners(datastoreDir: string): Promise<ReadonlyMap<string, number>> {
  const owners = new Map<string, number>();
  for (const sequence of await listEventSequences(datastoreDir)) {
    for (const name of await listFolder(eventResourcesFolder(datastoreDir, sequence))) {
      owners.set(name, sequence);
    }
  }
  return owners;
}

/** The name that a file had in the source, and its size. */
function describe({
  originalName,
  sizeBytes,
}: Pick<ResourceIndexEntry, "originalName" | "sizeBytes">): string {
  return `${sizeBytes} ${originalName}`;
}
