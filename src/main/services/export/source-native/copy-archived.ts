import { constants } from "node:fs";
import { cp, mkdir } from "node:fs/promises";
import { dirname } from "node:path";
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
  await mkdir(dirname(path), { recursive: true });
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
