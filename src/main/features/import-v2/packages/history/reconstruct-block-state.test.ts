import { expect, it } from "vitest";
import { createRandomHistory } from "./testing/block-history.ts";

it.each([1, 2, 3, 4, 5])(
  "gives back every state that a datastore went through (history %i)",
  async (seed) => {
    const history = await createRandomHistory(seed, 6);
    for (const [sequence, state] of history.states) expect(await history.rebuild(sequence)).toEqual(state);
  },
);
