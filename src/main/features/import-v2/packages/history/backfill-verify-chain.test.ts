import { expect, it } from "vitest";
import { createRandomHistory } from "./testing/block-history.ts";

it.each([1, 2, 3])("verifies every event but the newest (history %i)", async (seed) => {
  const history = await createRandomHistory(seed, 6);
  const { results } = await history.verifyChain();
  const verified = [...history.states.keys()].slice(0, -1);
  expect(results).toMatchObject(verified.map((sequence) => ({ sequence, verdict: "v2-invertibility" })));
  expect((await history.verifyChain({ onlyUnverified: true })).results).toEqual([]);
});
