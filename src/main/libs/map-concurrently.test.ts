import { expect, it } from "vitest";
import { mapConcurrently } from "./map-concurrently.ts";
import { wait } from "./wait.ts";

it("keeps the order and the limit", async () => {
  let running = 0;
  let most = 0;
  const results = await mapConcurrently([3, 1, 2, 0], 2, async (delay) => {
    running += 1;
    most = Math.max(most, running);
    await wait(delay);
    running -= 1;
    return delay * 10;
  });
  expect(results).toEqual([30, 10, 20, 0]);
  expect(most).toBe(2);
});

it("begins nothing more after a failure and leaves nothing running", async () => {
  const begun: number[] = [];
  const ended: number[] = [];
  const work = mapConcurrently([1, 2, 3, 4, 5], 2, async (item) => {
    begun.push(item);
    await wait(item * 10);
    if (item === 1) throw new Error("Frost");
    ended.push(item);
  });
  await expect(work).rejects.toThrow("Frost");
  expect(ended).toEqual([2]);
  await wait(20);
  expect(begun).toEqual([1, 2]);
});
