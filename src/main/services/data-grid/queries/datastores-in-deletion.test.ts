/*
 * Checks that a datastore marked as being deleted is already gone for readers. Each request is
 * asked four times of a fresh vault: before, while the status is "deleting", after the status is
 * set back, and after the row is deleted. The second answer has to equal the fourth and differ
 * from the first, and the third has to equal the first.
 */
import { expect, it } from "vitest";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { VAULT_QUERIES, type VaultQueryName } from "../reader/vault-queries.ts";

/**
 * The limit of 50 holds all six blocks of the vault. The other requests spread this object and
 * override parts of it.
 */
const ALL = { entity: "blocks", filters: [], sorts: [], pagination: { limit: 50, offset: 0 } };
const NEEDLES = { field: "content", operator: "contains", value: "needle" };
/**
 * The doomed datastore is the second one added and so has the id 2.
 */
const OF_DOOMED = { field: "datastoreId", operator: "eq", value: 2 };
const ENTRIES = { field: "isEntry", operator: "eq", value: true };
const TOP = { parentIds: [null], scopeKind: "top-level" };
/** A document of the datastore that is deleted. */
const DOCUMENT = { rootId: "3", targetBlockId: "3", blockId: "4" };

/** What the window asks of blocks. */
const REQUESTS: readonly [VaultQueryName, object][] = [
  ["blocks", ALL],
  ["blocks", { ...ALL, sorts: [{ field: "content", direction: "asc" }] }],
  ["blocks", { ...ALL, pagination: { limit: 2, offset: 2 } }],
  ["blocks", { ...ALL, filters: [NEEDLES] }],
  ["blocks", { ...ALL, filters: [ENTRIES] }],
  ["blocks", { ...ALL, filters: [OF_DOOMED] }],
  ["blockPosition", { ...ALL, blockId: "3" }],
  ["blockPosition", { ...ALL, blockId: "5", sorts: [{ field: "content", direction: "asc" }] }],
  ["groups", { ...ALL, groupField: "isEntry" }],
  ["search", { ...ALL, query: "needle" }],
  ["search", { ...ALL, query: "needle OR hay" }],
  ["search", { ...ALL, query: "needle", sorts: [{ field: "createdTime", direction: "desc" }] }],
  ["search", { ...ALL, query: "needle OR hay", filters: { datastoreIds: [1, 2] } }],
  ["treeChildren", { ...ALL, ...TOP }],
  ["treeChildren", { ...ALL, ...TOP, filters: [NEEDLES] }],
  ["treeChildren", { ...ALL, ...TOP, parentIds: [3], scopeKind: "children" }],
  ["treePosition", { ...ALL, ...TOP, targetId: "5" }],
  ["document", DOCUMENT],
  ["boundedSlice", DOCUMENT],
  ["documentPosition", DOCUMENT],
  ["documentStart", DOCUMENT],
  ["rootDocuments", {}],
  ["sourceUids", ["uid 1", "uid 3"]],
  ["blocksBySourceUids", ["uid 1", "uid 3"]],
];

/** Two blocks in each of three datastores. */
function vaultOfThree(): QueryConnection {
  // The requests name fixed ids and rely on the order of the inserts: datastores get 1 to 3 and
  // blocks 1 to 6, which makes 3 the root and 4 the child in the doomed datastore.
  const db = tempVault();
  const datasource = addRow(db, "datasource", { name: "mail" });
  for (const name of ["kept", "doomed", "other"]) {
    const datastore = addRow(db, "datastore", { name, datasource, status: "active" });
    // Roots get "uid 1", "uid 3" and "uid 5", so a request for the uids 1 and 3 touches one kept
    // and one doomed block. Children override this with the name of their datastore.
    const add = (content: string, values: object) =>
      addRow(db, "block", {
        content,
        datastore,
        source_uid: `uid ${2 * datastore - 1}`,
        is_entry: 1,
        mtime: datastore,
        id_path: "[]",
        annotations_blocks: "[]",
        annotations_marks: "[]",
        ...values,
      });
    const root = add(`A needle ${name}`, {});
    add(`hay and a needle ${name}`, { container: root, root_id: root, source_uid: name, is_entry: 0 });
  }
  return db;
}

it.each(REQUESTS)("%s of %j knows nothing of a datastore that is being deleted", (name, request) => {
  const db = vaultOfThree();
  // The trip through JSON leaves plain data to compare and lets the reviver drop the ranks.
  const ask = () => JSON.parse(JSON.stringify(VAULT_QUERIES[name](db, request as never)), withoutRank);
  const before = ask();
  db.run("UPDATE datastore SET status = 'deleting' WHERE name = 'doomed'");
  const meanwhile = ask();
  db.run("UPDATE datastore SET status = 'active' WHERE name = 'doomed'");
  // Hiding must hang on the status alone: once it is active again, the first answer has to come
  // back in full.
  expect(ask()).toEqual(before);
  db.run("DELETE FROM datastore WHERE name = 'doomed'");
  expect(meanwhile).toEqual(ask());
  // A request that doesn't touch the doomed datastore would pass the check above without proving
  // anything, so the answer must have changed.
  expect(meanwhile).not.toEqual(before);
});

/** It depends on all texts of the index. */
function withoutRank(key: string, value: unknown): unknown {
  // A reviver that returns undefined removes the key from the parsed object.
  return key === "rank" ? undefined : value;
}
