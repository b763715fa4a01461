import { statSync } from "node:fs";
import { basename, join, sep } from "node:path";
import { WorkerFsApi } from "../../../filesystem/worker/worker-fs-api.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { makeWritable } from "../make-writable.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import { RESOURCES_MISSING } from "../pipeline/stage-problems.ts";
import { copyNewFile } from "./copy-new-file.ts";
import type { Destination } from "./destination.ts";
import { PlaceTakenError } from "./rendered-files.ts";
import { createStoredFileFinder } from "./stored-file-finder.ts";

/** Where a stored file comes to lie in the exported folder. */
interface PlannedFile {
  readonly path: string;
  readonly name: string;
}

const MOST_NAMED = 20;
const LIST_PLACES = "SELECT path, MIN(name) AS name FROM file_places GROUP BY path ORDER BY path";

export const listFilePlaces = ({ tempDb, input }: ExportStageContext): PlannedFile[] =>
  input.isWithoutFiles ? [] : tempDb.execute<PlannedFile>(LIST_PLACES);

/** Puts the stored files beside the documents that show them. Answers how many bytes they have. */
export async function copyResources(context: ExportStageContext, destination: Destination): Promise<number> {
  const find = createStoredFileFinder(context);
  /** What they would have been called, by the names under which they are stored. */
  const missing = new Map<string, string>();
  let bytes = 0;
  for (const { path, name } of listFilePlaces(context)) {
    context.cancellationToken.throwIfCancelled();
    try {
      const source = await find(name);
      bytes += await copyResource(context, source, destination.placeOf(path), destination);
    } catch (error) {
      if (error instanceof PlaceTakenError) throw error;
      destination.giveUpIfLost(error);
      context.logger.warn("Failed to copy an attachment", { path, name, error: messageOf(error) });
      missing.set(name, basename(path));
    }
  }
  if (missing.size === 0) return bytes;
  context.pushWarning({
    stage: "packaging",
    code: RESOURCES_MISSING,
    message: `${missing.size} attachment(s) could not be copied`,
    details: { missing: missing.size, filenames: [...missing.values()].slice(0, MOST_NAMED) },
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
  const { size } = statSync(source);
  openTo(source, context).validateReadable(source);
  context.fsApi.validateWritable(place);
  await copyNewFile(source, place, size, () => context.cancellationToken.throwIfCancelled()).catch(
    (error) => {
      // Others may write into a folder that somebody chose.
      throw hasErrorCode(error, "EEXIST") ? new PlaceTakenError(`${place} is there already`) : error;
    },
  );
  destination.noteNew(place);
  await makeWritable(place);
  return size;
}
