import { readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { listDatastoreFolders } from "../../database/vault/kept-datastore-folders.ts";
import type { UserVault } from "../../database/vault/open-user-vault.ts";
import { readFolderTraces } from "../vaults/folder-traces.ts";
import { VAULT_MANIFEST_FILENAME } from "../vaults/vault-manifest-filename.ts";
import { isFolder, missingFolder } from "./require-folder.ts";

export type VaultPlace = Pick<UserVault, "id" | "path" | "databasePath">;

const ManifestSchema = z.object({ vaultId: z.string() });

/** Whose folders they are, by the path, time and size of their manifests: many files may be written one after the other. */
const readManifests = new Map<string, { readonly state: string; readonly vaultId: string | undefined }>();

/** Fails, with advice for people, unless the vault's files are where they should be. */
export async function requireVaultFolder(vault: VaultPlace): Promise<void> {
  if (!(await isVaultFolder(vault))) throw missingFolder(vault.path);
}

/**
 * Whether a vault's files are where they should be. In place of a folder that a person has chosen, there may be an empty one
 * while the real one isn't connected or unlocked, or that of another drive.
 */
export async function isVaultFolder(vault: VaultPlace): Promise<boolean> {
  const { id, path, databasePath } = vault;
  if (path === ownFolderOf(vault)) return isFolder(path);
  if (!(await isFolder(path))) return false;
  const owner = await readOwner(path);
  if (owner === id) return true;
  const folders = await listDatastoreFolders(path);
  const traces = readFolderTraces(databasePath);
  // Without a database, nobody can tell whose they are, and they may be the only copy.
  if (!traces) return owner === undefined && folders.length > 0;
  if (folders.some((name) => traces.datastores.has(name))) return true;
  // Earlier versions gave some vaults no manifest.
  return owner === undefined && !traces.hasImports && !traces.isMarked;
}

/** The vault of which the folder's manifest tells. */
export async function readOwner(folder: string): Promise<string | undefined> {
  const path = join(folder, VAULT_MANIFEST_FILENAME);
  try {
    const { ino, mtimeMs, size } = await stat(path);
    const state = `${ino} ${mtimeMs} ${size}`;
    const known = readManifests.get(path);
    if (known?.state === state) return known.vaultId;
    const vaultId = ManifestSchema.safeParse(JSON.parse(await readFile(path, "utf8"))).data?.vaultId;
    readManifests.set(path, { state, vaultId });
    return vaultId;
  } catch {
    return undefined;
  }
}

/** That which the application gives a vault by itself. Databases never leave the application's folder. */
function ownFolderOf({ id, databasePath }: VaultPlace): string {
  return join(databasePath, "../../../..", "vaults-data", id);
}
