/*
 * Tests `Selection` against small lists in which each row is one letter, so that a list, a
 * selection and an expected result can all be written as short texts. Each test lets a selection
 * follow some rows, sends it clicks or keys, and compares the letters it reads back. The last
 * group adds folders, whose rows are counted and read in their place.
 */
import { describe, expect, it } from "vitest";
import { type RowId, type SelectableRows, Selection } from "./selection.ts";

interface Row {
  readonly _id: string;
}

const PLAIN = { ctrlKey: false, metaKey: false, shiftKey: false };
const CTRL = { ...PLAIN, ctrlKey: true };
const SHIFT = { ...PLAIN, shiftKey: true };

/**
 * `more` replaces or adds single members, such as an open row or folders, and leaves the rest as
 * for a plain list.
 */
const rowsOf = (ids: string, more: Partial<SelectableRows<Row>> = {}): SelectableRows<Row> => {
  const rows = [...ids].map((_id) => ({ _id }));
  const indexOf = (id: RowId) => ids.indexOf(String(id));
  return {
    count: rows.length,
    at: (index) => rows[index],
    // Turns the -1 of a text search into `undefined`, which is how these rows say that an id isn't
    // among them.
    indexOf: (id) => (indexOf(id) < 0 ? undefined : indexOf(id)),
    ...more,
  };
};

/** Of many rows, only the first three have come. */
const FAR: Partial<SelectableRows<Row>> = {
  at: (index) => (index < 3 ? { _id: "abcdefgh"[index]! } : undefined),
  // `last` is included, while `slice` leaves its end out, hence the 1: from 1 to 5 gives "bcdef".
  readAll: async (first, last) => [..."abcdefgh".slice(first, last + 1)].map((_id) => ({ _id })),
};

function selectIn(rows: SelectableRows<Row>) {
  const selection = new Selection<Row>();
  selection.follow(rows);
  // `hold()` gives a function that reads what was selected at that moment; here it is called at
  // once.
  const read = async () => (await selection.hold()()).map(({ _id }) => _id).join("");
  return { selection, read };
}

it("selects with clicks as file managers do", async () => {
  const { selection, read } = selectIn(rowsOf("abcdef"));
  expect(selection.click(1, PLAIN)).toBe(false);
  expect(selection.count).toBe(0);
  // The plain click on 1 selected nothing but set where the range begins, so it runs from 1 to 3.
  expect(selection.click(3, SHIFT)).toBe(true);
  expect(await read()).toBe("bcd");
  selection.click(5, CTRL);
  // Row 2 was in the range, so this takes "c" out, while the click before added "f".
  selection.click(2, CTRL);
  expect(await read()).toBe("bdf");
  expect([selection.covers("b"), selection.covers("c")]).toEqual([true, false]);
  selection.click(0, PLAIN);
  expect(selection.count).toBe(0);
});

it("begins with what is open", async () => {
  // The open row counts as the starting point: a Ctrl click adds to it, and a Shift click draws
  // the range from it.
  const { selection, read } = selectIn(rowsOf("abcd", { openId: "b" }));
  selection.click(3, CTRL);
  expect(await read()).toBe("bd");
  selection.clear();
  selection.click(3, SHIFT);
  expect(await read()).toBe("bcd");
});

it("selects with keys, and leaves the others to the list", async () => {
  const { selection, read } = selectIn(rowsOf("abcdef"));
  // The numbers are where the key was pressed and where it leads. `false` leaves the moving itself
  // to the list, though the range has begun.
  expect(selection.press({ ...SHIFT, key: "ArrowDown" }, 1, 2)).toBe(false);
  selection.press({ ...SHIFT, key: "ArrowDown" }, 2, 3);
  expect(await read()).toBe("bcd");
  // Going back towards the start shortens the range, so "d" is dropped.
  selection.press({ ...SHIFT, key: "ArrowUp" }, 3, 2);
  expect(await read()).toBe("bc");
  // Moving without Shift leaves the selection as it is, and Ctrl with space then adds the row
  // arrived at.
  selection.press({ ...PLAIN, key: "ArrowDown" }, 2, 5);
  expect(selection.press({ ...CTRL, key: " " }, 5)).toBe(true);
  expect(await read()).toBe("bcf");
  expect(selection.press({ ...PLAIN, key: "Escape" }, 5)).toBe(true);
  // With nothing left to clear, Escape isn't used up, and others may act on it.
  expect(selection.press({ ...PLAIN, key: "Escape" }, 5)).toBe(false);
  expect(selection.press({ ...CTRL, key: "a" }, 5)).toBe(true);
  expect(await read()).toBe("abcdef");
});

it("selects rows that have not come", async () => {
  const { selection, read } = selectIn(rowsOf("abcdefgh", FAR));
  selection.click(1, CTRL);
  selection.click(5, SHIFT);
  await Promise.resolve();
  expect([selection.count, await read()]).toEqual([5, "bcdef"]);
  selection.selectAll();
  selection.click(2, CTRL);
  // Eight less one makes 7. After selecting all, a row that hasn't come, asked for as `undefined`,
  // counts as selected too.
  expect([selection.count, selection.has(undefined), selection.has("c")]).toEqual([7, true, false]);
  expect(await read()).toBe("abdefgh");
});

