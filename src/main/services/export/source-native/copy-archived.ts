import { constants } from "node:fs";
import { access, cp } from "node:fs/promises";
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
  // Copying makes all folders on the way, and this one is gone when its drive is away.
  await access(outputDir);
  await cp(joinArchived(dataDir, name), path, {
    recursive: true,
    errorOnExist: true,
    force: false,
    mode: constants.COPYFILE_FICLONE,
    filter: () => {
      signal?.throwIfAborted();
      return true;
    },
  });
  await makeWritable(path);
  return { path, sizeBytes, bytesMatchSourceArchive: true };
}
