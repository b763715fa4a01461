import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { DERIVED_DATASTORES, DERIVED_FROM, SOURCE_GUID, TEXT_DOCUMENT } from "./derived-datasource.ts";
import { removeEmptyStore } from "./separate-closed-texts.ts";

/** Whole datastores, or one document of a project by the number of its root. */
export interface TextOrigin {
  readonly guids: readonly string[];
  readonly documentId?: number | undefined;
  /** Only texts with a higher number. */
  readonly after?: number;
}

export interface DerivedText {
  readonly id: number;
  readonly uid: string;
}

const OF_SOURCES = `
  SELECT _id AS id, source_uid AS uid, ${DERIVED_FROM} AS origin, ${TEXT_DOCUMENT} AS document
  FROM block INDEXED BY idx_block_datastore
  WHERE datastore IN (${DERIVED_DATASTORES}) AND ${SOURCE_GUID} IN (SELECT value FROM json_each(@guids))
    AND _id > @after`;

// Earlier versions have kept texts that tell only their paragraph, or the text that they were made of.
const OF_DOCUMENT = `
  WITH RECURSIVE text AS MATERIALIZED (${OF_SOURCES}), found(id) AS (
    SELECT id FROM text WHERE document = (SELECT source_uid FROM block WHERE _id = @documentId)
      OR origin IN (SELECT _id FROM block WHERE root_id = @documentId)
    UNION SELECT text.id FROM found JOIN text ON text.origin = found.id
  )
  SELECT id, uid FROM text WHERE id IN (SELECT id FROM found)`;

/** Finds all summaries and translations that go back to it, as a query with its values. */
export function findTexts({ guids, documentId, after = 0 }: TextOrigin): [sql: string, values: object] {
  const values = { guids: JSON.stringify(guids), after };
  return documentId === undefined ? [OF_SOURCES, values] : [OF_DOCUMENT, { ...values, documentId }];
}

/** Makes texts part of what they go back to, so that they are deleted as its blocks are, whatever interrupts that. */
export function takeTextsAlong(
  vault: QueryConnection,
  texts: readonly DerivedText[],
  { datastoreId, documentId = null }: { readonly datastoreId: number; readonly documentId?: number | null },
): void {
  vault.run(
    `UPDATE block SET datastore = ?, container = ?, root_id = ?
     WHERE _id IN (SELECT value FROM json_each(?))`,
    datastoreId,
    documentId,
    documentId,
    JSON.stringify(texts.map(({ id }) => id)),
  );
  removeEmptyStore(vault);
}
