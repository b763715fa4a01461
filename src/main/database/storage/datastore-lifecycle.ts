import { randomUUID } from "node:crypto";
import { explainFixedName, type NamedSource } from "../../../../shared/augmentation/derived-sources.ts";
import type { EntryCount } from "../../../../shared/datasources/entries-apart.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { DatabaseOperation } from "../access/database-operation.ts";
import type { QueryConnection } from "../connection/query-connection.ts";
import type { DatabaseAPI } from "../database-api.ts";
import { readInThread } from "../queries/read-in-thread.ts";
import { selectEntryCount } from "../vault/count-entries.ts";
import { createEventRecord, insertDeleteEvent } from "../vault/events/event-writers.ts";
import { vaultDatabaseNames } from "../vault-names.ts";
import { writeWithoutStalling } from "../write-without-stalling.ts";
import { createQueryBuilderSqlExecutor } from "./datastore-sql-executor.ts";
import { IS_EMPTY_FAILURE } from "./is-empty-failure.ts";

const NOT_FOUND = "Datastore not found";
const OF_PROJECT = "It holds what is written in a project, and goes only together with the project";

const SELECT_NAMES = `
  SELECT datastore.name, datasource.name AS datasourceName
  FROM datastore LEFT JOIN datasource ON datasource._id = datastore.datasource WHERE datastore._id = ?`;

interface Failure {
  readonly success: false;
  readonly error: string;
}

export interface DatastoreToDelete {
  readonly _id: number;
  readonly guid: string;
  readonly name: string;
  readonly datasourceName?: string;
}

interface BlockCounts {
  readonly blockCount: number;
  readonly rootBlockCount: number;
  /** Unknown for a deletion that an earlier version has begun. */
  readonly entryCount?: number;
}

export type DatastoreDeletionPreview = BlockCounts &
  (
    | { readonly success: true; readonly datastore: DatastoreToDelete }
    | (Failure & { readonly datastore: null })
  );

/** Tells what the deletion of a datastore will remove. That of a project's documents would take the project with it. */
export async function prepareDatastoreDeletion(
  api: DatabaseAPI,
  { vaultId, datastoreId }: { vaultId: string; datastoreId: number },
): Promise<DatastoreDeletionPreview> {
  try {
    const vault = openVault(api, vaultId, "datastore", "read");
    if (isDatastoreOfProject(vault, datastoreId)) throw new Error(OF_PROJECT);
    const row = vault.get<{ _id: number; guid: string; name: string; datasourceName: string | null }>(
      `SELECT datastore._id, datastore.guid, datastore.name, datasource.name AS datasourceName
       FROM datastore LEFT JOIN datasource ON datasource._id = datastore.datasource
       WHERE datastore._id = ?`,
      datastoreId,
    );
    if (!row) throw new Error(NOT_FOUND);
    const datastore = { ...row, datasourceName: row.datasourceName ?? undefined };
    const counts = await countBlocks(vault, datastoreId);
    const entrySql = selectEntryCount(row.datasourceName ?? "");
    const [entries] = await readInThread<EntryCount>(vault, entrySql, datastoreId);
    return { success: true, datastore, ...counts, entryCount: entries!.all };
  } catch (error) {
    return { ...failureOf(error), datastore: null, blockCount: 0, rootBlockCount: 0 };
  }
}

/** Whether it holds the documents of a project that is there. */
export function isDatastoreOfProject(vault: QueryConnection, datastoreId: number): boolean {
  const sql = `
    SELECT 1 FROM project JOIN datastore ON datastore._id = project.datastore_id
    WHERE datastore._id = ? AND datastore.source_domain = 'project'`;
  return vault.get(sql, datastoreId) !== undefined;
}

async function countBlocks(vault: QueryConnection, datastoreId: number): Promise<BlockCounts> {
  const [counts] = await readInThread<BlockCounts>(
    vault,
    `SELECT count(*) AS blockCount, count(*) FILTER (WHERE root_id IS NULL) AS rootBlockCount
     FROM block WHERE datastore = ?`,
    datastoreId,
  );
  return counts!;
}

