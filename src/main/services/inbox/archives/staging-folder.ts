import { rm } from "node:fs/promises";
import { isAbsolute, join } from "node:path";

const SHA_256 = /^[0-9a-f]{64}$/;

/** Where the archive with this content is unpacked. */
export function stagingFolderOf(stagingRoot: string, contentSha256: string): string {
  if (!isAbsolute(stagingRoot) || !SHA_256.test(contentSha256)) {
    throw new Error(`Not a place to unpack an archive: ${join(stagingRoot, contentSha256)}`);
  }
  return join(stagingRoot, contentSha256);
}

/** There need not be any. */
export async function removeStaging(stagingRoot: string, contentSha256: string): Promise<void> {
  await rm(stagingFolderOf(stagingRoot, contentSha256), { recursive: true, force: true });
}
