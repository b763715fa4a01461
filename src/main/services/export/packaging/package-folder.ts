import { mkdir } from "node:fs/promises";
import type { WorkerFsApi } from "../../../filesystem/worker/worker-fs-api.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { safeFileName } from "./safe-file-name.ts";

const NAMELESS = "export";

export function packageFolderName(datastoreName: string): string {
  return safeFileName(datastoreName) || NAMELESS;
}

/** The path itself or, when it is taken, the first free one with a number: "Notes-2". */
export async function firstFreePath(
  path: string,
  exists: (path: string) => boolean | Promise<boolean>,
): Promise<string> {
  let candidate = path;
  for (let number = 2; await exists(candidate); number++) candidate = `${path}-${number}`;
  return candidate;
}

/** Creates a new folder for a datastore's files. Exports that run at the same time never get the same one. */
export async function createPackageFolder(
  fsApi: WorkerFsApi,
  outputDir: string,
  datastoreName: string,
): Promise<string> {
  await fsApi.mkdir(outputDir);
  return firstFreePath(fsApi.join(outputDir, packageFolderName(datastoreName)), async (path) => {
    fsApi.validateWritable(path);
    try {
      await mkdir(fsApi.toPhysicalPath(path));
      return false;
    } catch (error) {
      if (hasErrorCode(error, "EEXIST")) return true;
      throw error;
    }
  });
}
