import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { mapConcurrently } from "../../../libs/map-concurrently.ts";
import { RESOURCE_MANIFEST_FILE_NAME } from "./resource-manifest.ts";

export interface ResourceFile {
  readonly name: string;
  readonly sizeBytes: number;
}

const FILES_AT_ONCE = 16;

/** The attachments that lie in an event's folder, whatever its manifest says; nothing without the folder. */
export async function listResourceFiles(
  resourcesDir: string,
  onUnreadable?: (filePath: string, error: unknown) => void,
): Promise<ResourceFile[] | undefined> {
  let names: string[];
  try {
    names = await readdir(resourcesDir);
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return undefined;
    throw error;
  }
  // A killed process may have left a draft of the manifest.
  const candidates = names.filter((name) => !name.startsWith(RESOURCE_MANIFEST_FILE_NAME));
  const files = await mapConcurrently(candidates, FILES_AT_ONCE, async (name) => {
    const filePath = join(resourcesDir, name);
    try {
      const file = await stat(filePath);
      return file.isFile() ? [{ name, sizeBytes: file.size }] : [];
    } catch (error) {
      onUnreadable?.(filePath, error);
      return [];
    }
  });
  return files.flat();
}
