import { expect, it } from "vitest";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { tempInfrastructure } from "../../database/testing/temp-infrastructure.ts";
import { deleteEmbeddingsByGuids, markEmbeddingsStale } from "./clean-up-embeddings.ts";
import { createVec0Table } from "./semantic/vec0-table.ts";
import { writeSemanticItem } from "./semantic/write-semantic-item.ts";
import { SqliteVecProvider } from "./sqlite-vec/sqlite-vec-provider.ts";

const VAULT = "550e8400-e29b-41d4-a716-446655440000";
const DATABASE = `vault-${VAULT}-semantic.db`;

function write(connection: QueryConnection, blockId: string, dimension: number): void {
  const item = {
    item_guid: `${blockId} ${dimension}`,
    canonical_guid: blockId,
    canonical_table: "blocks",
    collection_key: "blocks.text.768",
    representation: "raw",
    content_text: null,
    content_hash: "",
    model_key: null,
  };
  const vector = new Float32Array(dimension).fill(1);
  writeSemanticItem(connection, item, { table: `sem_vec_text_${dimension}`, vector, now: 1 });
}

it("takes blocks out of all tables of vectors, in a database that has just come into being", async () => {
  const { connectionManager, migrationManager } = tempInfrastructure({}, `vault-${VAULT}`);
  const connection = new SqliteVecProvider(connectionManager).getOrCreateSemanticDb(VAULT);
  expect(await migrationManager.migrate(DATABASE, "semantic")).toMatchObject({
    success: true,
    previousVersion: 1,
  });
  createVec0Table(connection, "sem_vec_text_128", 128, "cosine");
  connection.run("CREATE TABLE sem_vec_notes (item_id INTEGER)");
  const blocks = Array.from({ length: 1200 }, (_, index) => `block ${index}`);
  connection.transaction(() => {
    for (const block of [...blocks, "kept"]) write(connection, block, 128);
    write(connection, "block 1", 768);
  });

  expect(markEmbeddingsStale(connection, blocks)).toBe(1201);
  expect(deleteEmbeddingsByGuids(connection, [])).toBe(0);
  expect(deleteEmbeddingsByGuids(connection, blocks)).toBe(1201);
  expect(connection.all("SELECT canonical_guid, embedding_state FROM semantic_items")).toEqual([
    { canonical_guid: "kept", embedding_state: "ready" },
  ]);
  expect(connection.all("SELECT item_id FROM sem_vec_text_128")).toHaveLength(1);
  expect(connection.all("SELECT item_id FROM sem_vec_text_768")).toHaveLength(0);
});
