/*
 * Looks up the event numbered one below a new event and gives its resource manifest, read from
 * disk where possible and otherwise synthesized from the files in its resources folder. A manifest
 * that is missing and one that can't be parsed both come back from the reader as null, which is
 * what starts the synthesis.
 */
import { stat } from "node:fs/promises";
import { messageOf } from "../../../libs/message-of.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { synthesizeManifestFromFiles } from "./build-resource-manifest.ts";
import { eventPackageDir, eventResourcesFolder } from "./event-folders.ts";
import {
  parseResourceManifest,
  type ResourceManifest,
  readResourceManifestText,
} from "./resource-manifest.ts";

/** The event right before a new one, as far as its files are concerned. */
export interface PredecessorEvent {
  readonly eventSequence: number;
  /**
   * Null when no manifest could be read and none came out of the files either.
   */
  readonly manifest: ResourceManifest | null;
  /** Whether the manifest had to be made up from the files. */
  readonly isManifestRepaired: boolean;
}

type Import = Pick<PipelineContext, "importId" | "logger">;

export async function findPredecessorEvent(
  datastoreDir: string,
  newEventSequence: number,
  context: Import,
): Promise<PredecessorEvent | null> {
  const eventSequence = newEventSequence - 1;
  // For new event 1 the number is 0, so there is no predecessor and the disk isn't touched. For
  // event 5, the folder of event 4 has to exist.
  if (eventSequence < 1 || !(await isFolder(eventPackageDir(datastoreDir, eventSequence)))) return null;
  const folder = eventResourcesFolder(datastoreDir, eventSequence);
  const written = await readManifest(datastoreDir, eventSequence, context);
  const manifest = written ?? (await synthesizeManifestFromFiles(folder, context.importId));
  return { eventSequence, manifest, isManifestRepaired: !written && manifest !== null };
}

async function readManifest(
  datastoreDir: string,
  eventSequence: number,
  { logger }: Import,
): Promise<ResourceManifest | null> {
  const text = await readResourceManifestText(datastoreDir, eventSequence);
  if (text === undefined) return null;
  try {
    return parseResourceManifest(text);
  } catch (error) {
    const attributes = { eventSequence, error: messageOf(error) };
    logger.warn("[CommitCoordinator] Ignoring malformed predecessor manifest", attributes);
    return null;
  }
}

async function isFolder(path: string): Promise<boolean> {
  // Whatever makes stat fail counts as no folder, not just a missing path.
  return stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
}
