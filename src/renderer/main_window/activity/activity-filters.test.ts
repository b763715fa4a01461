import { expect, it } from "vitest";
import { toFeedFilters } from "./activity-filters.ts";

const AFTERNOON = new Date(2025, 2, 31, 15);

it.each([
  [{}, {}],
  [
    { kind: "delete", source: "3" },
    { eventTypes: ["delete"], datastoreId: 3 },
  ],
  [{ source: "letters", since: "ever" }, {}],
  [{ since: "1" }, { dateRange: { start: new Date(2025, 2, 31).getTime(), end: 8.64e15 } }],
  [{ since: "7" }, { dateRange: { start: new Date(2025, 2, 25).getTime(), end: 8.64e15 } }],
])("asks for what %j means", (filters, expected) => {
  expect(toFeedFilters(filters, AFTERNOON)).toEqual(expected);
});
