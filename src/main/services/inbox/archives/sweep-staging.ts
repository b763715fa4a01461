import { readdir, rm } from "node:fs/promises";
import { isAbsolute, join } from "node:path";
import { isValidVaultId } from "../../../filesystem/paths/path-parser.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { removeStaging } from "./staging-folder.ts";

/** Where the archives of one vault's inbox are unpacked. */
export function stagingRootOf(stagingRootBase: string, vaultId: string): string {
  if (!isAbsolute(stagingRootBase) || !isValidVaultId(vaultId)) {
    throw new Error(`Not a place for unpacked archives: ${join(stagingRootBase, vaultId)}`);
  }
  return join(stagingRootBase, vaultId);
}

/** Removes all unpacked archives but those that imports still read. */
export async function sweepStaging(stagingRoot: string, inUse: ReadonlySet<string>): Promise<void> {
  const contents = await readdir(stagingRoot).catch((error: unknown) => {
    if (hasErrorCode(error, "ENOENT")) return [];
    throw error;
  });
  for (const content of contents) if (!inUse.has(content)) await removeStaging(stagingRoot, content);
}

export async function removeStagingOfVault(stagingRootBase: string, vaultId: string): Promise<void> {
  await rm(stagingRootOf(stagingRootBase, vaultId), { recursive: true, force: true });
}
