import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { DERIVED_DATASTORES, SOURCE_GUID } from "./derived-datasource.ts";
import { nameSources } from "./name-sources.ts";
import { removeEmptyStore } from "./separate-closed-texts.ts";

interface TextOfSource {
  readonly uid: string;
  /** Where it lies. */
  readonly datastoreGuid: string;
}

const IS_OF_SOURCES = `
  datastore IN (${DERIVED_DATASTORES}) AND ${SOURCE_GUID} IN (SELECT value FROM json_each(?))`;

export const COUNT_TEXTS_OF_SOURCES = `
  SELECT count(*) AS count FROM block INDEXED BY idx_block_datastore WHERE ${IS_OF_SOURCES}`;

const TEXTS = `
  SELECT source_uid AS uid, (SELECT guid FROM datastore WHERE _id = block.datastore) AS datastoreGuid
  FROM block INDEXED BY idx_block_datastore WHERE ${IS_OF_SOURCES}`;

/** All summaries and translations that go back to a source. Runs within a transaction. */
export function listTextsOfSource(vault: QueryConnection, guid: string): TextOfSource[] {
  nameSources(vault);
  return vault.all<TextOfSource>(TEXTS, JSON.stringify([guid]));
}

/** Before the texts go: nothing else tells which vectors are theirs. */
export async function removeVectorsOfTexts(
  texts: readonly TextOfSource[],
  remove: (datastoreGuid: string, blockGuids: readonly string[]) => Promise<void>,
): Promise<void> {
  for (const [guid, own] of Map.groupBy(texts, ({ datastoreGuid }) => datastoreGuid)) {
    await remove(
      guid,
      own.map(({ uid }) => uid),
    );
  }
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
