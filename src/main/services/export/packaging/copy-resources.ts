import { closeSync, existsSync, openSync, readSync, statSync } from "node:fs";
import { basename, join, sep } from "node:path";
import { WorkerFsApi } from "../../../filesystem/worker/worker-fs-api.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { makeWritable } from "../make-writable.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import { RESOURCES_MISSING } from "../pipeline/stage-problems.ts";
import { findStoredFileLinks } from "../transform/media-target.ts";
import { copyInPieces } from "./copy-in-pieces.ts";
import type { Destination } from "./destination.ts";
import { createStoredFileFinder } from "./stored-file-finder.ts";

const RESOURCES_FOLDER = "resources";
const LONGEST_REFERENCE = 128;
const CHUNK_BYTES = 1 << 20;
const LARGE_FILE_BYTES = 64 * 1024 ** 2;
const MOST_NAMED = 20;

/** Puts the pictures and files that documents show beside them. Answers how many bytes they have. */
export async function copyResources(
  context: ExportStageContext,
  destination: Destination,
  documents: readonly string[],
): Promise<number> {
  // Most datastores have no files at all, which spares looking through all documents.
  if (context.stages.transformation?.mentionsFiles === false) return 0;
  const places = new Map(context.require("formatRendering").restoredFiles);
  const documentPaths = documents.map((name) => join(destination.path, name));
  for (const name of findResourceNames(documentPaths)) places.set(`${RESOURCES_FOLDER}/${name}`, name);
  if (places.size === 0) return 0;
  let bytes = 0;
  const find = createStoredFileFinder(context);
  const missing: string[] = [];
  for (const [place, name] of places) {
    context.cancellationToken.throwIfCancelled();
    try {
      const source = await find(name);
      bytes += await copyResource(context, source, destination.placeOf(place), destination);
    } catch (error) {
      destination.giveUpIfLost(error);
      context.logger.warn("Failed to copy an attachment", { place, name, error: messageOf(error) });
      missing.push(basename(place));
    }
  }
  if (missing.length === 0) return bytes;
  context.pushWarning({
    stage: "packaging",
    code: RESOURCES_MISSING,
    message: `${missing.length} of ${places.size} attachment(s) could not be copied`,
    details: { missing: missing.length, filenames: missing.slice(0, MOST_NAMED) },
  });
  return bytes;
}

/** What an import has left in its place lies outside of the vault. */
function openTo(file: string, { fsApi, executionContext }: ExportStageContext): WorkerFsApi {
  if (file.startsWith(join(executionContext.vaultPath, sep))) return fsApi;
  return new WorkerFsApi({ executionContext: { ...executionContext, readablePaths: [file] } });
}

async function copyResource(
  context: ExportStageContext,
  source: string,
  place: string,
  destination: Destination,
): Promise<number> {
  const fsApi = openTo(source, context);
  const { size } = statSync(source);
  // An earlier export may have left the same file in a folder that somebody chose.
  const isNew = !existsSync(place);
  if (isNew && size > LARGE_FILE_BYTES) await copyInPieces(fsApi, source, place, context);
  else await fsApi.copyFile(source, place);
  if (isNew) destination.noteNew(place);
  await makeWritable(place);
  return size;
}

// Documents are many or huge, and this thread has nothing else to do.
function findResourceNames(paths: readonly string[]): Set<string> {
  const names = new Set<string>();
  const buffer = Buffer.allocUnsafe(CHUNK_BYTES);
  for (const path of paths) {
    const file = openSync(path, "r");
    try {
      let rest = "";
      for (let length = readSync(file, buffer); length > 0; length = readSync(file, buffer)) {
        const text = rest + buffer.toString("latin1", 0, length);
        for (const { 0: reference, 1: name, index } of findStoredFileLinks(text)) {
          // What reaches the end may go on in the next chunk.
          if (length < CHUNK_BYTES || index + reference.length < text.length) names.add(name!);
        }
        rest = text.slice(-LONGEST_REFERENCE);
      }
    } finally {
      closeSync(file);
    }
  }
  return names;
}
