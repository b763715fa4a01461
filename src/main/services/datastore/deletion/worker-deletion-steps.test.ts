/*
 * Runs the deletion steps directly on a vault database in a temporary folder, without a worker
 * thread. Each test starts with two empty datastores, one that goes and one that has to stay, and
 * adds the rows it needs. The checks look at what is left in the tables as much as at what the
 * steps answer.
 */
import { join } from "node:path";
import { beforeEach, describe, expect, it, onTestFinished } from "vitest";
import {
  createBlockFts,
  createVaultIndexes,
  createVaultTables,
} from "../../../database/vault/schema/create-vault-schema.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import {
  deleteDatastoreBlockBatch,
  deleteDatastoreGraphFinish,
  deleteDatastoreMetadataPre,
  deleteDatastoreRow,
} from "./worker-deletion-steps.ts";

const GOING = 1;
const STAYING = 2;
let client: WorkerDbClient;

beforeEach(async () => {
  client = new WorkerDbClient({ dbPath: join(tempFolder(), "vault.db") });
  await client.connect();
  onTestFinished(() => client.close());
  createVaultTables(client.db);
  createVaultIndexes(client.db);
  createBlockFts(client.db);
  const datasource = addRow(client.db, "datasource", {});
  for (const _id of [GOING, STAYING]) addRow(client.db, "datastore", { _id, datasource });
});

function addBlock(_id: number, datastore: number): void {
  addRow(client.db, "block", { _id, datastore, container: null, root_id: null });
}

describe("a batch of deleted blocks", () => {
  // The text "10" is refused as well, since `Number.isInteger` does not convert its argument. The
  // check comes before the first statement, so the block is still there.
  it.each([0, -1, 1.5, undefined, "10"])("is never of the size %s", (size) => {
    addBlock(1, GOING);
    expect(() => deleteDatastoreBlockBatch(client, GOING, size as number)).toThrow(
      `deleteDatastoreBlockBatch: batchSize must be a positive integer (got ${size})`,
    );
    expect(client.db.all("SELECT _id FROM block")).toHaveLength(1);
  });

  it("takes back what only its blocks bear out", () => {
    for (const id of [1, 2, 3]) addBlock(id, GOING);
    addBlock(4, STAYING);
    const anna = { id: "anna" };
    addRow(client.db, "canonical_entity", anna);
    // The second argument is the block that an assertion comes from, the rest are the blocks that
    // bear it out. The two have different effects: an assertion is deleted with its source block,
    // but merely retracted when its evidence goes.
    const assert = (id: string, source_block_id: number, ...evidence: number[]) => {
      const entities = { subject_entity_id: anna.id, object_entity_id: anna.id };
      addRow(client.db, "relation_assertion", { id, source_block_id, status: "active", ...entities });
      for (const block_id of evidence)
        addRow(client.db, "assertion_evidence", { assertion_id: id, block_id, evidence_kind: "mention" });
    };
    assert("from a deleted block", 1, 1, 4);
    assert("borne out elsewhere too", 4, 1, 4);
    assert("borne out by this batch alone", 5, 2);
    assert("borne out by a later batch", 6, 2, 3);
    assert("never borne out", 7);

    // The highest ids go first: blocks 3 and 2, then 1, then none. The first batch retracts
    // assertions 5 and 6, whose evidence lies wholly in the datastore that goes. The second
    // deletes assertion 1 with its source block, while 4 stays active because block 4 still bears
    // it out.
    expect(deleteDatastoreBlockBatch(client, GOING, 2)).toBe(2);
    expect(deleteDatastoreBlockBatch(client, GOING, 2)).toBe(1);
    expect(deleteDatastoreBlockBatch(client, GOING, 2)).toBe(0);
    // Just one is left for this step: the assertion without any evidence, which no batch could
    // reach through its blocks. The two retracted earlier are not active any more and do not count
    // again.
    expect(deleteDatastoreGraphFinish(client)).toEqual({ retracted: 1 });
    expect(client.db.all("SELECT id, status FROM relation_assertion ORDER BY source_block_id")).toEqual([
      { id: "borne out elsewhere too", status: "active" },
      { id: "borne out by this batch alone", status: "retracted" },
      { id: "borne out by a later batch", status: "retracted" },
      { id: "never borne out", status: "retracted" },
    ]);
    // Block 4 was evidence twice. The row that remains belongs to the active assertion; the other
    // went with the deleted one.
    expect(client.db.all("SELECT block_id FROM assertion_evidence")).toEqual([{ block_id: 4 }]);
    // The batches switch foreign keys off for their transaction, so this makes sure that they are
    // on again.
    expect(client.raw.pragma("foreign_keys", { simple: true })).toBe(1);
  });

  it("needs no relations in the vault", () => {
    addBlock(1, GOING);
    for (const table of ["assertion_evidence", "relation_assertion"]) client.db.run(`DROP TABLE ${table}`);
    expect(deleteDatastoreBlockBatch(client, GOING, 5)).toBe(1);
    expect(deleteDatastoreGraphFinish(client)).toEqual({ retracted: 0 });
  });
});

it("keeps the row of a datastore that got new blocks meanwhile, so that they are found", () => {
  addBlock(1, GOING);
  // The error comes before anything is removed, so the same call succeeds once the block is gone.
  expect(() => deleteDatastoreRow(client, GOING)).toThrow("New blocks were added");
  deleteDatastoreBlockBatch(client, GOING, 5);
  deleteDatastoreRow(client, GOING);
  expect(client.db.all("SELECT _id FROM datastore")).toEqual([{ _id: STAYING }]);
});

it("leaves no quality report of a datastore, which would name its entries", () => {
  for (const { guid } of client.db.all<{ guid: string }>("SELECT guid FROM datastore")) {
    addRow(client.db, "import_quality", { datastore_guid: guid });
  }
  deleteDatastoreRow(client, GOING);
  // Compares with the datastores that are left, so it would fail if both reports went or both
  // stayed.
  expect(client.db.all("SELECT datastore_guid FROM import_quality")).toEqual(
    client.db.all("SELECT guid AS datastore_guid FROM datastore"),
  );
});

it("takes the schedules of the datastore away, however they name it, and reads past damaged ones", () => {
  // The first two match by number or by guid, the third by neither. `{` is not valid JSON and null
  // has no validity at all, so for both the condition yields null and the row stays;
  // `json_extract` on its own would raise an error for `{`.
  const schedules = {
    "by number": `{"datastore":${GOING}}`,
    "by guid": '{"datastoreId":"letters"}',
    "another one's": `{"datastore":${STAYING},"datastoreId":"notes"}`,
    damaged: "{",
    empty: null,
  };
  client.db.run("PRAGMA foreign_keys = OFF");
  for (const [name, metadata] of Object.entries(schedules)) addRow(client.db, "schedule", { name, metadata });
  // The step also has to work in a vault that lacks this table.
  client.db.run("DROP TABLE project_member");

  deleteDatastoreMetadataPre(client, GOING, "letters");
  expect(client.db.all("SELECT name FROM schedule")).toEqual([
    { name: "another one's" },
    { name: "damaged" },
    { name: "empty" },
  ]);
});
