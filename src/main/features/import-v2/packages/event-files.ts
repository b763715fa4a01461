/*
 * Streams references to the files that belong in an import's event, without copying them. The
 * source's own files come first, and their hashed names are remembered on the way. Then the names
 * in `kept_file` are looked up in the datastore's resource index, which tells the event that owns
 * each file. The second part relies on the first having run to its end.
 */
import { join } from "node:path";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { ResourceReference } from "../framework/resource-reference.ts";
import type { TransformationMetadata } from "../pipeline/transformation-stage.ts";
import { buildResourceIndexEntries } from "./build-resource-index-entries.ts";
import { eventResourcesFolder, resourceIndexPath } from "./event-folders.ts";
import { contentOf, findNameAmong, hashFilenameOf } from "./resource-file-name.ts";
import { loadResourceIndex } from "./resource-index.ts";

/**
 * All files that an import's event is to hold: those of the source, and those of blocks that were taken over from the
 * vault. The latter lie in earlier events.
 */
export async function* iterateEventFiles(
  context: PipelineContext,
  datastoreDir: string,
): AsyncGenerator<ResourceReference> {
  const ofSource = new Set<string>();
  const { resources } = context.getStageMetadata<TransformationMetadata>("transformation") ?? {};
  for await (const reference of resources?.stream() ?? []) {
    const { sha256, originalName } = reference;
    // A reference without a hash is still passed on, but can't prevent a kept file with the same
    // content from following it.
    if (sha256 !== undefined) ofSource.add(hashFilenameOf(sha256, originalName));
    yield reference;
  }
  const kept = context.tempDb.all<{ name: string; source_uid: string }>(
    "SELECT name, source_uid FROM kept_file ORDER BY name",
  );
  if (kept.length === 0) return;
  // If the index can't be loaded, for whatever reason, its entries are worked out from the events,
  // so the import can go on.
  const index = await loadResourceIndex(resourceIndexPath(datastoreDir)).catch(() => undefined);
  const entries = index?.entries ?? (await buildResourceIndexEntries(datastoreDir));
  const findName = findNameAmong(Object.keys(entries));
  for (const { name: keptName, source_uid: referencedBy } of kept) {
    const name = findName(keptName);
    const entry = name !== undefined && entries[name];
    // Skips a kept file that no event has, and one that the source has already supplied under the
    // same name.
    if (!entry || ofSource.has(name)) continue;
    const { ownerEventSequence, originalName, resourceType, sizeBytes } = entry;
    yield {
      sourcePath: join(eventResourcesFolder(datastoreDir, ownerEventSequence), name),
      originalName,
      referencedBy,
      resourceType,
      sizeBytes,
      sha256: contentOf(name),
    };
  }
}
