import { constants } from "node:fs";
import { copyFile, open, rm } from "node:fs/promises";
import type { WorkerFsApi } from "../../../filesystem/worker/worker-fs-api.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";

const PIECE_BYTES = 4 * 1024 ** 2;

/**
 * Copies a large file to a new place. The system's own copying can't be stopped: whoever cancels the export or closes the
 * application would wait for the end of the film.
 */
export async function copyInPieces(
  fsApi: WorkerFsApi,
  source: string,
  place: string,
  { cancellationToken }: Pick<ExportStageContext, "cancellationToken">,
): Promise<void> {
  fsApi.validateReadable(source);
  fsApi.validateWritable(place);
  if (await clone(source, place)) return;
  await using target = await open(place, "wx");
  try {
    for await (const piece of fsApi.readPieces(source, PIECE_BYTES)) {
      cancellationToken.throwIfCancelled();
      await target.writeFile(piece);
    }
  } catch (error) {
    await rm(place, { force: true });
    throw error;
  }
}

/** On some drives a copy shares its content with the first file, which takes no time. */
const clone = (source: string, place: string): Promise<boolean> =>
  copyFile(source, place, constants.COPYFILE_FICLONE_FORCE | constants.COPYFILE_EXCL).then(
    () => true,
    () => false,
  );
