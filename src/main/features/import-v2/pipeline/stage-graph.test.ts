import { expect, it } from "vitest";
import type { ContextPipelineStage } from "./context-pipeline-stage.ts";
import { CyclicDependencyError } from "./cyclic-dependency-error.ts";
import { StageGraph } from "./stage-graph.ts";

function stage(name: string, requiresMetadata: string[] = [], requiresTables: string[] = []) {
  const table = `${name}_table`;
  return { name, requiresMetadata, requiresTables, providesTable: table, providesMetadata: name } as const;
}

function namesOf(stages: readonly Pick<ContextPipelineStage, "name">[]): string {
  return stages.map(({ name }) => name).join(" ");
}

function graphOf(...stages: ReturnType<typeof stage>[]): StageGraph {
  return new StageGraph(stages.map((each) => ({ ...each, execute: async () => {} })));
}

it("runs each stage after those that it needs, and else keeps their order", () => {
  const graph = graphOf(
    stage("write", ["compare"]),
    stage("deduplicate", ["read"], ["read_table"]),
    stage("compare", ["read", "given from outside"]),
    stage("read"),
  );
  expect(namesOf(graph.sort())).toBe("read deduplicate compare write");
  expect(graph.group().map(namesOf)).toEqual(["read", "deduplicate compare", "write"]);
});

it("names the stages that wait for each other", () => {
  const graph = graphOf(stage("read"), stage("c", ["b"]), stage("a", ["b", "read"]), stage("b", ["a"]));
  expect(() => graph.sort()).toThrow(CyclicDependencyError);
  try {
    graph.sort();
  } catch (error) {
    const { cycle } = error as CyclicDependencyError;
    expect(cycle).toHaveLength(3);
    expect(cycle[0]).toBe(cycle[2]);
  }
  expect(graph.group().map(namesOf)).toEqual(["read"]);
});
