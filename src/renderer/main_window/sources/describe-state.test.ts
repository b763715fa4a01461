/*
 * Checks which label a source gets from its status, the deletions and the import runs together.
 * The source always has the GUID "a"; the cases differ in what is known about it.
 */
import { expect, it } from "vitest";
import type { ImportRun } from "../imports/import-run.ts";
import { describeState } from "./describe-state.ts";
import { NO_DELETIONS } from "./follow-deletion.ts";

/**
 * Without a datastoreGuid, a run belongs to the source whose GUID equals its importId. So the
 * plain run fits source "a", and one with importId "b" needs a datastoreGuid to do so.
 */
const run = (fields: Partial<ImportRun>): ImportRun => ({
  importId: "a",
  vaultId: "v",
  operation: "import",
  state: "running",
  startedAt: 0,
  heardAt: 0,
  datastoreName: "",
  datasourceName: "",
  ...fields,
});
/**
 * Source "a" is 40% gone, which wins over anything its status says.
 */
const deleting = { ...NO_DELETIONS, running: new Map([["a", 40]]) };

it.each([
  ["pending", NO_DELETIONS, [run({})], "Being imported"],
  ["pending", NO_DELETIONS, [run({ state: "completed" })], undefined],
  ["pending", NO_DELETIONS, [run({ state: "interrupted" })], "Not complete"],
  [
    "active",
    NO_DELETIONS,
    [run({ importId: "b", datastoreGuid: "a", operation: "update" })],
    "Being updated",
  ],
  [
    "active",
    NO_DELETIONS,
    [run({ datastoreGuid: "a", operation: "update", state: "waiting", queuePosition: 3 })],
    "Waiting to be updated",
  ],
  ["pending", NO_DELETIONS, [run({ state: "cancelled" }), run({ state: "interrupted" })], "Being removed"],
  ["active", NO_DELETIONS, [run({ importId: "b" })], undefined],
  ["deleting", deleting, [], "Deleting, 40%"],
  ["deleting", NO_DELETIONS, [], "Partly deleted"],
  ["deleting", { ...NO_DELETIONS, done: new Set(["a"]) }, [], "Deleting"],
] as const)("tells what becomes of a source that is %s", (status, deletions, runs, label) => {
  expect(describeState({ guid: "a", status }, deletions, runs)?.label).toBe(label);
});
