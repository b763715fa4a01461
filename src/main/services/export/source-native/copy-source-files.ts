import { access, lstat, mkdir, readdir } from "node:fs/promises";
import { join } from "node:path";
import { makeWritable } from "../make-writable.ts";
import { copyNewFile } from "../packaging/copy-new-file.ts";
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
  const entry = await lstat(source);
  if (!entry.isDirectory()) return copyNewFile(source, target, entry.size, () => signal?.throwIfAborted());
  await mkdir(target);
  for (const name of await readdir(source)) await copyNew(join(source, name), join(target, name), signal);
}
