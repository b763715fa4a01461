/*
 * Exercises HITLManager together with a store and an event bus, both supplied by openApprovals,
 * and judges it by what is stored, what is announced and what is refused. Each test opens its own
 * set, so no questions carry over. Where stored data has to be damaged, a test writes to the store
 * directly and so gets past the manager's checks.
 */
import { describe, expect, it, vi } from "vitest";
import { HITLEventType } from "../../../../../shared/agent/hitl-event-type.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { HITLQuestion } from "./hitl-manager.ts";
import { HITLManager } from "./hitl-manager.ts";
import { sanitizePendingHITLRequests } from "./sanitize-pending-hitl-requests.ts";
import { openApprovals } from "./testing/open-approvals.ts";

// Dropped cards and grants that can't be remembered are logged as warnings, which this level
// leaves out of the test output.
OTelLoggerFactory.setLogLevel("error");

const ADA = { contextId: "context-1", actorId: "ada", actorType: "user" } as const;
/**
 * It has no expiresInMs, so the default lifetime applies, and no actionId in its metadata, so it
 * doesn't count as the question of a waiting action.
 */
const QUESTION: HITLQuestion = {
  executionId: "run-1",
  type: "approval",
  requestedBy: ADA,
  respondTo: ADA,
  title: "Tidy up?",
};

