import { DERIVED_DATASOURCE } from "../../../../../shared/augmentation/derived-sources.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { DERIVED_FROM } from "../../augmentation/texts/derived-datasource.ts";
import { READS_FOR_AI } from "../../reading-scope/reading-scope.ts";
import { findHiddenDatastores } from "../../reading-scope/visible-datastores.ts";

const DERIVED_DATASTORES = `
  SELECT datastore._id, guid FROM datastore JOIN datasource ON datasource._id = datastore.datasource
  WHERE datasource.name = @datasource`;

// A summary may have been translated in its turn: all that a text goes back to has to be open.
const SENDABLE_TEXTS = `
  WITH RECURSIVE derived AS MATERIALIZED (${DERIVED_DATASTORES}),
  origin(uid, block_id) AS (
    SELECT source_uid, ${DERIVED_FROM} FROM block INDEXED BY idx_block_source_uid
    WHERE source_uid IN (SELECT value FROM json_each(@sourceUids))
      AND datastore IN (SELECT _id FROM derived WHERE guid = @datastoreGuid)
    UNION
    SELECT uid, ${DERIVED_FROM} FROM origin JOIN block ON block._id = block_id
    WHERE block.datastore IN (SELECT _id FROM derived)
  )
  SELECT uid FROM origin LEFT JOIN block ON block._id = block_id
  GROUP BY uid
  HAVING min(block._id IS NOT NULL AND block.datastore NOT IN (SELECT value FROM json_each(@hidden)))`;

/** By GUID. */
export function listDerivedDatastores(vault: QueryConnection): string[] {
  const parameters = { datasource: DERIVED_DATASOURCE };
  return vault.all<{ guid: string }>(DERIVED_DATASTORES, parameters).map(({ guid }) => guid);
}

/**
 * Those of a datastore's texts that services on the internet may read. What a text was derived from can be closed to the
 * AI since then, or gone.
 */
export function selectSendableTexts<Text extends { readonly canonicalGuid: string }>(
  vault: QueryConnection,
  datastoreGuid: string,
  texts: readonly Text[],
): readonly Text[] {
  if (!listDerivedDatastores(vault).includes(datastoreGuid)) return texts;
  const rows = vault.all<{ uid: string }>(SENDABLE_TEXTS, {
    datasource: DERIVED_DATASOURCE,
    datastoreGuid,
    sourceUids: JSON.stringify(texts.map(({ canonicalGuid }) => canonicalGuid)),
    hidden: JSON.stringify([...findHiddenDatastores(vault.raw, READS_FOR_AI)]),
  });
  const sendable = new Set(rows.map(({ uid }) => uid));
  return texts.filter(({ canonicalGuid }) => sendable.has(canonicalGuid));
}