it("keeps the rows selected when others come and go", async () => {
  const { selection, read } = selectIn(rowsOf("abcd"));
  selection.click(1, CTRL);
  selection.click(2, CTRL);
  // Held before the rows change, so it still reads "b" afterwards, while the selection itself has
  // dropped it.
  const readBefore = selection.hold();
  selection.follow(rowsOf("xcda"));
  expect([selection.count, await read()]).toEqual([1, "c"]);
  expect((await readBefore()).map(({ _id }) => _id)).toEqual(["b", "c"]);
});

describe("where folders stand for what is in them", () => {
  /** Small letters lie in folders, which have capital ones. `H` is closed. */
  const HOLDS: Readonly<Record<string, string>> = { "": "aFHe", F: "bGd", G: "c", H: "xy" };
  // The folders around each row, outermost first: "c" lies in `G`, which lies in `F`.
  const ABOVE: Readonly<Record<string, string>> = { b: "F", G: "F", c: "FG", d: "F" };
  // The rows in sight, from top to bottom. "x" and "y" are missing, as their folder is closed.
  const SHOWN = "aFbGcdHe";
  // Counts the small letters at any depth: `F` holds "b", "d" and, through `G`, "c".
  const COUNTS: Readonly<Record<string, number>> = { F: 3, G: 1, H: 2 };
  const around = (index: number) => [...(ABOVE[SHOWN[index]!] ?? "")];
  const rows = rowsOf(SHOWN, {
    // Answers with nothing, so the expected letters can't have come from here.
    readAll: async () => [],
    around,
    below: {
      count: 7,
      countOf: ({ _id }) => COUNTS[_id],
      // Gives only what lies directly in a folder, subfolders included, or the top level when
      // there is no row.
      async *read(row) {
        for (const _id of HOLDS[row?._id ?? ""]!) yield { _id };
      },
    },
  });
  const place = (id: string) => SHOWN.indexOf(id);

  it.each([
    ["all", [], "abcdxye"],
    ["all but one, and but a folder", ["c", "H"], "abde"],
    ["all but a folder, and yet one of it", ["F", "c"], "acxye"],
  ])("selects %s", async (_, toggled, expected) => {
    const { selection, read } = selectIn(rows);
    selection.selectAll();
    // For the second case, 7 less "c" and the two rows of `H` leaves 4. In the third, "c" is
    // selected again within the `F` that was taken out.
    for (const id of toggled) selection.click(place(id), CTRL);
    expect([await read(), selection.count]).toEqual([expected, expected.length]);
  });

  it.each([
    ["an open and a closed folder", ["H", "F"], "bcdxy"],
    ["a folder without one of its rows", ["F", "c"], "bd"],
    ["nothing of a folder that is taken back", ["a", "b", "F", "F"], "a"],
  ])("selects %s", async (_, toggled, expected) => {
    const { selection, read } = selectIn(rows);
    // Clicking `H` before `F` still reads in list order. In the last case "b" was picked by itself
    // first, yet goes when `F` is taken back.
    for (const id of toggled) selection.click(place(id), CTRL);
    expect([await read(), selection.count]).toEqual([expected, expected.length]);
    // Checks `has` for the small letters in sight; those in the closed folder can't be compared
    // this way.
    expect([...SHOWN].filter((id) => id === id.toLowerCase() && selection.has(id)).join("")).toBe(
      [...expected].filter((id) => SHOWN.includes(id)).join(""),
    );
  });

  it("means such a row where only that is selected, whose menu is opened", async () => {
    const { selection, read } = selectIn(rows);
    selection.aim(place("G"));
    expect([await read(), selection.covers("G")]).toEqual(["c", true]);
    // A row that isn't a folder gets no selection from this, and the one made for `G` is gone.
    selection.aim(place("a"));
    expect([selection.count, selection.covers("a")]).toEqual([0, false]);
  });

  it("lets nothing come back with a folder that stands for itself", async () => {
    const readAll = async (first: number, last: number) =>
      [...SHOWN.slice(first, last + 1)].map((_id) => ({ _id }));
    // Without `below`, folders are rows like the others and count as themselves.
    const { selection, read } = selectIn(rowsOf(SHOWN, { around, readAll }));
    selection.selectAll();
    selection.click(place("c"), CTRL);
    // Taking out "c" also takes out `G` and `F` around it, since either would bring it back: 8
    // less 3 makes 5.
    expect([await read(), selection.count]).toEqual(["abdHe", 5]);
    selection.click(place("a"), PLAIN);
    selection.click(place("d"), SHIFT);
    // `F` is left out, being the folder around the range's end, but `G` lies wholly within and
    // stays until "c" is taken out.
    expect(await read()).toBe("abGcd");
    selection.click(place("c"), CTRL);
    expect(await read()).toBe("abd");
  });

  it("selects no more of a folder than the range reaches", async () => {
    const { selection, read } = selectIn(rows);
    selection.click(place("a"), PLAIN);
    selection.click(place("b"), SHIFT);
    // The range passes `F` on its way to "b", but doesn't select all three of its rows.
    expect([await read(), selection.count]).toEqual(["ab", 2]);
    selection.click(place("H"), SHIFT);
    // Now it reaches beyond `F`, so all of that counts, and the closed `H` adds its two: 1 + 3 + 2
    // makes 6.
    expect([await read(), selection.count]).toEqual(["abcdxy", 6]);
  });
});
