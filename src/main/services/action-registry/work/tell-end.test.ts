/*
 * Tests what startAndTellEnd answers about imports that end, fail, are refused or take too long.
 * The helper begin starts one as a call from outside, the tests publish its end on a real event
 * bus, and fake timers move the clock, so waits of many seconds pass at once.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { ImportV2EventType } from "../../../../../shared/channels/import.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { agentContext, userContext } from "../../../database/testing/test-contexts.ts";
import { wait } from "../../../libs/wait.ts";
import { testInvocation } from "../testing/test-invocation.ts";
import { startAndTellEnd } from "./tell-end.ts";

const { OPERATION_COMPLETED, UPDATE_OPERATION_FAILED } = ImportV2EventType;
const FULL = { error: { message: "The disk is full." } };

/**
 * Shared by the tests, which can still use the id "a" again: each call follows ends in a map of
 * its own and unsubscribes once it has answered.
 */
const bus = new CentralEventBus();
const end = (type: string, importId: string, details: object = {}) =>
  bus.publish(createBusEvent({ type, category: "SYSTEM", severity: "info", data: { importId, ...details } }));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * What beforeAnswer does happens after the ends are being followed but before the id is answered.
 * The details are spread last, so they can replace the surface.
 */
function begin(answer: object, beforeAnswer: () => void | Promise<void> = () => {}, details: object = {}) {
  const start = async () => {
    await beforeAnswer();
    return answer;
  };
  const invocation = testInvocation(userContext("vault-1a"), { surface: "mcp", ...details });
  return startAndTellEnd(start, (all) => `${all.length} done.`, bus, invocation);
}

it("answers an agent how what it has started has ended, even if that was at once", async () => {
  const started = { accepted: true, importId: "a", message: "Started" };
  // The end is published before the answer with its id exists. It must be kept until somebody
  // waits for that id.
  const failed = begin(started, () => end(UPDATE_OPERATION_FAILED, "a", FULL));
  expect(await failed).toEqual({ ...started, success: false, message: "The disk is full." });

  // Here "b" ends before the answer and "c" a second after it. The answer has to wait for both and
  // counts one completion and one failure of two.
  const several = begin({ ...started, importIds: ["b", "c"] }, () => end(OPERATION_COMPLETED, "b"));
  await vi.advanceTimersByTimeAsync(1000);
  end(UPDATE_OPERATION_FAILED, "c", FULL);
  const message = "1 done. 1 of 2 have failed: The disk is full.";
  expect(await several).toMatchObject({ success: true, message });
});

it("answers after 15 seconds that the work goes on, and at once that it never began", async () => {
  const refusal = { accepted: false, importId: "a", message: "No such file" };
  // No timer is advanced, so this would hang if a refusal waited for an end.
  expect(await begin(refusal)).toEqual({ ...refusal, success: false });
  const started = { accepted: true, importId: "a", message: "Started" };
  const long = begin(started);
  // No id is known after 5 seconds, so the answer holds the message alone. For a call made now,
  // those 5 seconds leave 10 of the 15 to wait.
  const copying = begin(started, () => wait(60_000));
  await vi.advanceTimersByTimeAsync(15_000);
  const message = "Still at work. Kestrune's window tells under “Tasks” how it ends.";
  expect(await long).toEqual({ accepted: true, importId: "a", message });
  expect(await copying).toEqual({ message });
});

it("answers a program outside at once, with the id, if the person took so long to allow it", async () => {
  const started = { accepted: true, importId: "a", message: "Started" };
  const message = expect.stringContaining("Still at work");
  // With 18 of 15 seconds gone, the time left is cut to 0 rather than negative. The id is still
  // waited for, which takes 500 ms here.
  const allowed = { calledAt: Date.now() - 18_000 };
  const outside = begin(started, () => wait(500), allowed);
  await vi.advanceTimersByTimeAsync(600);
  expect(await outside).toEqual({ accepted: true, importId: "a", message });
  const refusal = { accepted: false, message: "No such file" };
  // The refusal is told although no time is left, since start has already answered when the wait
  // for the end begins.
  const refused = begin(refusal, () => wait(500), allowed);
  await vi.advanceTimersByTimeAsync(600);
  expect(await refused).toEqual({ ...refusal, success: false });

  // In the app, the time since the call doesn't count: the full 15 seconds remain, and an end
  // after 10 is still told. The agent's context makes it wait at all.
  const inWindow = begin(started, undefined, { ...allowed, surface: "in-app", ctx: agentContext("trusted") });
  await vi.advanceTimersByTimeAsync(10_000);
  end(OPERATION_COMPLETED, "a");
  expect(await inWindow).toMatchObject({ success: true, message: "1 done." });
});
