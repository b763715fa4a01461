import { expect, it } from "vitest";
import { mapAhead } from "./map-ahead.ts";

it("begins some items before they are asked for, and keeps their order", async () => {
  const begun: number[] = [];
  const results = mapAhead([30, 10, 20, 0], 3, async (delayMs) => {
    begun.push(delayMs);
    await new Promise((resolve) => setTimeout(resolve, delayMs));
    return delayMs;
  });
  expect([(await results.next()).value, begun]).toEqual([30, [30, 10, 20]]);
  const others: number[] = [];
  for await (const result of results) others.push(result);
  expect(others).toEqual([10, 20, 0]);
});
