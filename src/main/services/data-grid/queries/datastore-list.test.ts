/*
 * Runs the datastore list query against a temporary vault, filled anew before each test, and
 * compares rows, total and cursor with values worked out by hand. The three datastores differ in
 * status, edit time and number of blocks, so the ids alone show which filter or sort took effect.
 * Datastore 2 is in no expected result, since it failed and has no block.
 */
import { beforeEach, expect, it } from "vitest";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { LocalAiLastSyncKeys } from "../../../../../shared/imports/local-ai.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeDatastoresUiQuery } from "./datastore-list.ts";

let vault: QueryConnection;

beforeEach(() => {
  vault = tempVault();
  // Datastore 3 points to datasource 6, which gets no row. With foreign keys enforced, that insert
  // would be refused.
  vault.run("PRAGMA foreign_keys = OFF");
  addRow(vault, "datasource", { _id: 5, name: "mbox" });
  const shared = { description: "", ctime: 1000, source_domain: "mail", source_uri: null };
  const add = (_id: number, values: object) =>
    addRow(vault, "datastore", { _id, guid: `guid-${_id}`, name: `Store ${_id}`, ...shared, ...values });
  add(1, { status: "active", mtime: 3000, datasource: 5 });
  add(2, { status: "failed", mtime: 4000, datasource: 5 });
  add(3, { status: "failed", mtime: 2000, datasource: 6 });
  // Two blocks for datastore 1, none for 2, one for 3. That single block keeps 3 in the list
  // although it failed.
  for (const datastore of [1, 1, 3]) addRow(vault, "block", { datastore, container: null, root_id: null });
  addRow(vault, "datastore_metadata_keys", { _id: 1, key: LocalAiLastSyncKeys.lastSyncChangedCount });
  addRow(vault, "datastore_metadata_keys", { _id: 2, key: LocalAiLastSyncKeys.lastSyncAt });
  addRow(vault, "datastore_metadata", { datastore: 1, key: 1, value: "7" });
  // Not a date, so this key is absent from the expected metadata, while the text "7" above comes
  // back as the number 7.
  addRow(vault, "datastore_metadata", { datastore: 1, key: 2, value: "soon" });
});

it("describes the datastores, but for imports that failed without a block", () => {
  // Without sorts the latest edit comes first, so 1 with 3000 precedes 3 with 2000.
  expect(executeDatastoresUiQuery(vault, [], [], {})).toEqual({
    rows: [
      {
        _id: 1,
        guid: "guid-1",
        name: "Store 1",
        description: "",
        status: "active",
        blockCount: 2,
        createdTime: new Date(1000),
        editedTime: new Date(3000),
        datasourceId: 5,
        datasourceName: "mbox",
        sourceDomain: "mail",
        sourceUri: null,
        metadata: { [LocalAiLastSyncKeys.lastSyncChangedCount]: 7 },
      },
      expect.objectContaining({ _id: 3, datasourceName: "Unknown", metadata: null, blockCount: 1 }),
    ],
    total: 2,
    hasMore: false,
    nextCursor: "3",
  });
});

// The limit of three seconds is 3000 ms and excludes datastore 1, edited at exactly 3000.
it.each<[UiFilter, number[]]>([
  [{ field: "datasourceName", operator: "startsWith", value: "mb" }, [1]],
  [{ field: "editedTime", operator: "lt", value: "1970-01-01T00:00:03Z" }, [3]],
  [{ field: "datasourceId", operator: "eq", value: 6 }, [3]],
])("filters by %j", (filter, ids) => {
  const { rows, total } = executeDatastoresUiQuery(vault, [filter], [], {});
  expect(rows.map(({ _id }) => _id)).toEqual(ids);
  expect(total).toBe(ids.length);
});

it("sorts by the window's fields and passes over those without a column", () => {
  const sorts = [
    { field: "blockCount", direction: "asc" },
    { field: "editedTime", direction: "asc" },
  ] as const;
  expect(executeDatastoresUiQuery(vault, [], sorts, {}).rows.map(({ _id }) => _id)).toEqual([3, 1]);
});
