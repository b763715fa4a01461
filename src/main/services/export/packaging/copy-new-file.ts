import { constants, createReadStream } from "node:fs";
import { open, rm, copyFile as systemCopy } from "node:fs/promises";
import { copyFile } from "../../../libs/copy-file.ts";

const LARGE_FILE_BYTES = 64 * 1024 ** 2;
const PIECE_BYTES = 4 * 1024 ** 2;

/**
 * Copies a file to a place where nothing is yet. Large ones go in pieces: the system's own copying can't be stopped, and
 * whoever cancels an export or closes the application would wait for the end of the film.
 */
export async function copyNewFile(
  source: string,
  place: string,
  sizeBytes: number,
  throwIfCancelled: () => void,
): Promise<void> {
  if (sizeBytes <= LARGE_FILE_BYTES) {
    return copyFile(source, place, constants.COPYFILE_FICLONE | constants.COPYFILE_EXCL);
  }
  if (await clone(source, place)) return;
  await using target = await open(place, "wx");
  try {
    for await (const piece of createReadStream(source, { highWaterMark: PIECE_BYTES })) {
      throwIfCancelled();
      await target.writeFile(piece);
    }
  } catch (error) {
    await rm(place, { force: true });
    throw error;
  }
}

/** On some drives a copy shares its content with the first file, which takes no time. */
const clone = (source: string, place: string): Promise<boolean> =>
  systemCopy(source, place, constants.COPYFILE_FICLONE_FORCE | constants.COPYFILE_EXCL).then(
    () => true,
    () => false,
  );
