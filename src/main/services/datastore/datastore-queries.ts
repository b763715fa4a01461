/*
 * Reads datastores from a vault: one by key, several by guid, a page of them, or only the id if
 * the AI may see it. These reads share the joined query of `selectDatastores` and add their own
 * conditions. Notes and icons come from a second query, and a value that fails its schema is left
 * out instead of failing the read. Only the block count runs in a thread, which is why
 * `readDatastore` alone among the exported functions is asynchronous.
 */
import { sql } from "kysely";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { readInThread } from "../../database/queries/read-in-thread.ts";
import { OPEN_TO_AI } from "../../database/vault/schema/open-to-ai.ts";
import { SHOWN_METADATA } from "./datastore-metadata.ts";
import {
  type DatastoreIconValue,
  DatastoreIconValueSchema,
  type DatastoreInfo,
  type DatastoreListRow,
} from "./datastore-records.ts";

const DEFAULT_PAGE_SIZE = 50;
const MAX_PAGE_SIZE = 100;

export interface DatastoreListOptions {
  /**
   * An empty name counts as no filter.
   */
  readonly datasourceName?: string;
  readonly limit?: number;
  readonly offset?: number;
  readonly excludeAiDenied?: boolean;
}

/**
 * Ties each column to the type of its value, and limits what can be inserted into the column name
 * of the queries below.
 */
export type DatastoreKey =
  { readonly column: "_id"; readonly value: number } | { readonly column: "guid"; readonly value: string };

interface DatastoreRow {
  readonly _id: number;
  readonly guid: string;
  readonly name: string;
  readonly description: string;
  readonly status: string;
  readonly ctime: number;
  readonly mtime: number;
  readonly source_uri: string | null;
  /**
   * Null when the left join finds no datasource.
   */
  readonly datasourceName: string | null;
}

export async function readDatastore(
  vault: QueryConnection,
  { column, value }: DatastoreKey,
): Promise<DatastoreInfo | null> {
  const row = vault.get<DatastoreRow>(
    selectDatastores(vault).where(`datastore.${column}`, "=", value).limit(1),
  );
  if (!row) return null;
  const { source_uri: sourceUri, ...datastore } = row;
  // The map has no entry when no shown note passed its schema, so `metadata` is then null, not an
  // empty object.
  const metadata = loadDatastoreMetadata(vault, [row._id]).get(row._id) ?? null;
  return { ...datastore, blockCount: await countBlocks(vault, row._id), sourceUri, metadata };
}

/**
 * `blockCount` is a fixed 0 here, because nothing is counted; use `readDatastore` where the number
 * matters. Guids that are not found have no entry in the map.
 */
export function readDatastoresByGuid(
  vault: QueryConnection,
  guids: readonly string[],
): Map<string, DatastoreInfo> {
  const rows = vault.all<DatastoreRow>(selectDatastores(vault).where("datastore.guid", "in", guids));
  return new Map(
    rows.map(({ source_uri: _, ...datastore }) => [datastore.guid, { ...datastore, blockCount: 0 }]),
  );
}

export function readDatastorePage(
  vault: QueryConnection,
  { datasourceName, limit = DEFAULT_PAGE_SIZE, offset = 0, excludeAiDenied }: DatastoreListOptions,
): DatastoreListRow[] {
  // Kysely's builders are immutable, so each added condition has to be assigned back or it is
  // lost.
  let query = selectDatastores(vault);
  if (datasourceName) query = query.where("datasource.name", "=", datasourceName);
  if (excludeAiDenied) query = openToAi(query);
  // Out-of-range paging is corrected, not refused: a limit of 250 becomes 100, a limit of 0
  // becomes 1, and an offset of -5 becomes 0.
  const rows = vault.all<DatastoreRow>(
    query
      .orderBy("datastore.mtime", "desc")
      // Without it, whoever reads page by page could miss one of several that changed at the same time.
      .orderBy("datastore._id", "desc")
      .limit(Math.min(Math.max(limit, 1), MAX_PAGE_SIZE))
      .offset(Math.max(offset, 0)),
  );
  // One query for the whole page instead of one for each row.
  const icons = readIcons(
    vault,
    rows.map(({ _id }) => _id),
  );
  return rows.map(({ source_uri: _, datasourceName: source, ...datastore }) => ({
    ...datastore,
    datasourceName: source ?? "",
    icon: icons.get(datastore._id) ?? null,
  }));
}

