import { expect, it } from "vitest";
import { Pages, RECOMMENDED_BATCH_SIZE, takePage } from "./pages.ts";

const MILLION = 1_000_000;
const textsOf = (...millions: number[]) => millions.map((size) => ({ text: "a".repeat(size * MILLION) }));

it.each([
  {
    name: "many small rows by their number",
    rows: textsOf(...Array(RECOMMENDED_BATCH_SIZE + 1).fill(0)),
    sizes: [RECOMMENDED_BATCH_SIZE, 1],
  },
  { name: "large rows by their characters", rows: textsOf(3, 3, 2, 1), sizes: [3, 1] },
  { name: "a larger row from all others", rows: textsOf(1, 9, 1), sizes: [1, 1, 1] },
  { name: "no rows into no page", rows: [], sizes: [] },
])("parts $name", ({ rows, sizes }) => {
  const divided = new Pages<object>();
  const pages = [...rows.flatMap((row) => [divided.add(row) ?? []]), divided.end()].filter(
    ({ length }) => length,
  );
  expect(pages.map(({ length }) => length)).toEqual(sizes);
  expect(pages.flat()).toEqual(rows);
  expect(takePage(rows)).toHaveLength(sizes[0] ?? 0);
});

it("counts the characters of all columns, also within lists", () => {
  const [text = ""] = textsOf(3).map(({ text }) => text);
  const rows = [
    { text, old: text },
    { text, changes: [{ old: text }] },
  ];
  expect(takePage(rows)).toHaveLength(1);
});
