import { DERIVED_DATASOURCE } from "../../../../../shared/augmentation/derived-sources.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { DATASTORES_OPEN_TO_AI, OPEN_TO_AI } from "../../../database/vault/schema/open-to-ai.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { SOURCE_GUID } from "./derived-datasource.ts";
import { nameAllSources, nameSources } from "./name-sources.ts";
import { CLOSED_TEXTS, ensureAugmentationDatastore } from "./write-augmentation-blocks.ts";

interface MisplacedText {
  readonly id: number;
  readonly isOpen: 0 | 1;
}

// Where the source is gone, the text stays with those it has been with.
const MISPLACED_TEXTS = `
  WITH store AS MATERIALIZED (
    SELECT datastore._id, datastore.name = ? AS is_for_closed, ${OPEN_TO_AI} AS is_open
    FROM datastore JOIN datasource ON datasource._id = datastore.datasource
    WHERE datasource.name = ? AND datastore.status <> 'deleting'
  )
  SELECT block._id AS id, source._id IN (${DATASTORES_OPEN_TO_AI} AND datastore.status <> 'deleting') AS isOpen
  FROM store CROSS JOIN block INDEXED BY idx_block_datastore ON block.datastore = store._id
    CROSS JOIN datastore AS source ON source.guid = ${SOURCE_GUID}
  WHERE iif(isOpen, is_for_closed, store.is_open)`;

const REMOVE_EMPTY_STORE = `
  DELETE FROM datastore WHERE name = ? AND datasource = (SELECT _id FROM datasource WHERE name = ?)
    AND NOT EXISTS (SELECT 1 FROM block WHERE block.datastore = datastore._id)`;

/**
 * Who may not read a source may not read either what was derived from it. As rights go by datastore, such texts have one of
 * their own. Runs within the transaction that changes the rights.
 */
export function separateClosedTexts(vault: QueryConnection): void {
  nameSources(vault);
  const texts = Map.groupBy(findMisplacedTexts(vault), ({ isOpen }) => isOpen);
  if (texts.size === 0) return;
  for (const [isOpen, moved] of texts) moveTexts(vault, moved, isOpen ? undefined : CLOSED_TEXTS);
  removeEmptyStore(vault);
}

export function removeEmptyStore(vault: QueryConnection): void {
  vault.run(REMOVE_EMPTY_STORE, CLOSED_TEXTS.name, DERIVED_DATASOURCE);
}

/** Earlier versions have left them with the others. Answers whether there were any. */
export async function separateTextsClosedBefore(connect: () => QueryConnection): Promise<boolean> {
  await nameAllSources(connect);
  if (findMisplacedTexts(connect()).length === 0) return false;
  await writeWithoutStalling(connect, separateClosedTexts);
  return true;
}

function findMisplacedTexts(vault: QueryConnection): MisplacedText[] {
  return vault.all<MisplacedText>(MISPLACED_TEXTS, CLOSED_TEXTS.name, DERIVED_DATASOURCE);
}

export function moveTexts(
  vault: QueryConnection,
  texts: readonly Pick<MisplacedText, "id">[],
  target?: typeof CLOSED_TEXTS,
): void {
  const { datasourceId, datastoreId } = ensureAugmentationDatastore(vault, target);
  // The user may have opened it.
  if (target) vault.run("UPDATE datastore SET ai_access = 'denied' WHERE _id = ?", datastoreId);
  const ids = JSON.stringify(texts.map(({ id }) => id));
  // Collections find them by their names, which no other source has.
  vault.run(
    `UPDATE vault_collection_item SET datastore_id = NULL WHERE block_source_uid IN (
       SELECT source_uid FROM block WHERE _id IN (SELECT value FROM json_each(?)))`,
    ids,
  );
  vault.run("UPDATE block SET datastore = ? WHERE _id IN (SELECT value FROM json_each(?))", datastoreId, ids);
  // What is made of their texts is made anew.
  vault.run("UPDATE datastore SET mtime = ? WHERE datasource = ?", Date.now(), datasourceId);
}
