import type { QueryConnection } from "../../../connection/query-connection.ts";
import { addMissingColumns } from "../../../migration/table-changes.ts";
import { flattenEntityProperties } from "../../flatten-entity-properties.ts";
import { BLOCK_FULL_TEXT_TRIGGERS, REBUILD_BLOCK_FULL_TEXT } from "../../schema/block-full-text.ts";
import { createBlockFts } from "../../schema/create-vault-schema.ts";
import { defineVaultMigration } from "../define-vault-migration.ts";
import { countRows } from "../schema-changes.ts";
import { rebuildEarlyFullText } from "./early-full-text.ts";

const PAGE_SIZE = 1000;
const WITH_METADATA = "metadata IS NOT NULL AND metadata <> 'null'";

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
    fillPropertyText(connection);
    console.info("[VaultMigration] Rebuilding the full-text index; large vaults take 30 to 120 seconds");
    rebuildEarlyFullText(connection);
  },
  down: (connection) => rebuildEarlyFullText(connection, ["annotations_text"]),
});

export const indexReadableText = defineVaultMigration({
  version: 39,
  description: "Notes and articles are found by what one reads in them, not by their markup",
  renewsTextIndex: true,
  up(connection) {
    createBlockFts(connection);
    connection.run(REBUILD_BLOCK_FULL_TEXT);
  },
});

function fillPropertyText(connection: QueryConnection): void {
  const count = countRows(connection, "block", WITH_METADATA);
  if (count === 0) return;
  console.info(`[VaultMigration] Collecting the searchable properties of ${count} blocks`);
  const page = connection.raw.prepare<[number], { _id: number; metadata: string }>(
    `SELECT _id, metadata FROM block WHERE _id > ? AND ${WITH_METADATA} ORDER BY _id LIMIT ${PAGE_SIZE}`,
  );
  const store = connection.raw.prepare("UPDATE block SET property_text = ? WHERE _id = ?");
  let blocks = page.all(Number.MIN_SAFE_INTEGER);
  while (blocks.length > 0) {
    for (const { _id, metadata } of blocks) {
      const text = propertyTextOf(metadata);
      if (text) store.run(text, _id);
    }
    blocks = page.all(blocks.at(-1)!._id);
  }
  console.info("[VaultMigration] Searchable properties collected");
}

function propertyTextOf(metadata: string): string {
  try {
    const properties: unknown = JSON.parse(metadata)?.entity?.properties;
    const isRecord = typeof properties === "object" && !Array.isArray(properties);
    return isRecord ? flattenEntityProperties(properties) : "";
  } catch {
    // Such a block is found by its content only.
    return "";
  }
}
