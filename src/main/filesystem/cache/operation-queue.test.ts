/*
 * Follows five operations through a queue with two places. Promises that the test settles by hand
 * decide when each one ends, and `started` records which were let in.
 */
import { expect, it } from "vitest";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { OperationQueue } from "./operation-queue.ts";

OTelLoggerFactory.setLogLevel("error");

it("runs a bounded number of operations in their order, and cancels only those that wait", async () => {
  const queue = new OperationQueue(2);
  const operations = Array.from({ length: 5 }, () => Promise.withResolvers<string>());
  const started: number[] = [];
  const results = operations.map(({ promise }, index) =>
    queue.execute(() => {
      started.push(index);
      return promise;
    }),
  );
  expect(queue.getStats()).toEqual({ active: 2, queued: 3, maxConcurrent: 2, utilizationPercent: 100 });

  // A failure frees its place as a success does, so the third operation starts.
  operations[1]!.reject(new Error("Frost"));
  await expect(results[1]).rejects.toThrow("Frost");
  expect(started).toEqual([0, 1, 2]);

  queue.clear();
  await expect(results[3]).rejects.toMatchObject({ code: "CANCELLED" });
  await expect(results[4]).rejects.toMatchObject({ code: "CANCELLED" });

  // Asked for while two operations still run, so it resolves only when the last of them has ended.
  const idle = queue.onIdle();
  operations[0]!.resolve("first");
  operations[2]!.resolve("third");
  await idle;
  expect(await Promise.all([results[0], results[2]])).toEqual(["first", "third"]);
  expect(queue.getActiveCount()).toBe(0);
  expect(await queue.execute(async () => "later")).toBe("later");
});
