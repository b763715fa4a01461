import { open } from "node:fs/promises";
import Database from "better-sqlite3";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { setUpConnection } from "../../../database/connection/set-up-connection.ts";
import { REBUILD_BLOCK_FULL_TEXT } from "../../../database/vault/schema/block-full-text.ts";
import {
  createBlockFts,
  createVaultIndexes,
  createVaultViews,
} from "../../../database/vault/schema/create-vault-schema.ts";

/** Gives a database that holds its blocks what makes them quick to find. Takes long, so it is to be called in a thread. */
export async function completeVaultDatabase(path: string): Promise<void> {
  const raw = new Database(path);
  try {
    raw.pragma("journal_mode = MEMORY");
    raw.pragma("synchronous = OFF");
    const connection = new QueryConnection(raw);
    createVaultIndexes(connection);
    createVaultViews(connection);
    createBlockFts(connection);
    connection.run(REBUILD_BLOCK_FULL_TEXT);
    setUpConnection(raw);
  } finally {
    raw.close();
  }
  await flushFile(path);
}

/** Until then, what was written may be in the system's memory only. */
export async function flushFile(path: string): Promise<void> {
  const file = await open(path, "r+");
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}
