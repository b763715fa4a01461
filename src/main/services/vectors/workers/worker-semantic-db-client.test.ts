import { join } from "node:path";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { shortContentHash } from "../semantic/short-content-hash.ts";
import type { SemanticVectorRecord } from "./semantic-vector-record.ts";
import { WorkerSemanticDbClient } from "./worker-semantic-db-client.ts";

const KEY = "blocks.text.768";
const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };

let client: WorkerSemanticDbClient;

beforeEach(() => {
  client = new WorkerSemanticDbClient(join(tempFolder(), "semantic.db"), logger);
  client.connect();
  onTestFinished(() => client.close());
});

function record(itemGuid: string, more: Partial<SemanticVectorRecord> = {}): SemanticVectorRecord {
  return {
    itemGuid,
    canonicalGuid: `block ${itemGuid}`,
    canonicalTable: "blocks",
    collectionKey: KEY,
    representation: "composed",
    contentText: `text ${itemGuid}`,
    embedding: Array(768).fill(0.5),
    ...more,
  };
}

const items = () =>
  client.connection.all(
    `SELECT item_guid AS id, content_hash AS hash, model_key AS model, canonical_guid AS block,
            json_extract(vec_to_json(embedding), '$[0]') AS start
     FROM semantic_items LEFT JOIN sem_vec_text_768 ON item_id = id ORDER BY item_guid`,
  );

const modelOf = (key: string) => client.getCollectionInfo(key)?.model_key;

it("binds a collection to the first model that writes, and refuses others", () => {
  expect(client.batchUpsert([record("a")])).toEqual({ upsertedCount: 1, failedCount: 0 });
  expect(modelOf(KEY)).toBeNull();
  client.batchUpsert([record("b")], "openai:small");
  client.batchUpsert([record("c")]);
  expect(items()).toMatchObject([{ model: null }, { model: "openai:small" }, { model: "openai:small" }]);
  client.connection.run(
    `INSERT INTO semantic_collections SELECT 'notes.text.768', modality, representation, 'default', embedding_dim,
       distance_metric, 1, 0, 0 FROM semantic_collections`,
  );
  const both = [record("d", { collectionKey: "notes.text.768" }), record("e")];
  expect(() => client.batchUpsert(both, "gemini:one")).toThrow(
    `MODEL_KEY_MISMATCH: caller modelKey='gemini:one' but collection '${KEY}' has active model_key='openai:small'. Refusing to upsert.`,
  );
  expect(items()).toHaveLength(4);
  expect([modelOf(KEY), modelOf("notes.text.768")]).toEqual(["openai:small", "default"]);
});

it("leaves a record that fails as it was, and writes the others", () => {
  client.batchUpsert([record("a")]);
  const batch = [
    record("a", { contentText: "new", embedding: Array(767).fill(1) }),
    record("b", { embedding: undefined as never }),
    record("c"),
    record("d", { collectionKey: "unknown" }),
    record("e", { embedding: Array(768).fill(0) }),
  ];
  expect(client.batchUpsert(batch)).toEqual({ upsertedCount: 1, failedCount: 4 });
  expect(items()).toMatchObject([
    { id: "a", hash: shortContentHash("text a"), start: 0.5 },
    { id: "c", start: 0.5 },
  ]);

  // The item is written before its vector.
  client.connection.run("DROP TABLE sem_vec_text_768");
  expect(client.batchUpsert([record("a", { contentText: "new" }), record("e")])).toMatchObject({
    failedCount: 2,
  });
  expect(client.connection.all("SELECT content_text, content_hash FROM semantic_items")).toEqual([
    { content_text: null, content_hash: shortContentHash("text a") },
    { content_text: null, content_hash: shortContentHash("text c") },
  ]);
});

it("replaces text and vector, and goes on after it was closed", () => {
  client.batchUpsert([record("a")]);
  expect(() => client.connect()).toThrow("Client already connected");
  client.close();
  expect(() => client.batchUpsert([])).toThrow("Client not connected");
  expect(() => client.raw).toThrow("Call connect() first.");
  client.connect();
  const update = { contentText: null, canonicalGuid: "other", embedding: Array(768).fill(0.25) };
  client.batchUpsert([record("a", update)]);
  expect(items()).toMatchObject([{ hash: shortContentHash(null), block: "block a", start: 0.25 }]);
});
