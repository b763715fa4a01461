/*
 * Checks how conditions become filters, how they survive a change of operator and how they are
 * read back from an address. The functions are called directly, without drawing anything.
 */
import { expect, it } from "vitest";
import { type Condition, parseConditions, toFilters, withOperator } from "./conditions.ts";

// The first entry is the condition, the rest are the filters expected from it as pairs of operator
// and value. Months count from zero in Date, so the last case ends before 1 April, which takes in
// all of 31 March.
it.each<[Condition, ...unknown[]]>([
  [{ field: "content", operator: "contains", value: "100%" }, ["contains", "100%"]],
  [{ field: "datastoreId", operator: "in", value: ["3", "4"] }, ["in", [3, 4]]],
  [{ field: "isEntry", operator: "eq", value: "false" }, ["eq", false]],
  [{ field: "sequence", operator: "between", value: ["2", "10"] }, ["gte", 2], ["lte", 10]],
  [
    { field: "editedTime", operator: "between", value: ["2024-03-01", "2024-03-31"] },
    ["gte", new Date(2024, 2, 1).getTime()],
    ["lt", new Date(2024, 3, 1).getTime()],
  ],
])("%o asks for the values that the column holds", (condition, ...expected) => {
  expect(toFilters(condition).map(({ operator, value }) => [operator, value])).toEqual(expected);
});

it("a condition without a whole value filters nothing yet", () => {
  const unfinished: Condition[] = [
    { field: "content", operator: "contains", value: " " },
    // An empty list would stand for every row.
    { field: "datastoreId", operator: "in", value: [] },
    { field: "editedTime", operator: "between", value: ["2024-03-01", ""] },
    { field: "sequence", operator: "gt", value: "many" },
  ];
  expect(unfinished.flatMap(toFilters)).toEqual([]);
  // A check for a missing value is complete without one, so the empty text does not hold it back.
  expect(toFilters({ field: "bookmarkUrl", operator: "isNull", value: "" })).toHaveLength(1);
});

it("another operator keeps what was typed, as far as it fits", () => {
  const since: Condition = { field: "editedTime", operator: "gte", value: "2024-03-01" };
  const between = withOperator(since, "between");
  expect(between.value).toEqual(["2024-03-01", ""]);
  // Going back to a single value keeps the first of the two days.
  expect(withOperator(between, "lt").value).toBe("2024-03-01");
  expect(withOperator(since, "isNull").value).toBe("");
});

it("an address with nonsense in it filters by the rest", () => {
  const good = { field: "content", operator: "eq", value: "a" };
  // In turn: no object, a number, a field that is refused, and an operator that the column's kind
  // does not offer.
  const odd = [null, 7, { field: "metadata", operator: "eq", value: "a" }, { ...good, operator: "gte" }];
  expect(parseConditions(JSON.stringify([...odd, { ...good, value: 7 }, good]))).toEqual([good]);
  expect([parseConditions("{"), parseConditions("{}"), parseConditions(undefined)]).toEqual([[], [], []]);
});
