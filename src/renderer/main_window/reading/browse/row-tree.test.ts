/*
 * Runs RowTree and PagedRows against sources made from nested arrays. The tree tests open, close
 * and reveal rows and compare what stands at each index; the last two watch which pages are
 * requested and what happens when the list shrinks.
 */
import { describe, expect, it } from "vitest";
import { PagedRows, type RowSource } from "./paged-rows.ts";
import { RowTree } from "./row-tree.ts";

interface Row {
  readonly _id: number;
}

/**
 * A list of ids, and under the id of a row the list that it holds.
 */
interface Shelf {
  readonly ids: number[];
  readonly below?: Record<number, Shelf>;
}

/** Tells which rows were asked for. */
function sourceOf({ ids, below = {} }: Shelf, asked: number[] = []): RowSource<Row> {
  return {
    async read(offset, limit) {
      asked.push(offset);
      // Lets other calls run before the answer comes, as a real request would.
      await Promise.resolve();
      return { rows: ids.slice(offset, offset + limit).map((_id) => ({ _id })), total: ids.length };
    },
    find: async (id) => {
      const place = ids.indexOf(Number(id));
      return place < 0 ? undefined : place;
    },
    // Gives undefined for rows that hold nothing, so opening them has no effect. The record of
    // requests is shared with the lists below.
    below: ({ _id }) => below[_id] && sourceOf(below[_id], asked),
  };
}

const count = (from: number, length: number) => Array.from({ length }, (_, index) => from + index);
/**
 * Both ends are included. Rows that haven't come yet appear as undefined.
 */
const idsOf = (tree: RowTree<Row>, first: number, last: number) =>
  count(first, last - first + 1).map((index) => tree.at(index)?.row?._id);

describe("a tree of rows", () => {
  const shelf: Shelf = {
    ids: count(0, 1000),
    below: { 3: { ids: [30, 31], below: { 31: { ids: [310] } } }, 700: { ids: count(7000, 200) } },
  };

  it("shows what was opened in its place, and closes it with all that it holds", async () => {
    const tree = new RowTree(sourceOf(shelf));
    // Rows are opened by looking them up among the loaded ones, so the first page has to be here
    // before open(3).
    await tree.want(0, 9);
    await tree.open(3);
    await tree.open(31);
    expect(idsOf(tree, 2, 7)).toEqual([2, 3, 30, 31, 310, 4]);
    expect(tree.at(6)).toMatchObject({ depth: 2, parentId: 31, siblings: 1 });
    tree.close(3);
    expect([idsOf(tree, 2, 4), tree.count]).toEqual([[2, 3, 4], 1000]);
  });

  it("leads to a row that nobody has seen yet", async () => {
    const tree = new RowTree(sourceOf(shelf));
    await tree.want(0, 9);
    const index = await tree.reveal([700, 7150]);
    // The rows below 700 begin at 701, and 7150 is at offset 150 among them: 701 + 150 = 851.
    expect(index).toBe(851);
    expect([tree.at(851)?.row?._id, tree.pathAt(851)]).toEqual([7150, [700, 7150]]);
    expect(await tree.reveal([700, 1])).toBeUndefined();
  });

  it("is read anew with the same rows open, wherever they stand by then", async () => {
    const tree = new RowTree(sourceOf(shelf));
    await tree.want(0, 9);
    await tree.reveal([3, 31, 310]);
    // Two rows in front move row 3 from place 3 to 5, so it must be found by its id.
    const next = new RowTree(sourceOf({ ...shelf, ids: [-2, -1, ...shelf.ids] }));
    await next.openAsIn(tree);
    expect(idsOf(next, 0, 8)).toEqual([-2, -1, 0, 1, 2, 3, 30, 31, 310]);
  });
});

it("whoever scrolls fast leaves no requests behind", async () => {
  const asked: number[] = [];
  const rows = new PagedRows(sourceOf({ ids: count(0, 1_000_000) }, asked), () => {});
  await rows.want(0, 20);
  const wishes = count(1, 100).map((step) => rows.want(step * 5000, step * 5000 + 20));
  await Promise.all(wishes);
  // The request for 5000 had already started when the other wishes came. Each replaced the one
  // before, so only the last, 100 * 5000, was read after it.
  expect(asked).toEqual([0, 5000, 500_000]);
  expect(rows.at(500_020)).toEqual({ _id: 500_020 });
});

it("a list that became shorter than where one stands is read from its beginning", async () => {
  const shelf = { ids: count(0, 400) };
  const rows = new PagedRows(sourceOf(shelf), () => {});
  await rows.want(0, 20);
  // Shortens the same array that the source reads from; a new array would go unnoticed.
  shelf.ids.length = 10;
  await rows.want(300, 320);
  // The read at 300 came back empty, which drops the pages and starts again from offset 0.
  expect([rows.total, rows.at(9)]).toEqual([10, { _id: 9 }]);
});
