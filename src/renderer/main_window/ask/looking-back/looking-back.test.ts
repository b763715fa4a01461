/*
 * Checks the sentences that the user reads about two compared answers and about the price of a
 * grade. Both tests are tables that call the pure functions directly, so no window, store or model
 * is needed.
 */
import { expect, it } from "vitest";
import { describeDifference } from "./describe-difference.ts";
import { describeGradingCost } from "./describe-grading-cost.ts";

// The last two columns may be left out: then both runs have a tool result in common and their
// steps are known.
it.each([
  [4000, 1, "This one took 4 s longer. They went different ways from the 2nd tool on."],
  [-61_000, 10, "This one took 61 s less. They went different ways from the 11th tool on."],
  [20, null, "Both took equally long. Neither used a tool.", { "agent.execution.started": 1 }],
  [null, null, "Both used the same tools, in the same order."],
  [20, 0, "Both took equally long.", { "agent.execution.started": 1 }, false],
  [null, 2, "They went different ways from the 3rd tool on."],
  [null, 0, "Only this one used tools.", { "agent.execution.started": 1 }],
])(
  "tells how two answers differ by %j ms, from tool %j on",
  (durationDeltaMs, step, text, commonByType: object = { "agent.tool.result": 1 }, areStepsKnown = true) => {
    // A step means that the runs parted, so this run then gets a tool result of its own.
    const onlyInA = step === null ? [] : [{ type: "agent.tool.result" }];
    const difference = {
      onlyInA,
      onlyInB: [],
      durationDeltaMs,
      trajectoryDivergenceStep: step,
      commonByType,
      areStepsKnown,
    };
    expect(describeDifference(difference as never)).toBe(text);
  },
);

// Each row prices 4000 characters, which makes 1000 + 800 = 1800 prompt tokens; only the model
// differs.
it.each([
  ["gpt-5.5", "internal-cloud", "That costs about $0.07."],
  ["claude-haiku-4-5-20251001", "internal-cloud", "That costs under $0.01."],
  ["unheard-of", "internal-cloud", "What that costs is not known here."],
  ["gemma", "internal-local", "That costs nothing."],
] as const)("tells what a grade by %s costs", (providerModelId, runtime, text) => {
  const executionTargetId = `openai:${providerModelId}`;
  expect(describeGradingCost(4000, { providerModelId, runtime, executionTargetId })).toBe(text);
});