describe("HITLManager", () => {
  it("takes the answer of whoever was asked, once", async () => {
    const { manager, answer } = await openApprovals();
    const request = await manager.createRequest(QUESTION);
    // One day in milliseconds, the manager's default.
    expect(request.expiresAt).toBe(request.createdAt + 86_400_000);
    // Each responder differs from ADA in one respect, because the id is compared before the type
    // and each mismatch has its own message.
    for (const [respondedBy, refusal] of [
      [{ ...ADA, actorId: "bob" }, "Unauthorized: Expected user ada, got user bob"],
      [{ ...ADA, actorType: "agent" }, "Unauthorized: Expected actor type user, got agent"],
    ] as const) {
      await expect(answer(request, true, { respondedBy })).rejects.toThrow(refusal);
    }
    // The refused attempts left the request pending, so it can still be answered. A "no" closes it
    // just as a "yes" would.
    await answer(request, false, { comment: "Not now" });
    expect(await manager.getResponse(request.id)).toMatchObject({ accepted: false, comment: "Not now" });
    await expect(answer(request, true)).rejects.toThrow(`HITL request ${request.id} is already responded`);
  });

  // Either sign is enough by itself for the typed value to be removed: a password field, or an
  // error that calls for a change of configuration.
  it.each([
    { inputData: { label: "API Key", inputType: "password" } },
    { metadata: { errorNotification: { requiresConfigChange: true } } },
  ])("neither keeps nor announces a key that was typed into the answer to %o", async (details) => {
    const { manager, answer, eventBus, store } = await openApprovals();
    const seen: unknown[] = [];
    eventBus.subscribe((event) => seen.push(event));
    const request = await manager.createRequest({ ...QUESTION, type: "input", ...details });
    await answer(request, true, { data: { inputValue: "sk-secret", userInitiated: true } });
    // The stored answer joins the announced events, so that one search covers both.
    seen.push(await store.getResponse(request.id));
    // Shows that the rest of the data got through. Without this, the next check would also pass if
    // all the data had been dropped.
    expect(JSON.stringify(seen)).toContain('"userInitiated":true');
    expect(JSON.stringify(seen)).not.toContain("sk-secret");
  });

  it("remembers exactly the action that was allowed for good", async () => {
    const onApprovalRemembered = vi.fn(async () => {});
    const { manager, answer } = await openApprovals({ onApprovalRemembered });
    const actor = { id: "project:vault-1:1", type: "agent" };
    const ask = async (
      sideEffectClass: string,
      accepted: boolean,
      rememberForAgent: boolean,
      details: object = {},
    ) => {
      const approvalData = { action: "Tidy the notes", sideEffectClass, actor };
      const metadata = { actionId: "note.tidy", ...details };
      await answer(await manager.createRequest({ ...QUESTION, approvalData, metadata }), accepted, {
        rememberForAgent,
      });
    };
    // These four calls each miss one condition: the action only reads, the answer is no,
    // remembering wasn't chosen, or the question came from outside.
    await ask("read", true, true);
    await ask("write", false, true);
    await ask("write", true, false);
    await ask("write", true, true, { isFromOutside: true });
    expect(onApprovalRemembered).not.toHaveBeenCalled();
    // The last answer must still succeed although remembering fails; otherwise ask would reject
    // and the test with it.
    onApprovalRemembered.mockRejectedValue(new Error("The disk is full"));
    await ask("write", true, true);
    // The id comes from the metadata, not from the card's "Tidy the notes".
    expect(onApprovalRemembered).toHaveBeenCalledExactlyOnceWith({
      actionId: "note.tidy",
      sideEffectClass: "write",
      actor,
    });
  });

  it("asks without a card that can't be shown, but never about a plan that can't", async () => {
    const { manager } = await openApprovals();
    const fact = (value: string) => [{ label: "Text", value }];
    // The list with an empty value takes 29 characters, so 4067 times "x" gives exactly 4096,
    // which is kept, and one more gives 4097, which isn't. The 4000 "ü" would fit if characters
    // were counted, but they take 8000 bytes in UTF-8.
    const frame = JSON.stringify(fact("")).length;
    const cards: [unknown, boolean][] = [
      [{ action: "Tidy", inputSummary: fact("x".repeat(4096 - frame)) }, true],
      [{ action: "Tidy", inputSummary: fact("x".repeat(4097 - frame)) }, false],
      [{ action: "Tidy", inputSummary: fact("ü".repeat(4000)) }, false],
      [{ action: "Tidy", riskLevel: "critical" }, false],
      [{ description: "Something" }, false],
    ];
    for (const [approvalData, isKept] of cards) {
      // The manager leaves the field out altogether when it drops a card, so the presence of the
      // key is what tells.
      expect("approvalData" in (await manager.createRequest({ ...QUESTION, approvalData }))).toBe(isKept);
    }
    const inputs: Record<string, unknown> = {};
    // An object that contains itself can't be turned into JSON, so its size can't be measured.
    inputs.self = inputs;
    const plan = { totalCostEstimate: 0, affectsBlockCount: 1, confidence: "high" };
    const preview = { runId: "run-1", actionId: "note.tidy", hasCompensation: false, resolvedBlockIds: [4] };
    const askAbout = (step: object) =>
      manager.createRequest({
        ...QUESTION,
        type: "plan-preview",
        planPreviewData: { ...preview, plan: { ...plan, steps: [{ actionId: "note.tidy", ...step }] } },
      });
    await expect(askAbout({ inputs })).rejects.toThrow(
      "HITL plan-preview payload validation failed: PlanStep.inputs exceeds 4 KB serialized size (unserializable; likely circular)",
    );
    // The five questions with cards were all stored, two of them with their card; the one with the
    // refused plan wasn't stored at all.
    expect(await manager.getRequestsByExecution("run-1")).toHaveLength(cards.length);
    // The same plan without inputs passes, so the inputs alone were the reason for the refusal.
    expect((await askAbout({})).planPreviewData).toMatchObject(preview);
  });

  it("shows a stored question whose card is damaged, and leaves out a damaged plan", async () => {
    const { store, manager } = await openApprovals();
    await store.createRequest({ ...QUESTION, planPreviewData: {} } as never);
    // The card lacks its action, so the question's title takes that place when it is shown.
    await store.createRequest({ ...QUESTION, approvalData: { riskLevel: "low" } } as never);
    const { requests, total } = await manager.getPendingRequestsForActorPaginated("ada");
    // The total still counts the question with the damaged plan, which only the sanitizing step
    // removes.
    expect(total).toBe(2);
    expect(sanitizePendingHITLRequests(requests, { warn: vi.fn() })).toMatchObject([
      { approvalData: { action: "Tidy up?", description: expect.stringContaining("declining") } },
    ]);
  });

  it("withdraws what an execution asks, and tells so", async () => {
    const { manager, eventBus } = await openApprovals();
    const cancelled: unknown[] = [];
    eventBus.subscribe(HITLEventType.REQUEST_CANCELLED, ({ data }) => cancelled.push(data));
    await manager.createRequest(QUESTION);
    await manager.createRequest(QUESTION);
    const { id: requestId } = await manager.createRequest({ ...QUESTION, executionId: "run-2" });
    // Both questions of run-1 go in one step and share one event with count 2. The second call
    // finds nothing and announces nothing.
    expect(await manager.cancelRequestsByExecution("run-1")).toBe(2);
    expect(await manager.cancelRequestsByExecution("run-1")).toBe(0);
    // The calls run in order: the first closes the request, the second finds it closed and
    // publishes no further event.
    expect([await manager.cancelRequest(requestId), await manager.cancelRequest(requestId)]).toEqual([
      true,
      false,
    ]);
    const { requestedBy } = QUESTION;
    expect(cancelled).toEqual([
      { executionId: "run-1", count: 2, requestedBy },
      { requestId, requestedBy },
    ]);
  });

  it("withdraws what an earlier process waited for or only told, and keeps the other questions", async () => {
    const { manager, store, eventBus } = await openApprovals();
    const forAction = await manager.createRequest({ ...QUESTION, metadata: { actionId: "note.tidy" } });
    // The action has to equal FORMER_NOTICE in the manager letter for letter.
    const approvalData = { action: "Acknowledge error and continue" };
    const notice = await manager.createRequest({ ...QUESTION, type: "approval", approvalData });
    const ofJob = await manager.createRequest(QUESTION);
    // A second manager on the same store plays the part of the next process.
    const next = new HITLManager({ store, eventBus });
    await next.initialize();
    for (const { id } of [forAction, notice]) {
      expect(await next.getRequest(id)).toMatchObject({ status: "cancelled" });
    }
    expect(await next.getRequest(ofJob.id)).toMatchObject({ status: "pending" });
    // Stops the interval that initialize started.
    await next.cleanup();
  });
});
