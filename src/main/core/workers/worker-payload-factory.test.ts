/*
 * Builds payloads through the factory's three ways and feeds them to its `validate`, both intact
 * and with one fault each. One mock context serves all tests, which only copy from it when they
 * need a broken one.
 */
import { describe, expect, it } from "vitest";
import type { WorkerPayloadMetadata } from "./worker-payload.ts";
import { WorkerPayloadFactory } from "./worker-payload-factory.ts";
import { createMockExecutionContext } from "./worker-payload-mock-context.ts";

const context = createMockExecutionContext("user-1", []);

describe("WorkerPayloadFactory", () => {
  it("builds payloads that pass its own check, each with an id of its own", () => {
    // The data is null on purpose: only `undefined` counts as missing.
    const first = WorkerPayloadFactory.createWithContext("utility", null, context);
    const second = WorkerPayloadFactory.createForTest("utility", null, { actorId: "user-2" });
    expect(() => WorkerPayloadFactory.validate(first)).not.toThrow();
    expect(() => WorkerPayloadFactory.validate(second)).not.toThrow();
    // Same arguments as for `first`, so only a fresh id can make the two differ.
    expect(first.taskId).not.toBe(WorkerPayloadFactory.createWithContext("utility", null, context).taskId);
    // Overriding `actorId` leaves the context's own id alone, which is still made from the default
    // test user.
    expect(second.executionContext).toMatchObject({
      id: expect.stringMatching(/^mock-ctx-test-user-\d+$/),
      actorId: "user-2",
    });
  });

  it("lets further metadata name another correlation", () => {
    // Always asks for "run-1", so the results show what the metadata alone changes.
    const build = (metadata?: WorkerPayloadMetadata) =>
      WorkerPayloadFactory.createWithCorrelation("utility", {}, context, "run-1", metadata).metadata;
    expect(build({ priority: "high" })).toEqual({ correlationId: "run-1", priority: "high" });
    // Metadata has the last word, even over the correlation passed as an argument.
    expect(build({ correlationId: "run-2" })).toEqual({ correlationId: "run-2" });
  });

  // Each row breaks one thing and names the message it must lead to, so the checks can be told
  // apart. An empty string is refused like a missing one.
  it.each([
    [{ taskId: "" }, "Payload must have a valid taskId string"],
    [{ poolType: 7 }, "Payload must have a valid poolType string"],
    [{ executionContext: undefined }, "Payload must have a valid executionContext object"],
    [{ executionContext: { ...context, actorId: "" } }, "ExecutionContext must have id, type, and actorId"],
    [
      { executionContext: { ...context, runtime: undefined } },
      "ExecutionContext must have environment, capabilities, and runtime",
    ],
    [{ data: undefined }, "Payload must have data field"],
  ])("refuses a payload with %o", (fault, message) => {
    // The fault is spread last, so an explicit `undefined` wipes out a valid field.
    const payload = { ...WorkerPayloadFactory.createWithContext("utility", {}, context), ...fault };
    expect(() => WorkerPayloadFactory.validate(payload)).toThrow(message);
  });
});
