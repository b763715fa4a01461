import * as sqliteVec from "sqlite-vec";
import { z } from "zod";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { ensureSemanticSchema } from "../../../database/schemas/semantic/create-semantic-schema.ts";
import { createVaultSwitchHistory } from "../../../database/schemas/semantic/semantic-migrations.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { listVec0Tables } from "../../vectors/semantic/vec0-table.ts";

const ParamsSchema = z.object({
  vaultId: z.string(),
  fromModelKey: z.string(),
  toModelKey: z.string(),
  collectionKey: z.string(),
  startedAt: z.number(),
});
export type ArchiveParams = z.infer<typeof ParamsSchema>;

export interface ArchivedEmbeddings {
  /** The row that tells of the change. */
  readonly historyId: number;
  readonly archivedCount: number;
  readonly deletedVectorCount: number;
}

const OF_READY_ITEMS = "SELECT id FROM semantic_items WHERE collection_key = ? AND embedding_state = 'ready'";

/** Gives a collection to another model, without the vectors of the last one. All of it is done or nothing. */
export async function archiveEmbeddings(
  { db }: WorkerDbClient,
  params: unknown,
): Promise<ArchivedEmbeddings> {
  const change = ParamsSchema.parse(params);
  sqliteVec.load(db.raw);
  // Workers make the file as well, and know nothing of the table of changes.
  ensureSemanticSchema(db);
  await createVaultSwitchHistory.up(db);
  return db.transaction(() => {
    const { vaultId, fromModelKey, toModelKey, collectionKey, startedAt } = change;
    const { lastInsertRowid } = db.run(
      `INSERT INTO vault_switch_history (vault_id, from_model_key, to_model_key, state, started_at)
        VALUES (?, ?, ?, 'in-progress', ?)`,
      vaultId,
      fromModelKey,
      toModelKey,
      startedAt,
    );
    const deletedVectorCount = deleteVectors(db, collectionKey);
    const now = Date.now();
    const { changes: archivedCount } = db.run(
      `UPDATE semantic_items SET embedding_state = 'archived-other-model', model_key = ?, updated_at = ?
        WHERE collection_key = ? AND embedding_state = 'ready'`,
      fromModelKey,
      now,
      collectionKey,
    );
    db.run(
      "UPDATE semantic_collections SET model_key = ?, updated_at = ? WHERE key = ?",
      toModelKey,
      now,
      collectionKey,
    );
    return { historyId: Number(lastInsertRowid), archivedCount, deletedVectorCount };
  });
}

export function completeSwitchHistory({ db }: WorkerDbClient, params: unknown): void {
  const { historyId } = z.object({ historyId: z.int() }).parse(params);
  db.run(
    "UPDATE vault_switch_history SET state = 'completed', completed_at = ? WHERE id = ?",
    Date.now(),
    historyId,
  );
}

function deleteVectors(db: QueryConnection, collectionKey: string): number {
  if (!db.get(`${OF_READY_ITEMS} LIMIT 1`, collectionKey)) return 0;
  return listVec0Tables(db)
    .map(
      (table) => db.run(`DELETE FROM ${table} WHERE item_id IN (${OF_READY_ITEMS})`, collectionKey).changes,
    )
    .reduce((total, changes) => total + changes, 0);
}
