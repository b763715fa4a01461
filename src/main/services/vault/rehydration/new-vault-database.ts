import { randomUUID } from "node:crypto";
import { existsSync, renameSync, rmSync } from "node:fs";
import { mkdir, rmdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import Database from "better-sqlite3";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { setUpConnection } from "../../../database/connection/set-up-connection.ts";
import { replaceDatabase } from "../../../database/set-aside-database.ts";
import { keepUnknownFolders } from "../../../database/vault/kept-datastore-folders.ts";
import { numberAfterAllEarlier } from "../../../database/vault/number-after-all-earlier.ts";
import { createVaultTables } from "../../../database/vault/schema/create-vault-schema.ts";
import { EVENT_TYPE_IDS } from "../../../database/vault/schema/event-tables.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../../../database/vault/schema/vault-schema-version.ts";
import { settleOwedPackage } from "../../../features/import-v2/packages/owed-package.ts";
import type { RehydrateResult } from "../../../features/import-v2/pipeline/rehydration/rehydrate-task.ts";
import { DATASOURCE_ALIASES } from "../../../features/import-v2/shared/datasource-aliases.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../datastore/datastore-metadata-kv.ts";
import type { SourceNote } from "../manifest/source-notes.ts";
import { flushFile } from "./complete-vault-database.ts";
import { addImportedFiles, type ImportedFile } from "./imported-files.ts";
import { nameDatastores } from "./name-datastores.ts";
import type { RebuildPlan } from "./plan-rebuild.ts";
import type { Deletion } from "./read-old-sources.ts";
import type { RehydrationResult } from "./rehydration-result.ts";
import { removeUnfinished } from "./remove-unfinished.ts";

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

const NEW_DATABASE = "rehydrate-new.db";
const LOG_FILES = ["-wal", "-shm", "-journal"];
/** For what is written into the old database until the new one takes its place. */
const BLOCK_NUMBERS_LEFT_FREE = 1_000_000;

/**
 * A vault database that is being built beside the one that is in use, if there is any. Nobody else opens it until it
 * takes that one's place. Its connections are open for single steps only, so that threads can write meanwhile.
 */
export class NewVaultDatabase {
  readonly path: string;
  readonly #finalPath: string;

  constructor(finalPath: string) {
    this.#finalPath = finalPath;
    this.path = join(dirname(finalPath), NEW_DATABASE);
  }

  get folder(): string {
    return dirname(this.path);
  }

  /** The temporary database of a datastore's load. No two datastores share one. */
  temporaryPath(datastoreGuid: string): string {
    return join(this.folder, `rehydrate-temp-${datastoreGuid.slice(0, 8)}.db`);
  }

  async create(): Promise<void> {
    await mkdir(this.folder, { recursive: true });
    await removeUnfinished(this.folder);
    const raw = new Database(this.path);
    try {
      raw.pragma("auto_vacuum = INCREMENTAL");
      setUpConnection(raw);
      const connection = new QueryConnection(raw);
      connection.transaction(() => {
        createVaultTables(connection);
        numberAfterAllEarlier(connection);
      });
      raw.pragma(`user_version = ${CURRENT_VAULT_SCHEMA_VERSION}`);
    } finally {
      raw.close();
    }
  }

  /** By the GUIDs of the datastores. */
  addRecords(plan: RebuildPlan, now = Date.now()): ReadonlyMap<string, DatastoreRecords> {
    const { datastores, unpackaged, notes, closedDatasources, deletions, numbers } = plan;
    const names = nameDatastores(plan);
    return this.#write((vault) => {
      if (numbers.lastBlock !== undefined) {
        const sql = "UPDATE sqlite_sequence SET seq = ? WHERE name = 'block'";
        vault.run(sql, numbers.lastBlock + BLOCK_NUMBERS_LEFT_FREE);
      }
      for (const deletion of deletions) addDeletion(vault, deletion);
      // Also where the vault has no source of this kind now: the next one is closed as well.
      for (const name of closedDatasources) {
        addDatasource(vault, { oldId: numbers.datasources.get(name), name, aiAccess: "denied", now });
      }
      const records = [...datastores, ...unpackaged].map(({ guid, datasourceName: formerName }) => {
        const datasourceName = DATASOURCE_ALIASES.get(formerName) ?? formerName;
        const oldId = numbers.datasources.get(datasourceName);
        const datasourceId = addDatasource(vault, { oldId, name: datasourceName, aiAccess: "allowed", now });
        const datastoreId = addDatastore(vault, guid, {
          oldId: numbers.datastores.get(guid),
          datasourceId,
          datasourceName,
          name: names.get(guid)!,
          note: notes.get(guid),
          now,
        });
        const eventId = addEvent(vault, randomUUID(), "import", now);
        // Should its blocks not come back, the next import begins anew, but not its history.
        settleOwedPackage(vault, datastoreId, { isOlderOwed: true });
        return [guid, { datastoreId, datasourceId, datasourceName, eventId }] as const;
      });
      return new Map(records);
    });
  }

  /** All of it or nothing: a datastore that counts as failed must not be active. */
  activate(
    { datastoreId, eventId }: DatastoreRecords,
    result: Omit<RehydrateResult, "success" | "durationMs">,
    origin?: DatastoreOrigin,
  ): void {
    const isOlderOwed = origin === undefined;
    const metadata = origin ? JSON.stringify({ rebuiltFrom: origin.sequence }) : null;
    const { datastoreGuid, blockCount, rootBlockCount, wordCount, charCount } = result;
    this.#write((vault) => {
      vault.run("UPDATE datastore SET status = 'active' WHERE _id = ? AND status = 'pending'", datastoreId);
      vault.run(
        `INSERT INTO event_import (event_id, datastore, datastore_guid, added_blocks, added_root_blocks, word_count,
           character_count, no_package, event_package_path, metadata)
         VALUES (?, ?, ?, ?, ?, ?, ?, 1, ?, ?)`,
        ...[eventId, datastoreId, datastoreGuid, blockCount, rootBlockCount, wordCount, charCount],
        ...[origin?.archivedIn ?? null, metadata],
      );
      settleOwedPackage(vault, datastoreId, { isOlderOwed });
    });
  }

  recordRehydration({ vaultId, ...result }: RehydrationResult, vaultName: string, now = Date.now()): void {
    const { datastoresSucceeded, datastoresFailed, totalBlocks, durationMs, errors } = result;
    const guid = `rehydration-${vaultId.slice(0, 8)}-${now}`;
    this.#write((vault) => {
      const eventId = addEvent(vault, guid, "rehydration", now, JSON.stringify({ ...result, vaultName }));
      vault.run(
        `INSERT INTO event_rehydration (event_id, datastores_succeeded, datastores_failed, total_blocks, duration_ms,
           vault_name, errors)
         VALUES (?, ?, ?, ?, ?, ?, ?)`,
        ...[eventId, datastoresSucceeded, datastoresFailed, totalBlocks, durationMs],
        ...[vaultName, JSON.stringify(errors)],
      );
    });
  }

  addImportedFiles(files: readonly ImportedFile[]): void {
    this.#write((vault) => addImportedFiles(vault, files));
  }

  /** What none of the vault's datastores owns may be the only copy of something. */
  keepFolders(names: readonly string[]): void {
    this.#write((vault) => keepUnknownFolders(vault, names));
  }

  /** Takes the place of the old database, whose connections must be closed. Gives the path under which that is kept. */
  takePlace(): string | undefined {
    if (existsSync(this.#finalPath)) return replaceDatabase(this.#finalPath, this.path);
    for (const ending of LOG_FILES) rmSync(this.#finalPath + ending, { force: true });
    renameSync(this.path, this.#finalPath);
    return undefined;
  }

  /** To be awaited before it takes its place. */
  flush(): Promise<void> {
    return flushFile(this.path);
  }

  /** Leaves nothing of a database that has not taken its place. */
  async discard(): Promise<void> {
    await removeUnfinished(this.folder);
    // Only if the vault had no database.
    await rmdir(this.folder).catch(() => {});
  }

  #write<Result>(work: (vault: QueryConnection) => Result): Result {
    const raw = new Database(this.path);
    try {
      setUpConnection(raw);
      const connection = new QueryConnection(raw);
      return connection.transaction(() => work(connection));
    } finally {
      raw.close();
    }
  }
}

interface NewDatasource {
  /** Undefined where nothing tells it. */
  readonly oldId: number | undefined;
  readonly name: string;
  readonly aiAccess: string;
  readonly now: number;
}

function addDatasource(vault: QueryConnection, { oldId, name, aiAccess, now }: NewDatasource): number {
  vault.run(
    `INSERT INTO datasource (_id, name, ctime, mtime, ai_access) VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (name) DO NOTHING`,
    ...[oldId ?? null, name, now, now, aiAccess],
  );
  return vault.get<{ id: number }>("SELECT _id AS id FROM datasource WHERE name = ?", name)!.id;
}

interface NewDatastore {
  readonly oldId: number | undefined;
  readonly datasourceId: number;
  readonly datasourceName: string;
  readonly name: string;
  readonly note: SourceNote | undefined;
  readonly now: number;
}

/** The next import finds it by its source. */
function addDatastore(
  vault: QueryConnection,
  guid: string,
  { oldId, datasourceId, datasourceName, name, note, now }: NewDatastore,
): number {
  const { lastInsertRowid } = vault.run(
    `INSERT INTO datastore
       (_id, guid, name, description, status, ctime, mtime, datasource, source_domain, source_uri, ai_access)
     VALUES (?, ?, ?, ?, 'pending', ?, ?, ?, ?, ?, ?)`,
    ...[
      oldId ?? null,
      guid,
      name,
      note?.description ?? "",
      note?.ctime ?? now,
      note?.mtime ?? now,
      datasourceId,
    ],
    ...[note?.sourceDomain ?? datasourceName, note?.sourceUri ?? "", note?.aiAccess ?? "allowed"],
  );
  const id = Number(lastInsertRowid);
  const metadata = createQueryBuilderDatastoreMetadataKv(vault);
  for (const [key, value] of Object.entries(note?.settings ?? {})) metadata.write(id, key, value);
  return id;
}

function addDeletion(vault: QueryConnection, deletion: Deletion): void {
  const { guid, ctime, deletedBlocks, deletedRootBlocks, metadata } = deletion;
  vault.run(
    `INSERT INTO event_delete (event_id, datastore_guid, deleted_blocks, deleted_root_blocks, metadata)
     VALUES (?, ?, ?, ?, ?)`,
    ...[addEvent(vault, randomUUID(), "delete", ctime), guid, deletedBlocks, deletedRootBlocks, metadata],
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
