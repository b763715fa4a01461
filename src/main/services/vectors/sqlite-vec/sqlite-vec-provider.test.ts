import { beforeEach, describe, expect, it, vi } from "vitest";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addRow } from "../../../database/testing/add-row.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import type { VectorRecord } from "../vector-record.ts";
import { SqliteVecProvider } from "./sqlite-vec-provider.ts";

const ID = "550e8400-e29b-41d4-a716-446655440000";
const BLOCKS = `v-${ID}-blocks`;

let provider: SqliteVecProvider;
let semantic: QueryConnection;

beforeEach(() => {
  const { connectionManager } = tempInfrastructure({}, `vault-${ID}`);
  provider = new SqliteVecProvider(connectionManager);
  semantic = provider.getOrCreateSemanticDb(ID);
});

/** Points along one of the first axes. */
function vector(axis: number, length = 128): number[] {
  return Array.from({ length }, (_, index) => (index === axis ? 1 : 0));
}

function record(id: string, embedding: number[], blockId = `block ${id}`): VectorRecord {
  return { id, embedding, document: `text ${id}`, metadata: { blockId, vaultId: ID } };
}

async function search(embedding: number[], nResults = 10) {
  return (await provider.query(BLOCKS, { vaultId: ID, embedding, nResults })).map(({ id }) => id);
}

const small = {
  metadata: { collectionType: "blocks", embeddingDimension: 128, embeddingModel: "openai:small" },
};

describe("A registered collection", () => {
  beforeEach(() => provider.ensureCollection(BLOCKS, small));

  it("finds the nearest vectors, but none that awaits its deletion", async () => {
    await provider.upsert(BLOCKS, [record("a", vector(0)), record("b", vector(1)), record("c", vector(0))]);
    semantic.run("UPDATE semantic_items SET embedding_state = 'stale' WHERE item_guid = 'c'");
    expect(await provider.query(BLOCKS, { vaultId: ID, embedding: vector(0), nResults: 3 })).toEqual([
      { id: "a", score: 1, document: "text a", metadata: { blockId: "block a", vaultId: ID } },
      { id: "b", score: 0.5, document: "text b", metadata: { blockId: "block b", vaultId: ID } },
    ]);
    expect(await search(vector(0), 2)).toEqual(["a"]);
  });

  it("replaces the text and the vector of a record, and keeps what it stands for", async () => {
    await provider.upsert(BLOCKS, [record("a", vector(0), "first")]);
    semantic.run("UPDATE semantic_items SET embedding_state = 'stale', created_at = 1");
    await provider.upsert(BLOCKS, [{ ...record("a", vector(1), "second"), document: "new" }]);
    expect(semantic.all("SELECT * FROM semantic_items")).toMatchObject([
      {
        canonical_guid: "first",
        content_text: "new",
        content_hash: "11507a0e2f5e69d5",
        embedding_state: "ready",
        model_key: "openai:small",
        created_at: 1,
      },
    ]);
    expect(semantic.all("SELECT item_id FROM sem_vec_text_128")).toHaveLength(1);
  });

  it("writes whole batches only", async () => {
    const batch = [record("a", vector(0)), record("b", vector(0, 127))];
    await expect(provider.upsert(BLOCKS, batch)).rejects.toThrow("127 values instead of 128");
    expect(await search(vector(0))).toEqual([]);
  });

  it("loses its records one by one, or all with their table", async () => {
    await provider.upsert(BLOCKS, [record("a", vector(0)), record("b", vector(1))]);
    await provider.delete(BLOCKS, ["a", "unknown"]);
    expect(await search(vector(0))).toEqual(["b"]);
    await provider.deleteCollection(BLOCKS);
    expect(semantic.all("SELECT 1 FROM semantic_items")).toEqual([]);
    expect(semantic.get("SELECT 1 FROM sqlite_master WHERE name = 'sem_vec_text_128'")).toBeUndefined();
    expect(semantic.get("SELECT 1 FROM sqlite_master WHERE name = 'sem_vec_text_768'")).toBeDefined();
  });
});

it("finds what workers wrote under their own names", async () => {
  expect(await search(vector(0, 768))).toEqual([]);
  const item = { id: 1, item_guid: "a", collection_key: "blocks.text.768", embedding_state: "ready" };
  addRow(semantic, "semantic_items", item);
  const blob = Buffer.from(Float32Array.from(vector(0, 768)).buffer);
  semantic.run("INSERT INTO sem_vec_text_768 (item_id, embedding) VALUES (?, ?)", 1n, blob);
  expect(await search(vector(0, 768))).toEqual(["a"]);
  // Records of its own need a collection of that name.
  await expect(provider.upsert(BLOCKS, [record("b", vector(0, 768))])).rejects.toThrow("FOREIGN KEY");
});

it.each([
  [{ embeddingDimension: 700 }, "cosine", "Invalid dimension: 700"],
  [{ collectionType: "smell", embeddingDimension: 700 }, "cosine", "Invalid modality: smell"],
  [{}, "dotproduct", "Invalid distance metric: dotproduct"],
] as const)("registers no collection of %o and %s", async (metadata, space, message) => {
  const options = { metadata, configuration: { hnsw: { space } } };
  await expect(provider.ensureCollection(BLOCKS, options)).rejects.toThrow(message);
  expect(semantic.all("SELECT key FROM semantic_collections")).toEqual([{ key: "blocks.text.768" }]);
});

it("says what it can't do", async () => {
  await expect(provider.getCollection(BLOCKS)).rejects.toMatchObject({ code: "NOT_IMPLEMENTED" });
  await expect(provider.deleteByBlockIds(BLOCKS, ["a"])).rejects.toThrow(
    "sqlite-vec.deleteByBlockIds not implemented",
  );
  expect(await provider.deleteByBlockIds(BLOCKS, [])).toBe(0);
  expect(await provider.optimize(BLOCKS)).toBeNull();
  await expect(provider.delete("blocks.text.768", ["a"])).rejects.toMatchObject({
    code: "INVALID_COLLECTION",
  });
  await expect(provider.delete(`v-${ID}-resources`, ["a"])).rejects.toMatchObject({
    code: "COLLECTION_NOT_FOUND",
  });
});

it("writes long lists in batches, in order", async () => {
  await provider.ensureCollection(BLOCKS, small);
  const transaction = vi.spyOn(semantic, "transaction");
  await provider.upsert(
    BLOCKS,
    Array.from({ length: 1200 }, (_, index) => record(`${index}`, vector(index % 128))),
  );
  expect(transaction).toHaveBeenCalledTimes(3);
  expect(semantic.get("SELECT count(*) AS items FROM semantic_items")).toEqual({ items: 1200 });
});
