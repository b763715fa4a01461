/*
 * Fixes how a single value compares with a filter's value under each operator, including missing
 * values and an operator that isn't known.
 */
import { expect, it } from "vitest";
import { matchFilterValue } from "./document-filters.ts";

/**
 * A date without a time is read as midnight UTC, so "2024-01-02" is the same moment, and the
 * inclusive comparisons below hold by equality.
 */
const DAY = "2024-01-02T00:00:00Z";

it.each([
  ["a", "eq", "a", true],
  [5, "eq", "5", false],
  [null, "eq", undefined, true],
  ["a", "neq", "a", false],
  ["a", "in", ["b", "a"], true],
  ["a", "in", "a", false],
  ["a", "nin", "a", true],
  ["a", "nin", ["a"], false],
  ["Ähre", "contains", "äH", true],
  ["Ähre", "startsWith", "ä", true],
  [null, "endsWith", "a", false],
  ["", "isNull", undefined, true],
  [null, "isNotNull", undefined, false],
  [DAY, "gt", new Date("2024-01-01"), true],
  [DAY, "lte", "2024-01-02", true],
  [null, "lt", "2024-01-02", true],
  [DAY, "between", ["2024-01-02", "2024-01-03"], true],
  [DAY, "between", ["2024-01-02"], false],
  ["a", "like", "a", false],
])("%j %s %j: %j", (value, operator, wanted, isMatch) => {
  expect(matchFilterValue(value, { field: "bookmarkUrl", operator, value: wanted })).toBe(isMatch);
});
