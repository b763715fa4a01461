import {
  closeSync,
  constants,
  createWriteStream,
  openSync,
  readSync,
  rmSync,
  copyFileSync as systemCopySync,
  writeSync,
} from "node:fs";
import { open, rm, copyFile as systemCopy } from "node:fs/promises";
import { pipeline } from "node:stream/promises";
import { hasErrorCode } from "./has-error-code.ts";

const CHUNK_BYTES = 1024 ** 2;

/**
 * As the system's, whose `mode` it takes, but also to drives that know no rights of files, such as network shares and FAT
 * sticks. The system copies the rights as well, and fails with all when they are refused.
 */
export async function copyFile(source: string, target: string, mode = 0): Promise<void> {
  try {
    await systemCopy(source, target, mode);
  } catch (error) {
    if (!mayBeForRights(error, mode)) throw error;
    await copyContent(source, target, flagOf(mode));
  }
}

export function copyFileSync(source: string, target: string, mode = 0): void {
  try {
    systemCopySync(source, target, mode);
  } catch (error) {
    if (!mayBeForRights(error, mode)) throw error;
    copyContentSync(source, target, flagOf(mode));
  }
}

/** Whatever else was refused is refused again, with its own reason. */
const mayBeForRights = (error: unknown, mode: number): boolean =>
  !(mode & constants.COPYFILE_FICLONE_FORCE) && hasErrorCode(error, "EPERM", "ENOTSUP", "ENOSYS", "EINVAL");

const flagOf = (mode: number): "wx" | "w" => (mode & constants.COPYFILE_EXCL ? "wx" : "w");

async function copyContent(source: string, target: string, flags: "wx" | "w"): Promise<void> {
  // First of all: for a file that can't be read, none is to be emptied.
  const input = await open(source);
  const output = createWriteStream(target, { flags });
  try {
    await pipeline(input.createReadStream({ highWaterMark: CHUNK_BYTES }), output);
  } catch (error) {
    if (!output.pending) await rm(target, { force: true });
    throw error;
  }
}

function copyContentSync(source: string, target: string, flags: "wx" | "w"): void {
  const input = openSync(source, "r");
  try {
    const output = openSync(target, flags);
    try {
      const chunk = Buffer.allocUnsafe(CHUNK_BYTES);
      for (let size = readSync(input, chunk); size > 0; size = readSync(input, chunk)) {
        for (let written = 0; written < size; ) written += writeSync(output, chunk, written, size - written);
      }
    } catch (error) {
      rmSync(target, { force: true });
      throw error;
    } finally {
      closeSync(output);
    }
  } finally {
    closeSync(input);
  }
}
