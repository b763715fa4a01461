import { expect, it } from "vitest";
import { chosenTools, toToolLists } from "./tool-lists.ts";

const before = { toolIds: ["read", "write"], searchableToolIds: ["delete"] };

it.each([
  ["more tools", ["read", "write", "delete", "open"], ["read", "write", "open"], ["delete"]],
  ["fewer tools", ["read", "write"], ["read", "write"], []],
  // An empty first list would open everything.
  ["only what was to be found by searching", ["delete"], ["delete"], []],
])("An agent is limited to %s", (_what, chosen, toolIds, searchableToolIds) => {
  const lists = toToolLists(chosen, before);
  expect(lists).toEqual({ toolIds, searchableToolIds });
  expect(new Set(chosenTools(lists))).toEqual(new Set(chosen));
});

it("An agent without a limit has no lists", () => {
  expect(chosenTools(toToolLists(undefined, before))).toBeUndefined();
});
