import { afterEach, describe, expect, it, vi } from "vitest";
import { columnFilterStrategies } from "./column-filter-strategy-registry.ts";
import { registerColumnFilterStrategies } from "./register-column-filter-strategies.ts";

registerColumnFilterStrategies();

function filter(type: string, cells: readonly unknown[], by: unknown): unknown[] {
  return cells.filter((cell) => columnFilterStrategies.get(type)?.apply(cell, by));
}

describe("column filters", () => {
  afterEach(() => void vi.useRealTimers());

  it.each([
    ["text", ["Annual report.pdf", "Letter"], { text: "Report" }, ["Annual report.pdf"]],
    ["text", ["Annual", "Manual", null], "^AN", ["Annual"]],
    ["text", ["[", "a"], { text: "[", operator: "regex" }, []],
    ["text", ["[", null], { text: "" }, ["[", null]],
    ["code", ["SELECT 1", "DELETE"], { text: "select", operator: "startsWith" }, ["SELECT 1"]],
    ["number", [1, -1, "2", null, "x"], { operator: "greaterThan", min: 0 }, [1, "2"]],
    ["number", [1, "x"], { operator: "greaterThan" }, [1, "x"]],
    ["number", [4, 5, 6], { operator: "between", min: 5 }, [5]],
    ["number", [4, 5, "x", null], { operator: "excludes", min: 5 }, [4, "x", null]],
    ["number", [5], { min: "5" }, []],
    [
      "currency",
      ["$1,234.50", "€ 999", "free", "1.2.3"],
      { operator: "greaterThan", min: 900 },
      ["$1,234.50", "€ 999"],
    ],
    ["currency", [4, 5], { operator: "excludes", min: 5 }, [5]],
    ["select", ["open", "reopened", null], { operator: "includes", value: "open" }, ["open", "reopened"]],
    ["select", ["Open", "open"], { value: "open" }, ["open"]],
    [
      "multiSelect",
      [["b", "a"], ["a", "a"], ["a"], "a"],
      { operator: "exact", values: ["a", "b"] },
      [
        ["b", "a"],
        ["a", "a"],
      ],
    ],
    ["multiSelect", [["a", "c"], ["b"], "a"], { operator: "excludes", values: ["a"] }, [["b"]]],
    ["multiSelect", [["a", "c"], ["b"]], { values: ["a", "c"] }, [["a", "c"]]],
    [
      "array",
      [
        ["a", "b"],
        ["b", "a"],
      ],
      { mode: "exact", value: ["a", "b"] },
      [["a", "b"]],
    ],
    ["array", [["a"], ["b"], "c"], { mode: "some", value: ["a", "c"] }, [["a"], "c"]],
    ["array", [[1], []], { value: 0 }, [[1], []]],
    ["boolean", [true, 1, "false", 0, null], { value: true }, [true, 1]],
    ["boolean", [true, 0], false, [0]],
    ["boolean", [true, 0], {}, [true, 0]],
  ])("%s: %j by %j", (type, cells, by, passing) => {
    expect(filter(type, cells, by)).toEqual(passing);
  });

  it.each([
    [{ relative: "today", operator: "before", start: "2000-01-01" }, ["2024-03-13T10:00:00Z"]],
    [{ relative: "yesterday" }, ["2024-03-12T00:00:00Z"]],
    [{ relative: "thisWeek" }, ["2024-03-12T00:00:00Z", "2024-03-13T10:00:00Z", "2024-03-16T23:00:00Z"]],
    [{ relative: "thisYear" }, expect.not.arrayContaining(["never", null])],
    [{ operator: "onOrBefore", start: "2024-03-09" }, ["2024-03-09T23:00:00Z"]],
    [
      { operator: "between", start: "2024-03-09", end: "2024-03-12" },
      ["2024-03-09T23:00:00Z", "2024-03-12T00:00:00Z"],
    ],
    [{ operator: "after", start: "2024-03-16" }, ["2024-03-16T23:00:00Z", "2024-03-17T00:00:00Z"]],
  ])("date: by %j", (by, passing) => {
    vi.useFakeTimers({ now: new Date("2024-03-13T12:00:00Z") });
    const cells = [
      "2024-03-09T23:00:00Z",
      "2024-03-12T00:00:00Z",
      "2024-03-13T10:00:00Z",
      "2024-03-16T23:00:00Z",
      "2024-03-17T00:00:00Z",
      "never",
      null,
    ];
    expect(filter("date", cells, by)).toEqual(passing);
    expect(filter("date", cells, undefined)).toEqual(cells);
  });
});
