/*
 * Checks how two stored runs are compared, using events published to a test store. The shared
 * helper publishes three runs of known length, cost and tools, disposes of the router and hands
 * back the raw connection that the diff reads. Two tests go through the whole diff, with and
 * without receipts, and the last one only through the comparison of two lists.
 */
import { expect, it } from "vitest";
import { openTestStore } from "../../event-store/testing/open-test-store.ts";
import { Run } from "../../receipts/run.ts";
import { EventStoreDiff } from "./event-store-diff.ts";
import { computeTrajectoryDivergence } from "./run-trajectory.ts";

const TYPES = ["agent.execution.started", "agent.tool.result", "agent.execution.completed"];

async function openRuns() {
  const { connection, router, publish } = await openTestStore(TYPES);
  // Each tool adds 100 to the time between start and end, so run a with three tools takes 300 and
  // run b with one takes 100.
  const run = (correlationId: string, startedAt: number, tools: readonly string[], end: object) => {
    const tell = (type: string, data: object, minute: number) =>
      publish(type, data, { correlationId, executionId: correlationId, timestamp: startedAt + minute });
    tell("agent.execution.started", {}, 0);
    for (const name of tools) tell("agent.tool.result", { "gen_ai.tool.name": name }, 1);
    tell("agent.execution.completed", end, 100 * tools.length);
  };
  // Run a tells its cost under one key and run b under the other, so both have to be read. The
  // free run tells none, which must give null and not 0.
  run("a", 1000, ["search", "open", "cite"], { "kestrune.run.total_cost_usd": 0.5 });
  run("b", 5000, ["search"], { cost: 0.25 });
  run("free", 9000, [], {});
  router.dispose();
  return connection.raw;
}

it("tells what one run did, cost and took more than the other", async () => {
  const diff = new EventStoreDiff(await openRuns());
  const result = await diff.diff({ runA: "a", runB: "b" });
  expect(result).toMatchObject({
    commonByType: { "agent.execution.started": 1, "agent.tool.result": 1, "agent.execution.completed": 1 },
    costDelta: 0.25,
    durationDeltaMs: 200,
    trajectoryDivergenceStep: 1,
    onlyInB: [],
    onlyInA: [{ data: {} }, { data: {} }],
  });
  // With the runs swapped, the two surplus results move to the other side, and includePayloads
  // lets their tool names through.
  const reverse = await diff.diff({ runA: "b", runB: "a", includePayloads: true });
  expect(reverse.onlyInB.map(({ data }) => data["gen_ai.tool.name"])).toEqual(["open", "cite"]);
  expect(await diff.diff({ runA: "a", runB: "a" })).toMatchObject({
    onlyInA: [],
    onlyInB: [],
    costDelta: 0,
    durationDeltaMs: 0,
    trajectoryDivergenceStep: null,
  });
  expect(await diff.diff({ runA: "a", runB: "free" })).toMatchObject({ costDelta: null });
  expect(await diff.diff({ runA: "a", runB: "unknown" })).toMatchObject({ durationDeltaMs: null });
});

it("trusts receipts where both runs have one", async () => {
  const connection = await openRuns();
  const receipt = { steps: [{ actionId: "search", invocationId: "1" }, { actionId: "model.respond" }] };
  // At first only run a has a receipt, so the events decide and the step is 1. Once b is known
  // too, both get the same receipt and no step differs, although their events still do.
  const known = new Set(["a"]);
  const receipts = { get: async (id: string) => (known.has(id) ? new Run(receipt as never) : undefined) };
  const diff = new EventStoreDiff(connection, receipts);
  expect(await diff.diff({ runA: "a", runB: "b" })).toMatchObject({ trajectoryDivergenceStep: 1 });
  known.add("b");
  expect(await diff.diff({ runA: "a", runB: "b" })).toMatchObject({ trajectoryDivergenceStep: null });
});

it.each([
  [["a", "b"], ["a", "b", "c"], 2],
  [["a", "x"], ["a", "b"], 1],
  [[], [], null],
])("%j and %j part at %s", (trajectoryA, trajectoryB, step) => {
  expect(computeTrajectoryDivergence({ trajectoryA, trajectoryB })).toBe(step);
});
