import type { QueryConnection } from "../../../connection/query-connection.ts";
import { addMissingColumns, hasTable } from "../../../migration/table-changes.ts";
import { propertyTextOf } from "../../property-text-of.ts";
import {
  BLOCK_FULL_TEXT_TRIGGERS,
  REBUILD_BLOCK_FULL_TEXT,
  REPLACE_READING_OF_BLOCKS,
} from "../../schema/block-full-text.ts";
import { createBlockFts } from "../../schema/create-vault-schema.ts";
import { dropBlockFullText } from "../../schema/drop-block-full-text.ts";
import { readableText } from "../../schema/readable-text.ts";
import { VAULT_INDEXES } from "../../schema/vault-indexes.ts";
import { defineVaultMigration } from "../define-vault-migration.ts";
import { countRows } from "../schema-changes.ts";
import { rebuildEarlyFullText } from "./early-full-text.ts";

const TEXTS_STORED_AT_ONCE = 1000;
const WITH_METADATA = "metadata IS NOT NULL AND metadata <> 'null'";
/** Documents of projects keep their Markdown as the text of their properties, and texts made from others have none. */
const OF_IMPORTS = `datastore NOT IN (SELECT _id FROM datastore WHERE source_domain = 'project'
  OR datasource IN (SELECT _id FROM datasource WHERE name = 'Kestrune'))`;

const FIND_MESSAGE_READ_OTHERWISE = `
  SELECT 1 FROM datasource CROSS JOIN datastore ON datastore.datasource = datasource._id
  CROSS JOIN block ON block.datastore = datastore._id CROSS JOIN block_text ON block_text._id = block._id
  WHERE datasource.name = 'x-twitter' AND block_text.content IS NOT ${readableText("block")} LIMIT 1`;

export const indexBlockText = defineVaultMigration({
  version: 1,
  description: "Full-text index over blocks",
  up: (connection) => rebuildEarlyFullText(connection),
});

export const readIndexedTextFromBlocks = defineVaultMigration({
  version: 6,
  description: "The full-text index reads its text from the blocks",
  up: (connection) => rebuildEarlyFullText(connection),
});

export const indexBlockProperties = defineVaultMigration({
  version: 10,
  description: "Entity properties of blocks are searchable",
  up(connection) {
    addMissingColumns(connection, "block", ["property_text TEXT NOT NULL DEFAULT ''"]);
    // The index is built anew below, so keeping it true for each block on the way would be wasted.
    for (const trigger of BLOCK_FULL_TEXT_TRIGGERS) connection.run(`DROP TRIGGER IF EXISTS ${trigger}`);
    renewPropertyTexts(connection, WITH_METADATA);
    console.info("[VaultMigration] Rebuilding the full-text index; large vaults take 30 to 120 seconds");
    rebuildEarlyFullText(connection);
  },
  down: (connection) => rebuildEarlyFullText(connection, ["annotations_text"]),
});

export const indexReadableText = defineVaultMigration({
  version: 39,
  description: "Notes and articles are found by what one reads in them, not by their markup",
  renewsTextIndex: true,
  // The next step fills it.
  up: (connection) => createBlockFts(connection),
});

export const indexWhatPeopleSearch = defineVaultMigration({
  version: 40,
  description: "Searches find what somebody wrote, each text once",
  renewsTextIndex: true,
  up(connection) {
    dropBlockFullText(connection);
    connection.run(VAULT_INDEXES.idx_block_table_part);
    connection.run(VAULT_INDEXES.idx_block_instruction);
    renewPropertyTexts(connection, `${WITH_METADATA} AND ${OF_IMPORTS}`);
    createBlockFts(connection);
    console.info("[VaultMigration] Rebuilding the full-text index; large vaults take some minutes");
    connection.run(REBUILD_BLOCK_FULL_TEXT);
  },
});

export const readMessagesOfX = defineVaultMigration({
  version: 43,
  description: "Links in messages from X are read as where they lead",
  up(connection) {
    if (!hasTable(connection, "fts_block")) return;
    if (connection.get(FIND_MESSAGE_READ_OTHERWISE)) {
      console.info("[VaultMigration] Rebuilding the full-text index; large vaults take some minutes");
      createBlockFts(connection);
      connection.run(REBUILD_BLOCK_FULL_TEXT);
    } else {
      // Their links are read anew by the next update alone, so that the index is still true.
      for (const statement of REPLACE_READING_OF_BLOCKS) connection.run(statement);
    }
  },
});

/** Gives the blocks that pass the text which an import would store by now. */
function renewPropertyTexts(connection: QueryConnection, condition: string): void {
  const count = countRows(connection, "block", condition);
  if (count === 0) return;
  console.info(`[VaultMigration] Collecting the searchable properties of ${count} blocks`);
  const store = connection.raw.prepare("UPDATE block SET property_text = @text WHERE _id = @_id");
  for (const texts of findOutdatedTexts(connection, condition)) for (const text of texts) store.run(text);
  console.info("[VaultMigration] Searchable properties collected");
}

interface PropertyText {
  readonly _id: number;
  readonly text: string;
}

/** Some at a time: nothing can be stored while blocks are being read, and a vault has millions of them. */
function* findOutdatedTexts(connection: QueryConnection, condition: string): Generator<PropertyText[]> {
  const blocksAfter = connection.raw.prepare<[number], { _id: number; stored: string; metadata: string }>(
    `SELECT _id, property_text AS stored, metadata FROM block WHERE _id > ? AND ${condition} ORDER BY _id`,
  );
  let last = Number.MIN_SAFE_INTEGER;
  let outdated: PropertyText[];
  do {
    outdated = [];
    for (const { _id, stored, metadata } of blocksAfter.iterate(last)) {
      last = _id;
      const text = propertyTextOf(metadata);
      if (text !== stored) outdated.push({ _id, text });
      if (outdated.length === TEXTS_STORED_AT_ONCE) break;
    }
    yield outdated;
  } while (outdated.length === TEXTS_STORED_AT_ONCE);
}
