import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import Database from "better-sqlite3";
import { NO_ENTRY_CHANGES } from "../../../../../shared/imports/entry-changes.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { setUpConnection } from "../../../database/connection/set-up-connection.ts";
import { countEntries } from "../../../database/vault/count-entries.ts";
import { keepUnknownFolders } from "../../../database/vault/kept-datastore-folders.ts";
import { numberAfterAllEarlier } from "../../../database/vault/number-after-all-earlier.ts";
import { createVaultTables } from "../../../database/vault/schema/create-vault-schema.ts";
import { EVENT_TYPE_IDS } from "../../../database/vault/schema/event-tables.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../../../database/vault/schema/vault-schema-version.ts";
import { settleOwedPackage } from "../../../features/import-v2/packages/owed-package.ts";
import { DATASOURCE_ALIASES } from "../../../features/import-v2/shared/datasource-aliases.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../datastore/datastore-metadata-kv.ts";
import { flushFile } from "./complete-vault-database.ts";
import { addImportedFiles, type ImportedFile } from "./imported-files.ts";
import { nameDatastores } from "./name-datastores.ts";
import type { RebuildPlan } from "./plan-rebuild.ts";
import type { Deletion } from "./read-old-sources.ts";
import type { RehydrationResult } from "./rehydration-result.ts";
import { removeUnfinished } from "./remove-unfinished.ts";
import type { TakenSource } from "./take-over-sources.ts";

/** The rows of a datastore that waits for its blocks. */
export interface DatastoreRecords {
  readonly datastoreId: number;
  readonly datasourceId: number;
  readonly datasourceName: string;
  readonly eventId: number;
}

/** The newest package of a datastore, when its blocks are from there. */
export interface DatastoreOrigin {
  readonly sequence: number;
  /** The path of its description, if it also holds a copy of the source. */
  readonly archivedIn: string | undefined;
}

/** For what is written into the old database until the new one takes its place. */
const BLOCK_NUMBERS_LEFT_FREE = 1_000_000;

const FIND_DATASTORE = "SELECT _id AS id FROM datastore WHERE guid = ?";
const DESCRIBE_DATASTORE = `
  UPDATE datastore SET description = @description, ctime = @ctime, mtime = @mtime, ai_access = @aiAccess,
    source_domain = coalesce(@sourceDomain, source_domain), source_uri = coalesce(@sourceUri, '')
  WHERE _id = @id`;

interface NewDatabase {
  readonly path: string;
  readonly plan: RebuildPlan;
}

/** Gives the rows of the datastores by their GUIDs. */
export async function createNewDatabase({
  path,
  plan,
}: NewDatabase): Promise<ReadonlyMap<string, DatastoreRecords>> {
  const folder = dirname(path);
  await mkdir(folder, { recursive: true });
  await removeUnfinished(folder);
  const raw = new Database(path);
  try {
    raw.pragma("auto_vacuum = INCREMENTAL");
    setUpConnection(raw);
    const vault = new QueryConnection(raw);
    const records = vault.transaction(() => {
      createVaultTables(vault);
      numberAfterAllEarlier(vault);
      return addRecords(vault, plan);
    });
    raw.pragma(`user_version = ${CURRENT_VAULT_SCHEMA_VERSION}`);
    return records;
  } finally {
    raw.close();
  }
}

function addRecords(
  vault: QueryConnection,
  { datastores, unpackaged, numbers }: RebuildPlan,
  now = Date.now(),
): ReadonlyMap<string, DatastoreRecords> {
  if (numbers.lastBlock !== undefined) {
    const sql = "UPDATE sqlite_sequence SET seq = ? WHERE name = 'block'";
    vault.run(sql, numbers.lastBlock + BLOCK_NUMBERS_LEFT_FREE);
  }
  const records = [...datastores, ...unpackaged].map(({ guid, datasourceName: formerName }) => {
    const datasourceName = DATASOURCE_ALIASES.get(formerName) ?? formerName;
    const datasourceId = addDatasource(vault, datasourceName, numbers, now);
    const { lastInsertRowid } = vault.run(
      `INSERT INTO datastore
         (_id, guid, name, description, status, ctime, mtime, datasource, source_domain, source_uri)
       VALUES (?, ?, '', '', 'pending', ?, ?, ?, ?, '')`,
      numbers.datastores.get(guid) ?? null,
      guid,
      now,
      now,
      datasourceId,
      datasourceName,
    );
    const datastoreId = Number(lastInsertRowid);
    const eventId = addEvent(vault, randomUUID(), "import", now);
    // Should its blocks not come back, the next import begins anew, but not its history.
    settleOwedPackage(vault, datastoreId, { isOlderOwed: true });
    return [guid, { datastoreId, datasourceId, datasourceName, eventId }] as const;
  });
  return new Map(records);
}

/**
 * Says of the sources how they are called and used, which of them are closed to the AI, and which are deleted. People may
 * change all that while the blocks are loaded, so the plan has to be from afterwards.
 */
export function describeSources({ path, plan }: NewDatabase, now = Date.now()): void {
  const { notes, closedDatasources, deletions, numbers } = plan;
  write(path, (vault) => {
    for (const deletion of deletions) addDeletion(vault, deletion);
    // Also where the vault has no source of this kind now: the next one is closed as well.
    for (const name of closedDatasources) {
      const id = addDatasource(vault, name, numbers, now);
      vault.run("UPDATE datasource SET ai_access = 'denied' WHERE _id = ?", id);
    }
    const metadata = createQueryBuilderDatastoreMetadataKv(vault);
    for (const [guid, name] of nameDatastores(plan)) {
      const datastore = vault.get<{ id: number }>(FIND_DATASTORE, guid);
      if (!datastore) continue;
      vault.run("UPDATE datastore SET name = ? WHERE _id = ?", name, datastore.id);
      const note = notes.get(guid);
      if (!note) continue;
      vault.run(DESCRIBE_DATASTORE, { ...note, id: datastore.id });
      for (const [key, value] of Object.entries(note.settings)) metadata.write(datastore.id, key, value);
    }
    for (const { guid } of deletions) removeDatastore(vault, guid);
  });
}

