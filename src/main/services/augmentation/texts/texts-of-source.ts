import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { DERIVED_DATASTORES, SOURCE_GUID } from "./derived-datasource.ts";
import { nameSources } from "./name-sources.ts";
import { removeEmptyStore } from "./separate-closed-texts.ts";

const IS_OF_SOURCES = `
  datastore IN (${DERIVED_DATASTORES}) AND ${SOURCE_GUID} IN (SELECT value FROM json_each(?))`;

export const COUNT_TEXTS_OF_SOURCES = `
  SELECT count(*) AS count FROM block INDEXED BY idx_block_datastore WHERE ${IS_OF_SOURCES}`;

const TEXTS = `
  SELECT source_uid AS uid FROM block INDEXED BY idx_block_datastore WHERE ${IS_OF_SOURCES}`;

/** The uids of all summaries and translations that go back to a source. Runs within a transaction. */
export function listTextsOfSource(vault: QueryConnection, guid: string): string[] {
  nameSources(vault);
  return vault.all<{ uid: string }>(TEXTS, JSON.stringify([guid])).map(({ uid }) => uid);
}

/** Makes them part of their source, so that they are deleted as its blocks are, whatever interrupts that. */
export function takeIntoSource(vault: QueryConnection, source: { _id: number; guid: string }): void {
  vault.run(
    `UPDATE block SET datastore = ? WHERE ${IS_OF_SOURCES}`,
    source._id,
    JSON.stringify([source.guid]),
  );
  removeEmptyStore(vault);
}
