import type { QueryConnection } from "../../../connection/query-connection.ts";
import { BLOCK_ENTRY_TRIGGERS, blockEntry, FILL_BLOCK_ENTRIES } from "../../schema/block-entry.ts";
import { createTable } from "../../schema/create-vault-schema.ts";
import { VAULT_INDEXES } from "../../schema/vault-indexes.ts";

/** Makes the table that tells the entry of each block anew, and adds the index of their times. */
export function nameEntriesOfBlocks(connection: QueryConnection): void {
  connection.run("DROP TABLE IF EXISTS block_entry");
  // The index is much quicker to build once all rows are there.
  createTable(connection, { ...blockEntry, indexes: {} });
  connection.run(FILL_BLOCK_ENTRIES);
  createTable(connection, blockEntry);
  for (const trigger of BLOCK_ENTRY_TRIGGERS) connection.run(trigger);
  connection.run(VAULT_INDEXES.idx_block_id_ctime);
}
