import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { eventResourcesFolder, listEventSequences } from "./event-folders.ts";
import { listResourceFiles } from "./list-resource-files.ts";
import { type ResourceIndexEntries, setOwner } from "./resource-index.ts";
import {
  parseResourceManifest,
  type ResourceManifest,
  readResourceManifestText,
  resourceManifestPath,
} from "./resource-manifest.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.import-v2.resource-index.build");

/** Finds out from the events themselves which of them holds which file: the newest one that has it. */
export async function buildResourceIndexEntries(datastoreDir: string): Promise<ResourceIndexEntries> {
  const entries: ResourceIndexEntries = {};
  for (const eventSequence of await listEventSequences(datastoreDir)) {
    const manifest = await readEventResourceManifest(datastoreDir, eventSequence);
    if (manifest) addManifestEntriesToIndex(entries, eventSequence, manifest);
    else await addLooseResourceFilesToIndex(entries, eventSequence, datastoreDir);
  }
  return entries;
}

async function readEventResourceManifest(
  datastoreDir: string,
  eventSequence: number,
): Promise<ResourceManifest | undefined> {
  const text = await readResourceManifestText(datastoreDir, eventSequence);
  if (text === undefined) return undefined;
  try {
    return parseResourceManifest(text);
  } catch (error) {
    const manifestPath = resourceManifestPath(datastoreDir, eventSequence);
    logger.warn("Ignoring malformed manifest during index build", { manifestPath, error: messageOf(error) });
    return undefined;
  }
}

function addManifestEntriesToIndex(
  entries: ResourceIndexEntries,
  eventSequence: number,
  { resources }: ResourceManifest,
): void {
  for (const [name, resource] of Object.entries(resources)) {
    if ("materialization" in resource && resource.materialization === "retained") continue;
    setOwner(entries, name, eventSequence, resource);
  }
}

async function addLooseResourceFilesToIndex(
  entries: ResourceIndexEntries,
  eventSequence: number,
  datastoreDir: string,
): Promise<void> {
  const folder = eventResourcesFolder(datastoreDir, eventSequence);
  const files = await listResourceFiles(folder, (filePath, error) => {
    const details = { filePath, error: messageOf(error) };
    logger.warn("Skipping unreadable resource file during index build", details);
  });
  for (const { name, sizeBytes } of files ?? []) {
    setOwner(entries, name, eventSequence, { sizeBytes, originalName: name, resourceType: "other" });
  }
}
