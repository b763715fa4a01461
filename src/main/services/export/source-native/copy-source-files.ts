import { constants } from "node:fs";
import { access, lstat, mkdir, readdir } from "node:fs/promises";
import { join } from "node:path";
import { copyFile } from "../../../libs/copy-file.ts";
import { makeWritable } from "../make-writable.ts";
import type { SourceFile, SourceFiles } from "./find-source-files.ts";
import type { EmittedFile } from "./source-native-emitter.ts";

export async function copySourceFiles(
  { files }: Pick<SourceFiles, "files">,
  outputDir: string,
  signal?: AbortSignal,
): Promise<EmittedFile[]> {
  const copied: EmittedFile[] = [];
  for (const file of files) copied.push(await copySourceFile(file, outputDir, signal));
  return copied;
}

/** Copies a file, or a folder with all that is in it. */
async function copySourceFile(
  { path: source, name, sizeBytes }: SourceFile,
  outputDir: string,
  signal?: AbortSignal,
): Promise<EmittedFile> {
  // It is gone when its drive is away, and then nothing may take its place.
  await access(outputDir);
  const path = join(outputDir, name);
  await copyNew(source, path, signal);
  await makeWritable(path);
  return { path, sizeBytes, bytesMatchSourceArchive: true };
}

/** Fails where one of the files is there already. */
async function copyNew(source: string, target: string, signal?: AbortSignal): Promise<void> {
  signal?.throwIfAborted();
  if (!(await lstat(source)).isDirectory()) {
    return copyFile(source, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
  }
  await mkdir(target);
  for (const name of await readdir(source)) await copyNew(join(source, name), join(target, name), signal);
}
