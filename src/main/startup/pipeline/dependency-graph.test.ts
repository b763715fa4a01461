/*
 * Checks how steps are sorted into levels, and how impossible graphs are refused. Graphs are
 * written as short lines of text, which graphOf turns into entries. An unknown dependency fails on
 * construction, whereas a circle shows up only when the levels are asked for.
 */
import { describe, expect, it } from "vitest";
import { DependencyGraph } from "./dependency-graph.ts";

/** "b: a c" stands for a step "b" that depends on "a" and "c". */
function graphOf(...lines: string[]): DependencyGraph {
  return new DependencyGraph(
    lines.map((line) => {
      const [id, dependencies] = line.split(":");
      // "b: a c" gives ["a", "c"]. A line without a colon has no dependencies, and the filter
      // drops the empty strings that split leaves behind.
      return { id: id!, dependsOn: dependencies?.trim().split(" ").filter(Boolean) ?? [] };
    }),
  );
}

describe("DependencyGraph", () => {
  it("puts each step into the first level after all that it depends on", () => {
    const graph = graphOf(
      "globals",
      "directories: globals",
      "core: directories protocol",
      "register: globals",
      "protocol: register",
      "window: core register",
    );
    // Although "core" is listed before "protocol", it has to wait for it and so lands in level 3.
    expect(graph.getExecutionLevels()).toEqual([
      { level: 0, stepIds: ["globals"], parallel: false },
      { level: 1, stepIds: ["directories", "register"], parallel: true },
      { level: 2, stepIds: ["protocol"], parallel: false },
      { level: 3, stepIds: ["core"], parallel: false },
      { level: 4, stepIds: ["window"], parallel: false },
    ]);
    expect(graph.getExecutionOrder().at(-1)).toBe("window");
    expect(graph.getParallelismFactor()).toBe(6 / 5);
    expect(graph.getDependents("register")).toEqual(["protocol", "window"]);
    expect(graph.canRun("core", new Set(["directories"]))).toBe(false);
    // A step that the graph doesn't know has no dependencies, so nothing holds it back.
    expect(graph.canRun("unknown", new Set())).toBe(true);
  });

  it("has no levels without steps", () => {
    expect(graphOf().getExecutionLevels()).toEqual([]);
    expect(graphOf().getParallelismFactor()).toBe(1);
  });

  it("refuses a dependency that is no step", () => {
    expect(() => graphOf("a", "b: a c")).toThrow('Step "b" depends on unknown step "c"');
  });

  // In the last case "entry" merely leads to the circle between "x" and "y", so it must not appear
  // in the reported cycle.
  it.each([
    [["a: a"], ["a", "a"]],
    [
      ["a: b", "b: c", "c: a"],
      ["a", "b", "c", "a"],
    ],
    [
      ["free", "entry: free x", "x: y", "y: free x"],
      ["x", "y", "x"],
    ],
  ])("names the circle in %j", (lines, cycle) => {
    expect(() => graphOf(...lines).getExecutionLevels()).toThrow(
      expect.objectContaining({ cycle, message: `Cyclic dependency detected: ${cycle.join(" -> ")}` }),
    );
  });
});
