import type { Stats } from "node:fs";
import { lstat, readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { ZodType } from "zod";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import type { VaultService } from "../../../filesystem/vaults/vault-service.ts";
import { EventPackageMetadataReadSchema } from "../manifest/event-package-metadata.ts";
import { VaultManifestSchema } from "../manifest/vault-manifest.ts";
import type { OrphanedVaultDataEntry } from "../vault-channel-config.ts";
import { VAULT_DATA_ENTRIES } from "../vault-data-folder.ts";

/** Enough for a manifest of many thousand datastores. */
export const VAULT_SCAN_JSON_MAX_BYTES = 16 * 1024 ** 2;

const logger = OTelLoggerFactory.getLogger("kestrune.services.vault.scan");

interface ScannedFolder {
  readonly name: string;
  readonly path: string;
}

type FolderSummary = Pick<OrphanedVaultDataEntry, "datastoreCount" | "totalBlockCount" | "lastUpdatedAt">;

interface VaultDataPlace {
  readonly vaultsDataPath: string;
  readonly vaultService: Pick<VaultService, "getActiveVault" | "getUserVaults">;
}

/** Finds data folders with imported data from which a vault can be rebuilt. */
export async function scanVaultData(
  { vaultsDataPath, vaultService }: VaultDataPlace,
  userId: string,
): Promise<OrphanedVaultDataEntry[]> {
  const activeVault = await vaultService.getActiveVault(userId);
  const userVaultIds = new Set((await vaultService.getUserVaults(userId)).map(({ id }) => id));
  const found: OrphanedVaultDataEntry[] = [];
  for (const { name, path } of await listScanSubdirectories(vaultsDataPath, vaultsDataPath)) {
    if (name === activeVault?.id) continue;
    const entry = await describeFolder(path);
    if (entry.datastoreCount === 0) continue;
    found.push({ vaultId: name, dataPath: path, ...entry, hasStaleActorsEntry: userVaultIds.has(name) });
  }
  return found;
}

async function describeFolder(folder: string) {
  const manifest = await readScanJsonFile(join(folder, VAULT_DATA_ENTRIES.manifest), VaultManifestSchema);
  if (!manifest) {
    return { vaultName: null, hasVaultMetadata: false, ...(await summarizeVaultDataFolder(folder)) };
  }
  const { vaultName, datastores, lastUpdatedAt } = manifest;
  return {
    vaultName,
    hasVaultMetadata: true,
    datastoreCount: datastores.length,
    totalBlockCount: datastores.reduce((sum, { blockCount }) => sum + blockCount, 0),
    lastUpdatedAt,
  };
}

/** What a folder without a manifest holds, by the newest event of each datastore. */
export async function summarizeVaultDataFolder(dataFolder: string): Promise<FolderSummary> {
  const datastores = await listScanSubdirectories(
    join(dataFolder, VAULT_DATA_ENTRIES.datastores),
    dataFolder,
  );
  let totalBlockCount = 0;
  let lastUpdatedAt: string | null = null;
  for (const datastore of datastores) {
    const newest = newestOf(await listScanSubdirectories(join(datastore.path, "events"), dataFolder));
    if (!newest) continue;
    const metadata = await readScanJsonFile(
      join(newest.path, "metadata.json"),
      EventPackageMetadataReadSchema,
    );
    if (!metadata) continue;
    const { stats, completedAt } = metadata;
    totalBlockCount += stats?.totalBlocks ?? stats?.added ?? 0;
    if (completedAt && (!lastUpdatedAt || completedAt > lastUpdatedAt)) lastUpdatedAt = completedAt;
  }
  return { datastoreCount: datastores.length, totalBlockCount, lastUpdatedAt };
}

/** Gives the folders in a folder, but no links and nothing outside the root. */
export async function listScanSubdirectories(folder: string, root: string): Promise<ScannedFolder[]> {
  const names = await readdir(folder).catch(() => []);
  const folders: ScannedFolder[] = [];
  for (const name of names) {
    const path = join(folder, name);
    if (!isInside(root, path)) {
      logger.warn("Path containment violation, skipping entry", { entryPath: path, rootPath: root });
      continue;
    }
    const entry = await examine(path);
    if (entry?.isSymbolicLink()) logger.warn("Skipping symlink in vault-data scan", { entryPath: path });
    if (entry?.isDirectory()) folders.push({ name, path });
  }
  return folders;
}

/** Gives nothing for a file that is a link, too large or not as it should be. */
export async function readScanJsonFile<Content>(
  path: string,
  format: ZodType<Content>,
): Promise<Content | null> {
  try {
    const entry = await examine(path);
    if (!entry?.isFile()) return null;
    if (entry.size > VAULT_SCAN_JSON_MAX_BYTES) {
      logger.warn("JSON file exceeds size limit", { path, size: entry.size });
      return null;
    }
    return format.safeParse(JSON.parse(await readFile(path, "utf8"))).data ?? null;
  } catch {
    return null;
  }
}

/** Does not follow a link. */
function examine(path: string): Promise<Stats | undefined> {
  return lstat(path).catch(() => undefined);
}

function newestOf(events: readonly ScannedFolder[]): ScannedFolder | undefined {
  let newest: ScannedFolder | undefined;
  let newestSequence = -1;
  for (const event of events) {
    const sequence = Number.parseInt(event.name, 10);
    if (sequence <= newestSequence || Number.isNaN(sequence)) continue;
    newest = event;
    newestSequence = sequence;
  }
  return newest;
}
