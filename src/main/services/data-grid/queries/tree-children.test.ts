/*
 * Checks the listing of tree children and the search for a block's position against the same table
 * of requests, so that both must agree on order, filters and totals. A small vault with two
 * datastores is built anew for each reading, and its blocks have fixed ids from 1 to 8 because
 * they are added in a fixed order. The expected ids in the table therefore depend on the order of
 * the calls in the vault builder. A further test covers blocks without a date.
 */
import { describe, expect, it } from "vitest";
import type { UiFilter, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { TreeScopeKind } from "../../../../../shared/data-grid/ui-tree-block.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeBlocksTreeChildrenUiQuery } from "./tree-children.ts";
import { findBlocksTreeScopePosition } from "./tree-position.ts";

const FOLDER = JSON.stringify({ shape: ["structural", "container", "folder"] });

/** The blocks are numbered as they are added here. */
function vaultOfTrees() {
  const db = tempVault();
  const datasource = addRow(db, "datasource", {});
  const [mail, notes] = ["mail", "notes"].map((name) => addRow(db, "datastore", { datasource, name }));
  // Counts down, so that a block added later comes earlier among its siblings: the children of
  // block 1 are expected as 5, 4, 2.
  let sequence = 9;
  const add = (content: string, container: number | null, values: object = {}) =>
    addRow(db, "block", {
      content,
      container,
      datastore: mail,
      sequence: sequence--,
      id_path: "[]",
      annotations_blocks: "[]",
      annotations_marks: "[]",
      ...values,
    });
  const folder = add("folder", null, { is_boundary: 1, metadata: FOLDER, mtime: 5 });
  const letter = add("letter", folder, { is_boundary: 1, is_entry: 1, mtime: 7 });
  add("100% needle", letter);
  add("empty letter", folder, { is_boundary: 1, is_entry: 1, mtime: 8 });
  add("remark", folder, { mtime: 6 });
  // The given sequence overrides the counted one and ties with block 1, so that only the id can
  // put 1 before 6.
  const hidden = add("hidden", null, { sequence: 9 });
  add("letter in the dark", hidden, { is_boundary: 1, is_entry: 1 });
  // Its sequence is 2, yet it is expected after 1 and 6, whose sequence is 9: roots of another
  // datastore are not mixed in by sequence.
  add("note", null, { datastore: notes, is_boundary: 1, mtime: 6 });
  return db;
}

interface Request {
  readonly parentIds: readonly unknown[];
  readonly filters?: readonly UiFilter[];
  readonly sorts?: readonly UiSort[];
  readonly scopeKind?: TreeScopeKind;
}

/**
 * Each call has a vault of its own, so readings cannot influence one another.
 */
function read(
  { parentIds, filters = [], sorts = [], scopeKind = "children" }: Request,
  pagination: { limit?: number; offset?: number } = {},
) {
  const scope = { parentIds, scopeKind };
  return executeBlocksTreeChildrenUiQuery(vaultOfTrees(), filters, sorts, pagination, scope);
}

const NAVIGATION = { field: "navTreeOnly", operator: "eq", value: true };
/**
 * The id is a text here and a number in the next filter, so both forms are exercised.
 */
const IN_MAIL = { field: "datastoreId", operator: "eq", value: "1" };
const IN_NOTES = { ...IN_MAIL, value: 2 };
/**
 * Differs in case from the text of block 3, "100% needle", and holds a percent sign, which is a
 * wildcard in SQL patterns.
 */
const NEEDLE = { field: "content", operator: "contains", value: "0% NEEDLE" };
/**
 * Block 2 has the time 7, so a bound of 7 keeps it and a bound of 8 loses it. Its folder has the
 * time 5 and is still expected with the bound of 7, as the way to the entry.
 */
const since = (value: number) => ({ field: "editedTime", operator: "gte", value });
const NEWEST = { field: "editedTime", direction: "desc" } as const;
const BY_ROOT = { field: "rootId", direction: "desc" } as const;

/** The rows by their ids; those in `parents` can be opened. */
const REQUESTS: readonly [Request, rows: number[], parents: number[]][] = [
  [{ parentIds: [null] }, [1, 6, 8], [1, 6]],
  [{ parentIds: [1] }, [5, 4, 2], [2]],
  [{ parentIds: [1, null, "2x", -1, "none"] }, [1, 6, 8, 5, 4, 2, 3], [1, 6, 2]],
  [{ parentIds: [null, 1], scopeKind: "top-level" }, [1, 6, 8], [1, 6]],
  [{ parentIds: [null, 1, 6], filters: [NAVIGATION] }, [1, 8, 4, 2], [1]],
  [{ parentIds: [null, 1], filters: [IN_MAIL] }, [1, 6, 5, 4, 2], [1, 6, 2]],
  [{ parentIds: [null, 1], filters: [IN_NOTES, NAVIGATION] }, [8], []],
  [{ parentIds: [null, 1], filters: [{ field: "isEntry", operator: "eq", value: true }] }, [4, 2], []],
  [{ parentIds: [null, 1, 2], filters: [NEEDLE] }, [1, 2, 3], [1, 2]],
  [{ parentIds: [null, 1, 2], filters: [NEEDLE, NAVIGATION] }, [1, 2], [1]],
  [{ parentIds: [null, 1], filters: [NEEDLE, NAVIGATION, since(7)] }, [1, 2], [1]],
  [{ parentIds: [null, 1], filters: [NEEDLE, NAVIGATION, since(8)] }, [], []],
  [{ parentIds: [null], filters: [NEEDLE, IN_NOTES] }, [], []],
  [{ parentIds: [null], filters: [{ field: "bookmarkUrl", operator: "eq" }] }, [1, 6, 8], [1, 6]],
  [{ parentIds: [null], filters: [{ field: "content", operator: "like" }] }, [1, 6, 8], [1, 6]],
  [{ parentIds: [1], sorts: [NEWEST] }, [4, 2, 5], [2]],
  [{ parentIds: [1], sorts: [{ field: "property_text", direction: "asc" }] }, [5, 4, 2], [2]],
  [{ parentIds: [null, 1], sorts: [BY_ROOT, NEWEST], filters: [NAVIGATION] }, [8, 1, 4, 2], [1]],
];

describe("executeBlocksTreeChildrenUiQuery", () => {
  it.each(REQUESTS)("finds the children for %j", (request, ids, parents) => {
    const { rows, total } = read(request);
    // The order of the rows counts here, while the parents below are compared as a set, sorted on
    // both sides.
    expect(rows.map(({ _id }) => _id)).toEqual(ids);
    // The default page is larger than any of these results, so the total equals the number of
    // rows.
    expect(total).toBe(ids.length);
    const opened = rows.filter(({ treeHasChildren }) => treeHasChildren);
    expect(opened.map(({ _id }) => _id).toSorted()).toEqual(parents.toSorted());
  });

  it("tells how much was found in all and in each folder, however deep", () => {
    const letters = { field: "content", operator: "contains", value: "letter" };
    // Blocks 2 and 4 match inside folder 1. Block 7 matches too, but lies below block 6, which
    // navigation does not show, so the count is 2 and not 3.
    const found = read({ parentIds: [null], filters: [letters, NAVIGATION] });
    expect(found).toMatchObject({ foundCount: 2, rows: [{ _id: 1, treeFoundCount: 2 }] });
    expect(read({ parentIds: [1], filters: [letters] }).rows[0]).not.toHaveProperty("treeFoundCount");
    // Without a search there is nothing to count, and the member is absent rather than zero.
    expect(read({ parentIds: [null] })).not.toHaveProperty("foundCount");
  });

  it("gives pages that reach from one parent's children into the next one's", () => {
    // The whole list is 1, 6, 8, 5, 4, 2. Offset 2 with limit 2 takes the last root and the first
    // child of block 1, and the next page starts at 4.
    const page = read({ parentIds: [null, 1] }, { limit: 2, offset: 2 });
    expect(page).toMatchObject({ total: 6, hasMore: true, nextCursor: "4" });
    expect(page.rows).toMatchObject([
      { _id: 8, depth: 0, treeDepth: 0, treeOriginalDepth: 0, treeParentId: null, datastoreName: "notes" },
      { _id: 5, treeParentId: 1 },
    ]);
    const all = read({ parentIds: [null, 1], sorts: [NEWEST] }).rows;
    // Ordering by the paths as plain text must reproduce the order of the rows, across parents as
    // well.
    expect(all.toSorted((one, other) => (one.treeSortPath < other.treeSortPath ? -1 : 1))).toEqual(all);
    expect(read({ parentIds: [null, 1] }, { offset: 4 })).toMatchObject({ hasMore: false });
    // An offset just past the three children gives a total of 0, not 3.
    expect(read({ parentIds: [1] }, { offset: 3 })).toEqual({ rows: [], total: 0, hasMore: false });
    expect(read({ parentIds: [] })).toEqual({ rows: [], total: 0, hasMore: false });
  });
});

it.each([
  ["desc", [5, 4, 6]],
  ["asc", [6, 4, 5]],
] as const)("what has no date comes by title, after what has one (%s)", (direction, dated) => {
  const db = tempVault();
  const datastore = addRow(db, "datastore", { datasource: addRow(db, "datasource", {}) });
  // A time of 0 counts as no date, whereas the negative time of block 6 below is a real one.
  const undated = ["Zebra", "apple", "Berry"].map((title) => [title, 0] as const);
  for (const [content, mtime] of [...undated, ["b", 5], ["a", 9], ["before 1970", -5]] as const) {
    const texts = { id_path: "[]", annotations_blocks: "[]", annotations_marks: "[]" };
    addRow(db, "block", { datastore, content, mtime, sequence: 0, ...texts });
  }
  const sorts: UiSort[] = [
    { field: "titleWithoutEditedTime", direction: "asc" },
    { field: "editedTime", direction },
  ];
  // The undated blocks keep the order apple, Berry, Zebra in both directions, so case does not
  // matter and only the dated ones turn round.
  const ids = [...dated, 2, 3, 1];
  const top = { scopeKind: "top-level", parentIds: [null] } as const;
  const { rows } = executeBlocksTreeChildrenUiQuery(db, [], sorts, {}, top);
  expect(rows.map(({ _id }) => _id)).toEqual(ids);
  // The position query must find each block at the very index where the list has it.
  const places = ids.map((targetId) => findBlocksTreeScopePosition(db, [], sorts, { ...top, targetId }));
  expect(places.map(({ offset }) => offset)).toEqual([0, 1, 2, 3, 4, 5]);
});

describe("findBlocksTreeScopePosition", () => {
  it.each(REQUESTS)("finds each row where the list has it, for %j", (request, ids) => {
    const { filters = [], sorts = [], scopeKind = "children", parentIds } = request;
    const db = vaultOfTrees();
    // All eight blocks are tried, so those outside the list are checked to be reported as not
    // found.
    for (let targetId = 1; targetId <= 8; targetId += 1) {
      const target = { targetId: String(targetId), parentIds, scopeKind, pageSize: 2 };
      // With pages of 2, offset 5 belongs to the page that starts at 4; a missing block has offset
      // -1 and page start 0.
      const offset = ids.indexOf(targetId);
      expect(findBlocksTreeScopePosition(db, filters, sorts, target)).toEqual({
        found: offset >= 0,
        offset,
        pageStartOffset: offset < 0 ? 0 : offset - (offset % 2),
        pageSize: 2,
      });
    }
  });
});
