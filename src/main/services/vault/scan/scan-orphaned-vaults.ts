import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import type { VaultService } from "../../../filesystem/vaults/vault-service.ts";
import type { OrphanedVaultDatabase } from "../vault-channel-config.ts";

interface VaultPlaces {
  readonly vaultsBasePath: string;
  readonly vaultsDataPath: string;
  readonly vaultService: Pick<VaultService, "getUserVaults">;
}

/** Finds databases of vaults that the user does not have. Never fails. */
export async function scanOrphanedVaults(
  { vaultsBasePath, vaultsDataPath, vaultService }: VaultPlaces,
  userId: string,
): Promise<OrphanedVaultDatabase[]> {
  try {
    const known = new Set((await vaultService.getUserVaults(userId)).map(({ id }) => id));
    const unknown = (await readdir(vaultsBasePath)).filter((name) => !known.has(name));
    const found = await Promise.all(
      unknown.map((vaultId) => describe(vaultId, vaultsBasePath, vaultsDataPath).catch(() => undefined)),
    );
    return found.filter((database) => database !== undefined);
  } catch {
    return [];
  }
}

async function describe(
  vaultId: string,
  vaultsBasePath: string,
  vaultsDataPath: string,
): Promise<OrphanedVaultDatabase | undefined> {
  const databasePath = join(vaultsBasePath, vaultId, `${vaultId}.db`);
  const file = await stat(databasePath);
  if (!file.isFile()) return undefined;
  const dataPath = join(vaultsDataPath, vaultId);
  const hasDataFolder = await stat(dataPath).then(
    (entry) => entry.isDirectory(),
    () => false,
  );
  return {
    vaultId,
    databasePath,
    dataPath: hasDataFolder ? dataPath : null,
    hasDataFolder,
    fileSize: file.size,
    createdAt: file.birthtimeMs,
    modifiedAt: file.mtimeMs,
  };
}
