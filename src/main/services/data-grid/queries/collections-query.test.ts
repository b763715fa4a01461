/*
 * Checks which collections the query lists, in what order and with what counts. Each case fills a
 * fresh vault and asks for a page of limit 1 and offset 1, yet expects all rows, which proves that
 * paging is ignored. Rows are compared as name, item count and source count.
 */
import { expect, it } from "vitest";
import type { UiFilter, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeCollectionsUiQuery } from "./collections-query.ts";

function vaultOfCollections() {
  const db = tempVault();
  const datasource = addRow(db, "datasource", {});
  // Block "b" lies in both datastores, so a single item naming it has two sources.
  for (const [index, uids] of [
    ["a", "b"],
    ["b", "c"],
  ].entries()) {
    const datastore = addRow(db, "datastore", { datasource, name: `${index}` });
    for (const source_uid of uids) addRow(db, "block", { datastore, source_uid });
  }
  const fill = (collection_id: number, uids: readonly string[], state = "live") => {
    for (const block_source_uid of uids) {
      addRow(db, "vault_collection_item", { collection_id, block_source_uid, state });
    }
  };
  const add = (name: string, values: object = {}) =>
    addRow(db, "vault_collection", { name, mtime: 1, ...values });
  // No block has the id "missing": the item counts, but adds no source, which gives 2 and 1.
  fill(add("one source"), ["a", "missing"]);
  // The times 3, 2 and 1 put "two sources" before "empty" and "one source" by default.
  fill(add("two sources", { mtime: 3 }), ["b"]);
  add("empty", { mtime: 2 });
  // Tombstoned items count for nothing, so this collection shows zeros.
  fill(add("old", { status: "archived" }), ["c"], "tombstoned");
  return db;
}

function list(filters: readonly UiFilter[], sorts: readonly UiSort[] = []) {
  const page = executeCollectionsUiQuery(vaultOfCollections(), filters, sorts, { limit: 1, offset: 1 });
  expect(page).toMatchObject({ total: page.rows.length, hasMore: false });
  return page.rows.map(({ name, itemCount, distinctSourceCount }) => [name, itemCount, distinctSourceCount]);
}

const ONE = ["one source", 2, 1];
const TWO = ["two sources", 1, 2];
const EMPTY = ["empty", 0, 0];
const OLD = ["old", 0, 0];

// A status filter matters by its value alone: "neq" with "archived" still lists the archived one.
// A filter on an unknown field changes nothing.
it.each([
  [[], [TWO, EMPTY, ONE]],
  [[{ field: "status", operator: "neq", value: "archived" }], [OLD]],
  [
    [
      { field: "status", operator: "eq", value: "all" },
      { field: "name", operator: "contains", value: "o" },
    ],
    [TWO, ONE, OLD],
  ],
  [[{ field: "password", operator: "eq", value: 1 }], [TWO, EMPTY, ONE]],
])("lists the collections that pass %j, whatever the page", (filters, rows) => {
  expect(list(filters)).toEqual(rows);
});

it.each([
  [[{ field: "itemCount", direction: "desc" }] as const, [ONE, TWO, EMPTY]],
  [[{ field: "distinctSourceCount", direction: "asc" }] as const, [EMPTY, ONE, TWO]],
  [[{ field: "name", direction: "asc" }] as const, [EMPTY, ONE, TWO]],
])("sorts by %j", (sorts, rows) => {
  expect(list([], sorts)).toEqual(rows);
});