/** One that was deleted while it was loaded. */
function removeDatastore(vault: QueryConnection, guid: string): void {
  const datastore = vault.get<{ id: number }>(FIND_DATASTORE, guid);
  if (!datastore) return;
  vault.run("DELETE FROM block WHERE datastore = ?", datastore.id);
  vault.run("DELETE FROM datastore WHERE _id = ?", datastore.id);
}

interface LoadedDatastore {
  readonly path: string;
  readonly records: DatastoreRecords;
  readonly result: Omit<TakenSource, "lostCount">;
  readonly origin?: DatastoreOrigin | undefined;
}

/** All of it or nothing: a datastore that counts as failed must not be active. */
export function activateDatastore({ path, records, result, origin }: LoadedDatastore): void {
  const { datastoreId, datasourceName, eventId } = records;
  const isOlderOwed = origin === undefined;
  const { datastoreGuid, blockCount, rootBlockCount, wordCount, charCount } = result;
  write(path, (vault) => {
    vault.run("UPDATE datastore SET status = 'active' WHERE _id = ? AND status = 'pending'", datastoreId);
    const { all: added, others } = countEntries(vault, datastoreId);
    const metadata = {
      datasourceName,
      ...(origin && { rebuiltFrom: origin.sequence }),
      entries: { ...NO_ENTRY_CHANGES, added, others },
    };
    vault.run(
      `INSERT INTO event_import (event_id, datastore, datastore_guid, added_blocks, added_root_blocks, word_count,
         character_count, no_package, event_package_path, metadata)
       VALUES (?, ?, ?, ?, ?, ?, ?, 1, ?, ?)`,
      eventId,
      datastoreId,
      datastoreGuid,
      blockCount,
      rootBlockCount,
      wordCount,
      charCount,
      origin?.archivedIn ?? null,
      JSON.stringify(metadata),
    );
    settleOwedPackage(vault, datastoreId, { isOlderOwed });
  });
}

interface RebuiltDatabase {
  readonly path: string;
  readonly result: RehydrationResult;
  readonly vaultName: string;
  /** The names of all datastore folders. What no datastore owns may be the only copy of something. */
  readonly folders: readonly string[];
  /** What the inbox has imported, where the old database can't tell it. */
  readonly importedFiles: readonly ImportedFile[];
}

/** After this, the database can take its place. */
export async function finishNewDatabase(database: RebuiltDatabase): Promise<void> {
  const { path, result, vaultName, folders, importedFiles } = database;
  write(path, (vault) => {
    addImportedFiles(vault, importedFiles);
    keepUnknownFolders(vault, folders);
    recordRehydration(vault, result, vaultName);
  });
  await flushFile(path);
}

function recordRehydration(
  vault: QueryConnection,
  { vaultId, ...result }: RehydrationResult,
  vaultName: string,
  now = Date.now(),
): void {
  const { datastoresSucceeded, datastoresFailed, totalBlocks, durationMs, errors } = result;
  const guid = `rehydration-${vaultId.slice(0, 8)}-${now}`;
  const eventId = addEvent(vault, guid, "rehydration", now, JSON.stringify({ ...result, vaultName }));
  vault.run(
    `INSERT INTO event_rehydration (event_id, datastores_succeeded, datastores_failed, total_blocks, duration_ms,
       vault_name, errors)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
    eventId,
    datastoresSucceeded,
    datastoresFailed,
    totalBlocks,
    durationMs,
    vaultName,
    JSON.stringify(errors),
  );
}

/** The connection is open for this step only: other threads write to the database meanwhile. */
function write(path: string, work: (vault: QueryConnection) => void): void {
  const raw = new Database(path);
  try {
    setUpConnection(raw);
    const vault = new QueryConnection(raw);
    vault.transaction(() => work(vault));
  } finally {
    raw.close();
  }
}

function addDatasource(
  vault: QueryConnection,
  name: string,
  { datasources }: RebuildPlan["numbers"],
  now: number,
): number {
  const sql =
    "INSERT INTO datasource (_id, name, ctime, mtime) VALUES (?, ?, ?, ?) ON CONFLICT (name) DO NOTHING";
  vault.run(sql, datasources.get(name) ?? null, name, now, now);
  return vault.get<{ id: number }>("SELECT _id AS id FROM datasource WHERE name = ?", name)!.id;
}

function addDeletion(vault: QueryConnection, deletion: Deletion): void {
  const { guid, ctime, deletedBlocks, deletedRootBlocks, metadata } = deletion;
  vault.run(
    `INSERT INTO event_delete (event_id, datastore_guid, deleted_blocks, deleted_root_blocks, metadata)
     VALUES (?, ?, ?, ?, ?)`,
    addEvent(vault, randomUUID(), "delete", ctime),
    guid,
    deletedBlocks,
    deletedRootBlocks,
    metadata,
  );
}

function addEvent(
  vault: QueryConnection,
  guid: string,
  type: keyof typeof EVENT_TYPE_IDS,
  now: number,
  metadata: string | null = null,
): number {
  const sql = "INSERT INTO event (guid, type, ctime, metadata) VALUES (?, ?, ?, ?)";
  return Number(vault.run(sql, guid, EVENT_TYPE_IDS[type], now, metadata).lastInsertRowid);
}
