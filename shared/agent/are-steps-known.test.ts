/*
 * Checks by a table of runs that the steps still on record are compared with the count that the
 * run's end tells.
 */
import { expect, it } from "vitest";
import { areStepsKnown } from "./are-steps-known.ts";

it.each([
  ["of which all is kept", ["agent.step.started", "agent.step.started"], { stepCount: 2 }, true],
  ["whose first step was deleted", ["agent.step.started"], { stepCount: 2 }, false],
  ["that failed before its first step", [], { stepCount: null }, true],
  ["that goes on", ["agent.execution.started", "agent.step.started"], undefined, true],
  ["of which nothing is kept", [], undefined, false],
])("knows whether the steps are still there of a run %s", (_case, types, end, areKnown) => {
  const events = types.map((type) => ({ type, data: {} }));
  // An end without a count, here null, asks for 0 steps; no end at all asks for 1.
  const all = end ? [...events, { type: "agent.execution.failed", data: end }] : events;
  expect(areStepsKnown(all)).toBe(areKnown);
});
