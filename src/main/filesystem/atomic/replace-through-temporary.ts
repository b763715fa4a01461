import { randomBytes } from "node:crypto";
import { open, rename, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { changeMode } from "../../libs/change-mode.ts";

export interface Replacement {
  /** Creates the file that will take the target's place. */
  readonly create: (temporary: string) => Promise<void>;
  readonly mode?: number;
  readonly verify?: (temporary: string) => Promise<boolean>;
}

/**
 * Replaces a file in one step: whoever reads it, also after a crash, finds the old or the new content whole.
 * A failure leaves the target as it was.
 */
export async function replaceThroughTemporary(
  target: string,
  { create, mode, verify }: Replacement,
): Promise<void> {
  const temporary = temporaryPath(target);
  try {
    await create(temporary);
    await flushFile(temporary, mode);
    if (verify && !(await verify(temporary))) throw new Error("Write verification failed");
    await rename(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
  // Some platforms can't open or flush a folder: the file is in place all the same.
  await flushFolder(dirname(target)).catch(() => {});
}

const LONGEST_NAME_BYTES = 255;
const TEMPORARY = ".tmp.";

/**
 * When a file was begun that was to replace the named one; never for all other files. Where a process ends before it does so,
 * or its drive is pulled out, that file stays.
 */
export function temporaryTimeOf(targetName: string, name: string): number {
  const beginning = targetName + TEMPORARY;
  return name.startsWith(beginning) ? Number.parseInt(name.slice(beginning.length), 10) : Number.NaN;
}

function temporaryPath(target: string): string {
  const ending = `${TEMPORARY}${Date.now()}.${randomBytes(6).toString("hex")}`;
  let name = basename(target);
  while (Buffer.byteLength(name + ending) > LONGEST_NAME_BYTES) name = name.slice(0, -1);
  return join(dirname(target), name + ending);
}

async function flushFile(path: string, mode?: number): Promise<void> {
  const finalMode = mode ?? (await stat(path)).mode & 0o7777;
  // Flushing takes a file that is open for writing, and a copy may be as write-protected as its source.
  await changeMode(path, finalMode | 0o200);
  await using file = await open(path, "r+");
  await changeMode(path, finalMode);
  await file.sync();
}

async function flushFolder(path: string): Promise<void> {
  await using folder = await open(path, "r");
  await folder.sync();
}
