import { expect, it } from "vitest";
import { pickNamedYears } from "./named-years.ts";

it.each([
  // Years of one bar each.
  [[0, 50, 100, 150], 200, [0, 50, 100, 150]],
  [[0, 20, 40, 60, 80, 100, 120], 140, [0, 40, 120]],
  // The last one has only just begun.
  [[0, 60, 130], 140, [0, 60, 130]],
  [[0, 15, 30], 45, [0, 30]],
  [[0], 10, [0]],
  [[], 100, []],
])("names those of the years at %j that have room in %d", (starts, width, named) => {
  const years = starts.map((start) => ({ start }));
  expect([...pickNamedYears(years, width, 40)].map(({ start }) => start)).toEqual(named);
});