/** Gives the `_id` unless the user keeps the datastore, or all of its datasource, away from the AI. */
export function findDatastoreOpenToAi(
  vault: QueryConnection,
  { column, value }: DatastoreKey,
): number | null {
  // A datastore that is closed to the AI and one that does not exist both end in null, so callers
  // cannot tell them apart.
  const query = selectDatastores(vault).where(`datastore.${column}`, "=", value);
  return vault.get<DatastoreRow>(openToAi(query))?._id ?? null;
}

export function loadDatastoreMetadata(
  vault: QueryConnection,
  datastoreIds: readonly number[],
): Map<number, Record<string, unknown>> {
  const shown = new Map<number, Record<string, unknown>>();
  // Asking only for the keys of `SHOWN_METADATA` is what makes the cast below hold.
  for (const { datastore, key, value } of readMetadata(vault, datastoreIds, Object.keys(SHOWN_METADATA))) {
    const parsed = SHOWN_METADATA[key as keyof typeof SHOWN_METADATA].safeParse(value);
    // Each row brings one key, so it is merged into what the datastore has so far. A stored sync
    // count of "12" becomes the number 12, while "-1" fails its pattern and is skipped.
    if (parsed.success) shown.set(datastore, { ...shown.get(datastore), [key]: parsed.data });
  }
  return shown;
}

export function readIcons(
  vault: QueryConnection,
  datastoreIds: readonly number[],
): Map<number, DatastoreIconValue> {
  // The empty array makes `flatMap` drop an invalid icon, so that datastore has no entry.
  const icons = readMetadata(vault, datastoreIds, ["icon"]).flatMap(({ datastore, value }) => {
    const { data } = DatastoreIconValueSchema.safeParse(value);
    return data === undefined ? [] : [[datastore, data] as const];
  });
  return new Map(icons);
}

/**
 * The left join keeps datastores without a datasource, which an inner join would drop from every
 * read.
 */
function selectDatastores(vault: QueryConnection) {
  return vault.compose
    .selectFrom("datastore")
    .leftJoin("datasource", "datasource._id", "datastore.datasource")
    .select([
      "datastore._id",
      "datastore.guid",
      "datastore.name",
      "datastore.description",
      "datastore.status",
      "datastore.ctime",
      "datastore.mtime",
      "datastore.source_uri",
      "datasource.name as datasourceName",
    ]);
}

/**
 * The condition is inserted as SQL text, not bound as a value, so it must remain a constant that
 * fits the tables joined above. The parentheses keep an `OR` inside it from loosening the other
 * conditions.
 */
function openToAi(query: ReturnType<typeof selectDatastores>) {
  return query.where(sql<boolean>`(${sql.raw(OPEN_TO_AI)})`);
}

// A large datastore has millions.
async function countBlocks(vault: QueryConnection, datastoreId: number): Promise<number> {
  const [row] = await readInThread<{ blocks: number }>(
    vault,
    "SELECT count(*) AS blocks FROM block WHERE datastore = ?",
    datastoreId,
  );
  return row?.blocks ?? 0;
}

function readMetadata(vault: QueryConnection, datastoreIds: readonly number[], keys: readonly string[]) {
  // Without ids there is nothing to find, so the query is saved.
  if (datastoreIds.length === 0) return [];
  return vault.all<{ datastore: number; key: string; value: unknown }>(
    vault.compose
      .selectFrom("datastore_metadata")
      .innerJoin("datastore_metadata_keys", "datastore_metadata_keys._id", "datastore_metadata.key")
      .select(["datastore_metadata.datastore", "datastore_metadata_keys.key", "datastore_metadata.value"])
      .where("datastore_metadata.datastore", "in", datastoreIds)
      .where("datastore_metadata_keys.key", "in", keys),
  );
}
