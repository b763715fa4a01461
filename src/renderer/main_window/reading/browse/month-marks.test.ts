/*
 * Feeds rows to MonthMarks in batches and out of order, then compares the headings it reports.
 */
import { expect, it } from "vitest";
import { MonthMarks } from "./month-marks.ts";

const day = (month: number, date: number) => new Date(2024, month - 1, date).getTime();

it("months begin where the row before is of another one, as soon as both are known", () => {
  const marks = new MonthMarks();
  marks.see([0, 1, 2].map((offset) => [offset, day(5, 20 - offset)]));
  marks.see([
    [5, day(4, 9)],
    [6, day(3, 30)],
  ]);
  // Row 5 is in April, but row 4 is still unknown. Only row 6, in March right after an April row,
  // is sure to begin a month.
  expect(marks.headings).toEqual([0, 6]);
  marks.see([
    [4, day(4, 10)],
    [3, day(4, 11)],
  ]);
  expect(marks.headings).toEqual([0, 3, 6]);
});

it("what has no date stands under a heading of its own, unless nothing has any", () => {
  const undated = new MonthMarks();
  undated.see([
    [0, 0],
    [1, 0],
  ]);
  expect(undated.headings).toEqual([]);
  const some = new MonthMarks();
  some.see([
    [0, new Date(1970, 0, 20).getTime()],
    [1, 0],
    [2, 0],
  ]);
  expect(some.headings).toEqual([0, 1]);
});
