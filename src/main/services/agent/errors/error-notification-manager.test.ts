/*
 * Checks the manager that tells the user about errors, against a bus that records events and a
 * stub that takes requests for human input. The tests cover telling once for each execution,
 * keeping keys out of what is sent, telling again after a failed publish, and when a question goes
 * to the user or to an agent's owner. Each test builds its own manager, because the manager
 * remembers which executions it has told of.
 */
import { expect, it, vi } from "vitest";
import type { SerializedContext } from "../../../../../shared/agent/error-notification.ts";
import type { BusEvent } from "../../../core/event-bus/bus-event.ts";
import { ErrorNotificationManager, type HITLRequestDraft } from "./error-notification-manager.ts";

const ADA: SerializedContext = { contextId: "user-ada", actorId: "ada", actorType: "user" };
const AGENT: SerializedContext = { contextId: "c", actorId: "a1", actorType: "agent", ownerId: "ada" };
/**
 * Unusual enough that finding it anywhere in the output means the error's text got through
 * unmasked.
 */
const KEY = "sk-marked-7f3a9c51";

const report = { type: "actionable", category: "provider", executionId: "job-1" } as const;

/**
 * The hook runs before the event is recorded, so an event whose publishing throws is never counted
 * in events.
 */
function createManager(publish = (_event: BusEvent) => {}) {
  const events: BusEvent[] = [];
  const createRequest = vi.fn(async (_draft: HITLRequestDraft) => ({ id: "request-1" }));
  const eventBus = {
    publish: (event: BusEvent) => {
      publish(event);
      events.push(event);
    },
  };
  const manager = new ErrorNotificationManager({ eventBus, hitlManager: { createRequest } });
  return { manager, events, createRequest };
}

it("tells the user once for each execution, without a key that the error quotes", async () => {
  const { manager, events } = createManager();
  const error = Object.assign(new Error(`Bad key ${KEY}`), { code: "E1", metadata: { apiKey: "x" } });
  // Both calls start before either is awaited, so the manager has to note the execution before the
  // first one has finished.
  const [first, second] = await Promise.all([
    manager.notifyFromError({ ...report, error }),
    manager.notifyFromError({ ...report, error }),
  ]);
  expect(events).toHaveLength(1);
  expect(events[0]).toMatchObject({
    id: first.id,
    type: "agent:error:notification",
    severity: "error",
    executionId: "job-1",
    data: first,
    metadata: { source: "agent", rendererChannel: "ui:notifications:error" },
  });
  expect(first).toMatchObject({ title: "LLM Provider Error", technicalDetails: { code: "E1" } });
  // The repeated call still gets a notification back, but without the technical details and
  // without a second event.
  expect(second).not.toHaveProperty("technicalDetails");
  // Covers the published event and the result of the repeated call alike.
  expect(JSON.stringify([events, second])).not.toContain(KEY);

  // Forgets that job-1 was told of, so the same execution can be told of again. The new error's
  // words make it a warning, and the channel follows the severity.
  manager.clearExecution("job-1");
  await manager.notifyFromError({ ...report, error: new Error("Rate limit reached") });
  expect(events[1]).toMatchObject({
    severity: "warning",
    metadata: { rendererChannel: "ui:notifications:warning" },
  });
});

it("may tell of an execution again when telling has failed", async () => {
  // Throws on the first call only; the second attempt goes through.
  const publish = vi.fn().mockImplementationOnce(() => {
    throw new Error("The bus is closed");
  });
  const { manager, events } = createManager(publish);
  // The failure reaches the caller, and the execution must not stay marked as told, or the next
  // call would publish nothing.
  await expect(manager.notifyFromError(report)).rejects.toThrow("The bus is closed");
  await manager.notifyFromError(report);
  expect(events).toHaveLength(1);
});

it("asks the owner of an agent, with the question that a recovery action brings", async () => {
  const { manager, createRequest } = createManager();
  const hitlTemplate = { type: "input", inputData: { label: "API Key", inputType: "password" } } as const;
  // No executionId is given, so the request below is expected to carry the notification's own id
  // in its place.
  const notification = await manager.notify({
    type: "actionable",
    category: "configuration",
    severity: "error",
    retryable: false,
    title: "API Key Required",
    message: "No key",
    requiresConfigChange: true,
    contextMetadata: AGENT,
    technicalDetails: { metadata: { providerType: "openai" } },
    recoveryActions: [{ id: "open", label: "Open", type: "configure", hitlTemplate }],
  });
  expect(notification.hitlRequestId).toBe("request-1");
  // The agent is the one who asks, but the answer is awaited from its owner: ownerId "ada" becomes
  // the context "user-ada".
  expect(createRequest).toHaveBeenCalledWith({
    ...hitlTemplate,
    executionId: notification.id,
    title: "API Key Required",
    description: "No key",
    requestedBy: AGENT,
    respondTo: { contextId: "user-ada", actorId: "ada", actorType: "user", actorName: "Owner" },
    metadata: {
      errorNotification: {
        requiresConfigChange: true,
        technicalDetails: { metadata: { providerType: "openai" } },
      },
    },
  });
});

it("asks nothing that no answer can mend, and tells the user even when nobody can be asked", async () => {
  const { manager, events, createRequest } = createManager();
  // There is a user to ask, but no recovery action with a hitlTemplate, so there is no question.
  const told = await manager.notifyFromError({ ...report, error: new Error("Gone"), contextMetadata: ADA });
  expect(told).not.toHaveProperty("hitlRequestId");
  expect(createRequest).not.toHaveBeenCalled();

  // Leaves an agent without an owner, hence nobody to send the question to.
  const { ownerId: _, ...orphan } = AGENT;
  // Used up by the first round of the loop, where ADA can be asked but storing the request fails.
  createRequest.mockRejectedValueOnce(new Error("The database is locked"));
  const hitlTemplate = { type: "input" } as const;
  for (const [index, contextMetadata] of [ADA, orphan, undefined].entries()) {
    const asked = await manager.notifyFromError({
      ...report,
      executionId: `job-${index + 2}`,
      contextMetadata,
      recoveryActions: [{ id: "open", label: "Open", type: "configure", hitlTemplate }],
    });
    expect(asked).not.toHaveProperty("hitlRequestId");
  }
  // One event from job-1 and three from the loop: a question that can't be asked doesn't keep the
  // notification from going out.
  expect(events).toHaveLength(4);
  // Only the round with ADA gets as far as a request; the orphan and the missing context stop
  // before it.
  expect(createRequest).toHaveBeenCalledTimes(1);
});
