import { join } from "node:path";
import { onTestFinished } from "vitest";
import {
  createBlockFts,
  createVaultIndexes,
  createVaultTables,
} from "../../../../database/vault/schema/create-vault-schema.ts";
import { addRow } from "../../../../database/vault/testing/temp-vault.ts";
import { WorkerDbClient } from "../../../../database/worker/worker-db-client.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { TempDatabase } from "../../framework/temp-database.ts";
import type { WriteBlockRow } from "../../framework/write-block-row.ts";

export const DATASTORE = 1;

/** A vault with one empty datastore, gone after the test. */
export async function openTempVault(): Promise<WorkerDbClient> {
  const client = new WorkerDbClient({ dbPath: join(tempFolder(), "vault.db") });
  await client.connect();
  onTestFinished(() => client.close());
  createVaultTables(client.db);
  createVaultIndexes(client.db);
  createBlockFts(client.db);
  addRow(client.db, "datastore", { _id: DATASTORE, datasource: addRow(client.db, "datasource", {}) });
  return client;
}

export async function openTempDatabase(): Promise<TempDatabase> {
  const database = new TempDatabase({ importId: "import", dbPath: join(tempFolder(), "import.sqlite") });
  await database.initialize();
  onTestFinished(() => database.close());
  return database;
}

/** A new block, named and written by its path: "a/b" is the child of "a". */
export function blockAt(path: string, values: Partial<WriteBlockRow> = {}): WriteBlockRow {
  const ancestors = path.split("/");
  const sourceUid = ancestors.pop()!;
  return {
    id: 0,
    source_uid: sourceUid,
    content: `Text of ${sourceUid}`,
    ctime: 1,
    mtime: 1,
    sequence: 1,
    structure_type: "sequence",
    is_boundary: false,
    is_entry: false,
    annotations_text: "",
    annotations_blocks: "[]",
    annotations_marks: "[]",
    additional_dates: "{}",
    metadata: "{}",
    diff_type: "added",
    changes: [],
    container: ancestors.at(-1) ?? null,
    id_path: ancestors,
    level: ancestors.length + 1,
    ...values,
  };
}

/** The same for a block that the vault has: to be changed in these properties, or deleted. */
export function storedBlockAt(
  client: WorkerDbClient,
  path: string,
  values: Partial<WriteBlockRow> & Pick<WriteBlockRow, "diff_type">,
): WriteBlockRow {
  const block = blockAt(path, values);
  const stored = client.db.get<{ _id: number; root_id: number | null }>(
    "SELECT _id, root_id FROM block WHERE source_uid = ?",
    block.source_uid,
  )!;
  return { ...block, block_primary_key: stored._id, block_root_id: stored.root_id ?? undefined };
}