export interface DatastoreDeletionRecord {
  readonly vaultId: string;
  readonly datastoreGuid: string;
  readonly deletedBlocks: number;
  readonly deletedRootBlocks: number;
  /** JSON text. */
  readonly metadata?: string;
}

export type RecordedEvent =
  { readonly success: true; readonly eventId: number; readonly eventGuid: string } | Failure;

/** Writes the deletion of a datastore, whose own row is gone by now, into the vault's event log. */
export async function recordDatastoreDeletion(
  api: DatabaseAPI,
  { vaultId, ...deletion }: DatastoreDeletionRecord,
): Promise<RecordedEvent> {
  try {
    const executor = createQueryBuilderSqlExecutor(openVault(api, vaultId, "event_delete", "write"));
    const eventGuid = randomUUID();
    const eventId = await createEventRecord(executor, "delete", eventGuid);
    await insertDeleteEvent(executor, { ...deletion, eventId, datastoreId: null });
    return { success: true, eventId, eventGuid };
  } catch (error) {
    return failureOf(error);
  }
}

export type DatastoreRenaming =
  { readonly success: true; readonly oldName: string; readonly newName: string } | Failure;

export const findNames = (vault: QueryConnection, datastoreId: number): NamedSource | undefined =>
  vault.get<NamedSource>(SELECT_NAMES, datastoreId);

/** Gives a datastore a name that no other one of its vault has, in whatever letter case. */
export async function renameDatastore(
  api: DatabaseAPI,
  { vaultId, datastoreId, newName }: { vaultId: string; datastoreId: number; newName: string },
): Promise<DatastoreRenaming> {
  try {
    const open = () => openVault(api, vaultId, "datastore", "write");
    return await writeWithoutStalling(open, (vault) => {
      const datastore = findNames(vault, datastoreId);
      if (!datastore) throw new Error(NOT_FOUND);
      const obstacle = explainFixedName(datastore);
      if (obstacle) throw new Error(obstacle);
      const namesake = vault.get(
        `SELECT _id FROM datastore
         WHERE LOWER(name) = LOWER(?) AND _id <> ? AND NOT ${IS_EMPTY_FAILURE} LIMIT 1`,
        newName,
        datastoreId,
      );
      if (namesake) throw new Error("A datastore with this name already exists");
      vault.run("UPDATE datastore SET name = ?, mtime = ? WHERE _id = ?", newName, Date.now(), datastoreId);
      return { success: true, oldName: datastore.name, newName };
    });
  } catch (error) {
    return failureOf(error);
  }
}

export async function updateDatastoreDescription(
  api: DatabaseAPI,
  { vaultId, datastoreId, description }: { vaultId: string; datastoreId: number; description: string },
): Promise<{ readonly success: true; readonly oldDescription: string } | Failure> {
  try {
    const open = () => openVault(api, vaultId, "datastore", "write");
    return await writeWithoutStalling(open, (vault) => {
      const datastore = vault.get<{ description: string | null }>(
        "SELECT description FROM datastore WHERE _id = ?",
        datastoreId,
      );
      if (!datastore) throw new Error(NOT_FOUND);
      const sql = "UPDATE datastore SET description = ?, mtime = ? WHERE _id = ?";
      vault.run(sql, description, Date.now(), datastoreId);
      return { success: true, oldDescription: datastore.description ?? "" };
    });
  } catch (error) {
    return failureOf(error);
  }
}

function openVault(
  api: DatabaseAPI,
  vaultId: string,
  table: string,
  operation: DatabaseOperation,
): QueryConnection {
  const database = vaultDatabaseNames(vaultId).blocks;
  api.checkTableAccess(database, table, operation);
  api.trackQuery(database, operation);
  return api.get(database);
}

function failureOf(error: unknown): Failure {
  return { success: false, error: messageOf(error) };
}
