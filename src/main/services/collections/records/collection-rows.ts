/*
 * Reads and writes the rows of vault_collection. Full rows leave through toCollection, which
 * renames the columns and parses the JSON ones, while toJsonColumn does the reverse for a new row.
 * Inserting sets mtime and noteChange renews it; the statements of changeCollectionRow and
 * writeWorkspaceLayout don't touch it, so a caller whose edit should count as a change has to call
 * noteChange too.
 */
import { randomUUID } from "node:crypto";
import type { Collection, CollectionStatus } from "../../../../../shared/collections/collection-record.ts";
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

export interface CollectionRow {
  readonly _id: number;
  readonly guid: string;
  readonly name: string;
  readonly intent: string | null;
  readonly status: CollectionStatus;
  readonly origin_project_id: number | null;
  readonly origin_scope_snapshot: string | null;
  readonly created_by_actor: string;
  readonly ctime: number;
  readonly mtime: number;
  readonly metadata: string | null;
}

export interface NewCollection {
  readonly name: string;
  readonly intent?: string | null | undefined;
  readonly originProjectId?: number | null | undefined;
  readonly originScopeSnapshot?: PlainRecord | null | undefined;
  readonly createdByActor: string;
  readonly metadata?: PlainRecord | null | undefined;
}

/**
 * A field that is absent stays as it is. Null is a value only for `intent`, which it clears.
 */
export interface CollectionChanges {
  readonly name?: string | undefined;
  readonly intent?: string | null | undefined;
  readonly status?: CollectionStatus | undefined;
}

const INSERT = `
  INSERT INTO vault_collection (guid, name, intent, status, origin_project_id, origin_scope_snapshot,
    created_by_actor, ctime, mtime, metadata)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?) RETURNING *`;

const logger = OTelLoggerFactory.getLogger("kestrune.services.collection");

export function insertCollection(
  vault: QueryConnection,
  status: CollectionStatus,
  { name, intent, originProjectId, originScopeSnapshot, createdByActor, metadata }: NewCollection,
): Collection {
  // The clock is read once, so that a new row has the same ctime and mtime.
  const now = Date.now();
  const row = vault.get<CollectionRow>(
    INSERT,
    randomUUID(),
    name,
    intent ?? null,
    status,
    originProjectId ?? null,
    toJsonColumn(originScopeSnapshot),
    createdByActor,
    now,
    now,
    toJsonColumn(metadata),
  );
  return toCollection(row!);
}

export function readCollectionRow(vault: QueryConnection, collectionId: number): Collection | undefined {
  const row = vault.get<CollectionRow>("SELECT * FROM vault_collection WHERE _id = ?", collectionId);
  return row && toCollection(row);
}

/** Gives the guid of the collection, if there is one. */
export function noteChange(vault: QueryConnection, collectionId: number): string | undefined {
  // RETURNING gives the guid in the same statement. An unknown id updates no row, which yields
  // undefined.
  const sql = "UPDATE vault_collection SET mtime = ? WHERE _id = ? RETURNING guid";
  return vault.get<{ guid: string }>(sql, Date.now(), collectionId)?.guid;
}

export function findGuid(vault: QueryConnection, collectionId: number): string | undefined {
  const sql = "SELECT guid FROM vault_collection WHERE _id = ?";
  return vault.get<{ guid: string }>(sql, collectionId)?.guid;
}

export function changeCollectionRow(
  vault: QueryConnection,
  collectionId: number,
  { name, intent, status }: CollectionChanges,
): void {
  // Here coalesce keeps the stored value where null is bound. That can't work for `intent`, where
  // null means to clear it, so a flag tells the cases apart: { intent: null } binds hasIntent 1
  // and writes NULL, while {} binds 0 and keeps the old text.
  const sql = `
    UPDATE vault_collection SET name = coalesce(@name, name), status = coalesce(@status, status),
      intent = iif(@hasIntent, @intent, intent)
    WHERE _id = @collectionId`;
  const values = { collectionId, name: name ?? null, status: status ?? null, intent: intent ?? null };
  // SQLite has no boolean type, so the flag is bound as 0 or 1.
  vault.run(sql, { ...values, hasIntent: Number(intent !== undefined) });
}

/** Is no change of the collection: lists keep their order. Tells whether there is one. */
export function writeWorkspaceLayout(
  vault: QueryConnection,
  collectionId: number,
  workspaceLayout: PlainRecord,
): boolean {
  const collection = readCollectionRow(vault, collectionId);
  if (!collection) return false;
  // The other keys of the metadata survive, but an earlier layout is replaced as a whole, not
  // merged. Metadata that is null, also because it couldn't be parsed, spreads to nothing, and the
  // layout is then the only key.
  const metadata = JSON.stringify({ ...collection.metadata, workspaceLayout });
  vault.run("UPDATE vault_collection SET metadata = ? WHERE _id = ?", metadata, collectionId);
  return true;
}

/** Deletes the drafts without live items, and gives their ids. */
export function deleteEmptyDrafts(vault: QueryConnection, exceptIds: readonly number[]): number[] {
  // Items in any state but 'live' don't keep a draft from being deleted. The ids to spare travel
  // as one JSON array, so a single parameter holds a list of any length, and an empty one spares
  // nothing.
  const sql = `
    DELETE FROM vault_collection
    WHERE status = 'draft' AND _id NOT IN (SELECT value FROM json_each(?))
      AND NOT EXISTS (SELECT 1 FROM vault_collection_item AS item
        WHERE item.collection_id = vault_collection._id AND item.state = 'live')
    RETURNING _id`;
  return vault.all<{ _id: number }>(sql, JSON.stringify(exceptIds)).map(({ _id }) => _id);
}

export function toCollection(row: CollectionRow): Collection {
  const { _id, guid, name, intent, status, ctime, mtime } = row;
  return {
    _id,
    guid,
    name,
    intent,
    status,
    originProjectId: row.origin_project_id,
    originScopeSnapshot: parseJsonObjectColumn(row, "origin_scope_snapshot"),
    createdByActor: row.created_by_actor,
    ctime,
    mtime,
    metadata: parseJsonObjectColumn(row, "metadata"),
  };
}

function parseJsonObjectColumn(
  row: CollectionRow,
  field: "metadata" | "origin_scope_snapshot",
): PlainRecord | null {
  const text = row[field];
  if (text === null) return null;
  try {
    const value: unknown = JSON.parse(text);
    // Valid JSON that is no record gives null too, but without a warning.
    return isRecord(value) ? value : null;
  } catch {
    const message = "[CollectionService] Malformed JSON in field, falling back to null";
    // A damaged column costs only its own value: the row is still returned, so one bad text can't
    // make a whole list fail. The log gets the field and the row id, not the text.
    logger.warn(message, { field, rowId: row._id });
    return null;
  }
}

function toJsonColumn(value: PlainRecord | null | undefined): string | null {
  // Null and undefined both become NULL, whereas an empty object is stored as "{}" and read back
  // as one.
  return value ? JSON.stringify(value) : null;
}
