/*
 * Runs the document queries against a temporary vault that holds one small tree, built anew before
 * each test. The expected lists are ids in reading order, so a failure shows at once which block
 * is out of place. Some tests compare two ways to the same answer: a page with a slice of the
 * whole list, a block's offset with its index in that list, and a paged walk with one that reads
 * everything at once.
 */
import { beforeEach, describe, expect, it } from "vitest";
import type { UiFilter, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { findBlockOffsetInDocument, getBoundedSlice, queryDocumentDescendants } from "./document-queries.ts";
import { queryRootDocuments } from "./document-roots.ts";
import { selectDocumentIds } from "./document-walk.ts";

const ROOT = "10";
const IS_BOOKMARK: UiFilter = { field: "bookmarkUrl", operator: "isNotNull" };
const IS_DEAD: UiFilter = { field: "deadBookmarkPreview", operator: "eq", value: true };

/**
 * Replaced before each test, so a test may drop a table or add blocks without effect on the next
 * one.
 */
let vault: QueryConnection;

/*
 * 10
 *   12
 *     13 a bookmark that leads nowhere
 *     16 one whose preview is there
 *   11 of an earlier day
 *   14 a boundary
 *     15 another bookmark, without a preview
 */
beforeEach(() => {
  vault = tempVault();
  addRow(vault, "datasource", { _id: 1 });
  addRow(vault, "datastore", { _id: 1, datasource: 1 });
  addBlock(10, null, { sequence: 0, is_boundary: 1 });
  // 11 and 14 share the sequence 2, so the lower _id puts 11 first. Their texts turn that round:
  // sorted by content the children of 10 are "a", "b", "C", thus 14, 11, 12. A plain comparison of
  // character codes would put "C" first.
  addBlock(11, 10, { sequence: 2, content: "b", mtime: 5 });
  addBlock(12, 10, { sequence: 1, content: "C", mtime: 9 });
  addBlock(13, 12, { sequence: 1, ...bookmark("https://gone.example") });
  addBlock(14, 10, { sequence: 2, content: "a", mtime: 7, is_boundary: 1 });
  addBlock(15, 14, { sequence: 1, ...bookmark("https://new.example") });
  addBlock(16, 12, { sequence: 2, ...bookmark("https://here.example") });
  addRow(vault, "block_date_types", { _id: 1, type: "startDate" });
  // 12 gets no date, unlike its siblings 11 and 14. Newest first, the order is 14 (2000), 11
  // (1000), and then 12, since a missing value comes last.
  addRow(vault, "block_dates", { block: 11, type: 1, date_value: 1000 });
  addRow(vault, "block_dates", { block: 14, type: 1, date_value: 2000 });
  const common = {
    image_resource_sha256: null,
    favicon_resource_sha256: null,
    fetched_at: "2024-01-01T00:00:00Z",
  };
  // Both previews belong to the address of block 13, whose own metadata lacks the final slash. The
  // one with updated_at 2 has to win: its timeout is what makes 13 a dead bookmark, while the
  // older one says ready.
  const gone = { source_url: "https://gone.example/", normalized_url: "https://gone.example/", ...common };
  addRow(vault, "link_preview", { id: "old", status: "ready", updated_at: 1, ...gone });
  addRow(vault, "link_preview", { id: "new", status: "timeout", updated_at: 2, ...gone });
  addRow(vault, "link_preview", {
    id: "here",
    ...common,
    source_url: "x",
    normalized_url: "https://here.example/",
    status: "ready",
  });
});

function addBlock(_id: number, container: number | null, values: object): void {
  // Null for a block without a container, otherwise 10. `values` is spread last in the row, so a
  // test that builds another tree can set its own root_id.
  const root_id = container && 10;
  addRow(vault, "block", { _id, container, root_id, datastore: 1, id_path: "[]", is_boundary: 0, ...values });
}

function bookmark(url: string) {
  return { metadata: JSON.stringify({ entity: { type: "Bookmark", properties: { url } } }) };
}

function idsOf({ blocks }: { readonly blocks: readonly { readonly _id: number }[] }): number[] {
  return blocks.map(({ _id }) => _id);
}

it("gives of a long text only as much as is wanted", () => {
  addBlock(17, 16, { sequence: 1, content: "A long text", annotations_text: "\uFFFCA long text" });
  const read = (maxTextLength: number) => queryDocumentDescendants(vault, "17", { maxTextLength }).blocks[0];
  expect(read(6)).toMatchObject({ content: "A long", annotations_text: "\uFFFCA lon", text_length: 11 });
  expect(read(11)).toMatchObject({ content: "A long text", text_length: null });
  // A text with a zero character comes back whole although it is longer than 6, and it isn't
  // reported as cut.
  const text = "A\0 text with a zero character";
  vault.run("UPDATE block SET content = ?, annotations_text = ? WHERE _id = 17", text, text);
  expect(read(6)).toMatchObject({ content: text, annotations_text: text, text_length: null });
});

describe("queryDocumentDescendants", () => {
  it("reads a document from top to bottom, page by page", () => {
    // Three of seven blocks fill the page, so the total has to be counted separately. In sort_path
    // each level adds its sequence and _id, padded to ten digits.
    const page = queryDocumentDescendants(vault, ROOT, { limit: 3 });
    expect(page).toMatchObject({ totalCount: 7, hasMore: true, nextOffset: 3 });
    expect(page.blocks).toMatchObject([
      { _id: 10, depth: 0, sort_path: "0000000000:0000000010", date_fields: "{}", bookmark_url: null },
      { _id: 12, depth: 1, sort_path: "0000000000:0000000010/0000000001:0000000012", total_count: 7 },
      { _id: 13, depth: 2, bookmark_url: "https://gone.example/", link_preview_status: "timeout" },
    ]);
    // The default limit is far above the four blocks that are left, so this page ends the document
    // and its total follows from 3 + 4.
    const rest = queryDocumentDescendants(vault, ROOT, { offset: 3 });
    expect(rest).toMatchObject({ totalCount: 7, hasMore: false, nextOffset: null });
    expect(rest.blocks).toMatchObject([
      { _id: 16, depth: 2 },
      { _id: 11, depth: 1, date_fields: '{"startDate":1000}' },
      { _id: 14, depth: 1 },
      { _id: 15, depth: 2 },
    ]);
  });

  // Each case gives a name, the root, the options, the expected ids and the total. Filters on
  // bookmarks keep the blocks that lead to a match, and the root stays even when nothing matches.
  // A filter on content is ignored here, so the whole document comes back. At offset 9 the page is
  // empty, yet the total is still 7.
  it.each([
    ["the root alone", ROOT, { maxDepth: 0 }, [10], 1],
    ["the root and its children", ROOT, { maxDepth: 1 }, [10, 12, 11, 14], 4],
    ["a part of a tree", "12", {}, [12, 13, 16], 3],
    ["nothing beyond the end", ROOT, { offset: 9 }, [], 7],
    ["nothing below an unknown block", "99", {}, [], 0],
    ["nothing for what is no id", "x", {}, [], 0],
    ["bookmarks with what leads to them", ROOT, { filters: [IS_DEAD] }, [10, 12, 13], 3],
    ["the root where nothing passes", "11", { filters: [IS_BOOKMARK] }, [11], 1],
    [
      "what is no bookmark, with what leads to it",
      ROOT,
      { filters: [{ field: "bookmarkUrl", operator: "isNull" }] },
      [10, 12, 11, 14],
      4,
    ],
    [
      "all for a filter on a column",
      ROOT,
      { filters: [{ field: "content", operator: "eq" }] },
      [10, 12, 13, 16, 11, 14, 15],
      7,
    ],
  ])("gives %s", (_, rootId, options, ids, totalCount) => {
    const page = queryDocumentDescendants(vault, rootId, options);
    expect(idsOf(page)).toEqual(ids);
    expect(page).toMatchObject({ totalCount, hasMore: false, nextOffset: null });
  });

  // The chain has 120 blocks at depths 0 to 119. The default depth of 100 admits depths 0 to 100,
  // which makes 101 blocks; a depth of 500 admits them all. With a limit of 5 the page is full, so
  // the total can't come from its length.
  it("counts only what it reads of a very deep document", () => {
    const path: string[] = [];
    for (let id = 101; id <= 220; id += 1) {
      const isTop = id === 101;
      const place = { root_id: isTop ? null : 101, id_path: JSON.stringify(path) };
      addBlock(id, isTop ? null : id - 1, { ...place, sequence: 1 });
      path.push(`uid-${id}`);
    }
    expect(queryDocumentDescendants(vault, "101", { limit: 5 }).totalCount).toBe(101);
    expect(queryDocumentDescendants(vault, "101", { limit: 5, maxDepth: 500 }).totalCount).toBe(120);
  });

  it("shows bookmarks without their previews when those can't be read", () => {
    vault.run("DROP TABLE link_preview");
    // The third block is 13. Its address comes from its metadata and survives, while the stored
    // timeout can no longer be read.
    const [, , row] = queryDocumentDescendants(vault, ROOT).blocks;
    expect(row).toMatchObject({ bookmark_url: "https://gone.example/", link_preview_status: null });
  });
});

describe("getBoundedSlice", () => {
  const byDate: UiSort = { field: "startDate", direction: "desc" };
  const byText: UiSort = { field: "content", direction: "asc" };

  // 14 is a boundary, so it is listed while 15 below it is not, unless 14 is the target itself. In
  // a tree each block stays with its parent and only siblings change places; a flat list is sorted
  // as a whole, and a filter there leaves out the blocks that lead to a match.
  it.each([
    ["lists a boundary, but not what lies below it", ROOT, {}, [10, 12, 13, 16, 11, 14]],
    ["opens a boundary that was asked for", "14", {}, [14, 15]],
    ["orders the siblings", ROOT, { sorts: [byText] }, [10, 14, 11, 12, 13, 16]],
    ["puts siblings without a date last", ROOT, { sorts: [byDate] }, [10, 14, 11, 12, 13, 16]],
    [
      "orders what a filter leaves",
      ROOT,
      { sorts: [{ field: "_id", direction: "desc" }], filters: [IS_BOOKMARK] },
      [10, 12, 16, 13],
    ],
    [
      "passes over sorts that it doesn't know",
      ROOT,
      { sorts: [{ field: "x", direction: "asc" }] },
      [10, 12, 13, 16, 11, 14],
    ],
    ["makes a flat list", ROOT, { flatten: true }, [10, 11, 12, 13, 14, 16]],
    ["sorts a flat list", ROOT, { flatten: true, sorts: [byDate] }, [14, 11, 10, 12, 13, 16]],
    ["filters a flat list", ROOT, { flatten: true, filters: [IS_DEAD] }, [13]],
  ] as const)("%s", (_, targetId, options, ids) => {
    expect(idsOf(getBoundedSlice(vault, targetId, options))).toEqual(ids);
    // A page of one at offset 1 must hold the second id of the full list, or nothing if there is
    // just one. A next page exists only from three ids on.
    const secondPage = getBoundedSlice(vault, targetId, { ...options, limit: 1, offset: 1 });
    expect(idsOf(secondPage)).toEqual(ids.slice(1, 2));
    expect(secondPage).toMatchObject({ totalCount: ids.length, nextOffset: ids.length > 2 ? 2 : null });
  });

  it("names its target on the page where it stands", () => {
    // The target is looked for among the blocks of the page, so a page that starts after it has
    // none.
    expect(getBoundedSlice(vault, ROOT, { limit: 1 }).targetBlock).toMatchObject({ _id: 10 });
    expect(getBoundedSlice(vault, ROOT, { offset: 1 }).targetBlock).toBeNull();
  });
});

it.each([
  { bounded: false },
  { bounded: true },
  { bounded: true, maxDepth: 1 },
  { bounded: true, flatten: true },
  { bounded: true, sorts: [{ field: "mtime", direction: "desc" }] },
  { bounded: true, flatten: true, sorts: [{ field: "mtime", direction: "desc" }] },
] as const)("finds every block where it is listed with %j", (options) => {
  const list = options.bounded
    ? getBoundedSlice(vault, ROOT, options)
    : queryDocumentDescendants(vault, ROOT, options);
  // 15 lies behind a boundary and is missing from the bounded lists. indexOf then gives -1, the
  // same offset that the query reports for a block it doesn't find.
  for (const id of [10, 11, 12, 13, 14, 15, 16]) {
    const offset = idsOf(list).indexOf(id);
    const position = findBlockOffsetInDocument(vault, ROOT, String(id), options);
    expect(position).toEqual({ offset, found: offset >= 0 });
  }
});

it("reads a document in the same order whether page by page or at once", () => {
  const walk = { rootId: 10, maxDepth: 100, isBounded: false };
  // A limit of -1 takes the query that holds waiting siblings in memory, while the paged call
  // steps from one sibling to the next. Both must agree on the order.
  const atOnce = selectDocumentIds(vault, walk, { limit: -1, offset: 0 });
  expect(atOnce).toEqual(idsOf(queryDocumentDescendants(vault, ROOT)));
});

it("reads a page far down a long document", () => {
  vault.run(
    `INSERT INTO block (_id, source_uid, content, sequence, ctime, mtime, datastore, container, root_id,
       annotations_text, annotations_blocks, annotations_marks, id_path)
     SELECT value, value, '', value, 1, 1, 1, 10, 10, '', '', '', '' FROM json_each(?)`,
    JSON.stringify(Array.from({ length: 31_000 }, (_, index) => 100 + index)),
  );
  // Seven blocks stand before those that were added.
  const pageAt = (offset: number, limit: number) => {
    const page = queryDocumentDescendants(vault, ROOT, { offset, limit });
    return [page.totalCount, ...idsOf(page)];
  };
  // The added ids start at 100, so offset 19,999 leads to 100 + 19,999 - 7 = 20,092. Offset and
  // limit together reach 20,000 in these calls, which selects the way of reading meant for far
  // pages.
  expect(pageAt(19_999, 3)).toEqual([31_007, 20_092, 20_093, 20_094]);
  expect(pageAt(29_999, 2)).toEqual([31_007, 30_092, 30_093]);
  expect(pageAt(31_006, 2)).toEqual([31_007, 31_099]);
});

it("lists the tops of all trees", () => {
  addBlock(20, null, { root_id: null });
  // Only 10 and 20 have no container, and the higher _id comes first.
  expect(queryRootDocuments(vault, 5).map(({ _id }) => _id)).toEqual([20, 10]);
  expect(queryRootDocuments(vault, 1)).toHaveLength(1);
});
