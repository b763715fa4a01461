import { constants } from "node:fs";
import { access, lstat, mkdir, readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { copyFile } from "../../../libs/copy-file.ts";
import { makeWritable } from "../make-writable.ts";
import { joinArchived } from "./source-archive.ts";
import type { EmittedFile } from "./source-native-emitter.ts";

/** Copies an archived file, or a folder with all that is in it. */
export async function copyArchived(
  dataDir: string,
  outputDir: string,
  { name, sizeBytes }: { readonly name: string; readonly sizeBytes: number },
  signal?: AbortSignal,
): Promise<EmittedFile> {
  const path = joinArchived(outputDir, name);
  // The folders on the way are made, but this one is gone when its drive is away.
  await access(outputDir);
  await mkdir(dirname(path), { recursive: true });
  await copyNew(joinArchived(dataDir, name), path, signal);
  await makeWritable(path);
  return { path, sizeBytes, bytesMatchSourceArchive: true };
}

/** Fails where one of the files is there already. */
async function copyNew(source: string, target: string, signal?: AbortSignal): Promise<void> {
  signal?.throwIfAborted();
  if (!(await lstat(source)).isDirectory()) {
    return copyFile(source, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
  }
  await mkdir(target, { recursive: true });
  for (const name of await readdir(source)) await copyNew(join(source, name), join(target, name), signal);
}
