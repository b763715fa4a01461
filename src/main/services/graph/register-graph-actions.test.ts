import { expect, it } from "vitest";
import { ActionRegistry } from "../action-registry/action-registry.ts";
import { testAction } from "../action-registry/testing/test-action.ts";
import { registerGraphActions } from "./register-graph-actions.ts";

const logger = { info: () => {}, warn: () => {} };
const actions = ["findNode", "traverse", "explainEdge"].map((name) =>
  testAction({ id: `graph.read.${name}`, domain: "graph" }),
);

it("registers all actions of the graph or none", () => {
  const registry = new ActionRegistry();
  registry.register(actions[1]!);
  expect(() => registerGraphActions(registry, actions, logger)).toThrow("already registered");
  expect(registry.deregisterDomain("graph")).toBe(0);
  registerGraphActions(registry, actions, logger);
  expect(registry.deregisterDomain("graph")).toBe(3);
});
