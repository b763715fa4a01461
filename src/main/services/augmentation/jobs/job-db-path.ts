import { existsSync } from "node:fs";
import { isAbsolute, join, resolve } from "node:path";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import { VAULT_DATA_ENTRIES } from "../../vault/vault-data-folder.ts";

/** Below the vault's data folder. */
export function jobDbPathOf(jobId: string): string {
  return `${VAULT_DATA_ENTRIES.augmentation}/${jobId}.db`;
}

/** Fails when the path leads out of the vault's data folder, or when that is away, as on a drive that was pulled out. */
export function resolveJobDbPath(vaultDataDir: string, relativePath: string): string {
  const path = resolve(vaultDataDir, relativePath);
  if (isAbsolute(relativePath) || !isInside(vaultDataDir, path)) {
    throw new Error(`Job DB path leads out of the vault's data folder: ${relativePath}`);
  }
  if (!existsSync(vaultDataDir)) throw new Error(`The vault's data folder is missing: ${vaultDataDir}`);
  return path;
}

export function augmentationFolder(vaultDataDir: string): string {
  return join(vaultDataDir, VAULT_DATA_ENTRIES.augmentation);
}
