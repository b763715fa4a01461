/*
 * Builds a vault's manifest from what lies in its data folder, and writes it when asked to. Each
 * datastore folder is summed up from the metadata of its numbered event packages, then joined with
 * the caller's options and the manifest already there. Reading is forgiving throughout: a folder
 * or file that can't be read counts as absent, so a damaged package makes the description smaller
 * instead of making it fail.
 */
import type { Dirent } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { ZodType } from "zod";
import { mapConcurrently } from "../../../libs/map-concurrently.ts";
import { VAULT_DATA_ENTRIES } from "../vault-data-folder.ts";
import {
  EVENT_SEQUENCE_PATTERN,
  type EventPackageMetadata,
  EventPackageMetadataReadSchema,
} from "./event-package-metadata.ts";
import {
  VAULT_DIR_SCHEMA_VERSION,
  type VaultManifest,
  type VaultManifestDatastore,
  VaultManifestSchema,
} from "./vault-manifest.ts";
import { writeDescription } from "./write-description.ts";

export interface VaultManifestOptions {
  readonly vaultId?: string;
  readonly vaultName?: string;
  readonly dbSchemaVersion?: string;
}

/** Rewinds are packaged under this name, whatever their datastore's data comes from. */
export const REWIND_PACKAGE = "rewind";
/**
 * Applies to the packages of one datastore; as datastores are described in turn, it bounds the
 * metadata reads of a whole derivation.
 */
const FILES_AT_ONCE = 16;

/** Describes a data folder by its event packages and the manifest that lies there. Writes nothing. */
export async function deriveVaultManifest(
  dataFolder: string,
  { vaultId, vaultName, dbSchemaVersion }: VaultManifestOptions = {},
): Promise<VaultManifest> {
  const folder = join(dataFolder, VAULT_DATA_ENTRIES.datastores);
  const datastores: VaultManifestDatastore[] = [];
  for (const guid of await listFolders(folder)) {
    const datastore = await describeDatastore(folder, guid);
    // A datastore without a single readable package is left out.
    if (datastore.eventCount > 0) datastores.push(datastore);
  }
  const existing = await readExistingManifest(dataFolder);
  const now = new Date().toISOString();
  // The caller's options win over the existing manifest, and that over the defaults. Only null and
  // undefined fall through, so an empty vault name given by the caller replaces an older one. The
  // creation time survives as long as the old manifest can be read.
  return {
    directorySchemaVersion: VAULT_DIR_SCHEMA_VERSION,
    schemaVersion: dbSchemaVersion ?? existing?.schemaVersion ?? "1.0.0",
    vaultId: vaultId ?? existing?.vaultId ?? "unknown",
    vaultName: vaultName ?? existing?.vaultName ?? "",
    createdAt: existing?.createdAt ?? now,
    lastUpdatedAt: now,
    datastores,
  };
}

/** Brings the manifest of a data folder up to date. */
export async function updateVaultManifest(dataFolder: string, options?: VaultManifestOptions): Promise<void> {
  // Has to be finished before the writing starts, since it takes the creation time and any options
  // not given from the old file.
  const manifest = await deriveVaultManifest(dataFolder, options);
  const path = join(dataFolder, VAULT_DATA_ENTRIES.manifest);
  await writeDescription(path, manifest);
}

export async function readExistingManifest(dataFolder: string): Promise<VaultManifest | null> {
  return readJsonSafe(join(dataFolder, VAULT_DATA_ENTRIES.manifest), VaultManifestSchema);
}

/** What an event package's `metadata.json` tells; nothing when it can't be read. */
export async function readMetadataSafe(path: string): Promise<EventPackageMetadata | null> {
  return readJsonSafe(path, EventPackageMetadataReadSchema);
}

async function describeDatastore(folder: string, guid: string): Promise<VaultManifestDatastore> {
  const eventsFolder = join(folder, guid, "events");
  // Folders not named by digits alone, such as "tmp", are no packages.
  const names = (await listFolders(eventsFolder)).filter((name) => EVENT_SEQUENCE_PATTERN.test(name));
  const packages = await mapConcurrently(names, FILES_AT_ONCE, async (name) => ({
    sequence: Number(name),
    metadata: await readMetadataSafe(join(eventsFolder, name, "metadata.json")),
  }));
  const datastore = { guid, datasourceName: "", eventCount: 0, lastEventSequence: 0, blockCount: 0 };
  // Kept apart from the last sequence, because the newest package may be a rewind, which gives no
  // name. Below zero, so that a package numbered 0 can still give one.
  let nameSequence = -1;
  // Packages may come in any order, as "10", "11", "9" when sorted by text, so numbers are
  // compared. With 100 blocks in 10, 80 in the rewind 11 and 90 in 9, the name comes from 10, the
  // count is 3, the last sequence 11 and the block count 80.
  for (const { sequence, metadata } of packages) {
    if (!metadata) continue;
    datastore.eventCount += 1;
    const { datasourceName, stats } = metadata;
    if (datasourceName && datasourceName !== REWIND_PACKAGE && sequence > nameSequence) {
      datastore.datasourceName = datasourceName;
      nameSequence = sequence;
    }
    if (sequence <= datastore.lastEventSequence) continue;
    datastore.lastEventSequence = sequence;
    datastore.blockCount = stats?.totalBlocks ?? datastore.blockCount;
  }
  return datastore;
}

// Links are passed over: they may lead out of the vault.
async function listFolders(folder: string): Promise<string[]> {
  const entries: Dirent[] = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
}

async function readJsonSafe<Content>(path: string, schema: ZodType<Content>): Promise<Content | null> {
  try {
    // Text that isn't JSON throws and ends in the catch; JSON of the wrong shape has no data and
    // gives null here.
    return schema.safeParse(JSON.parse(await readFile(path, "utf8"))).data ?? null;
  } catch {
    return null;
  }
}
