import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import type { ApprovalPayload } from "../../../../../shared/actions/approval-payload.ts";
import { VAGUE_QUESTION } from "../../../../../shared/actions/list-approval-facts.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { userContext } from "../../../database/testing/test-contexts.ts";
import { ApprovalDesk } from "../../agent/approvals/approval-desk.ts";
import { openApprovals } from "../../agent/approvals/testing/open-approvals.ts";
import { getFlagCache } from "../../settings/flag-cache.ts";
import { TerminalHITLBridge } from "./terminal-hitl-bridge.ts";

afterEach(() => DIContainer.getInstance().reset());

/** A bridge to the questions that agents really ask. */
async function start() {
  const { manager, eventBus, contextService } = await openApprovals();
  const desk = new ApprovalDesk({
    manager,
    contextService,
    getSecretStore: () => ({ async saveSecret() {} }),
  });
  const send = vi.fn(async (_message: { chatId: string; text: string }) => {});
  const bridge = new TerminalHITLBridge({
    eventBus,
    send,
    logger: OTelLoggerFactory.getLogger("test"),
    listOpenRequests: () => manager.queryRequests({ status: "pending" }),
    respondToConnectionHITL: (requestId, accepted) => desk.respondToConnectionHITL(requestId, accepted),
  });
  bridge.start();
  onTestFinished(() => bridge.stop());
  const { actorId } = userContext();
  const ask = (agentId = "connection:vault-1", runExecutionId = "run-1", approvalData?: ApprovalPayload) =>
    manager.createRequest({
      ...(approvalData && { approvalData }),
      executionId: "action-1",
      type: "approval",
      title: "Delete a note",
      metadata: { runExecutionId },
      requestedBy: { actorId: agentId, actorType: "agent" },
      respondTo: { actorId, actorType: "user" },
    } as never);
  return { ask, bridge, manager, send };
}

it("asks in the chat that began the run, and passes on the answer", async () => {
  const { ask, bridge, manager, send } = await start();
  bridge.trackTurn("run-1", "7", "telegram:7");
  const { id } = await ask();
  expect(send).toHaveBeenCalledExactlyOnceWith({
    chatId: "7",
    // Nothing says which one.
    text: `Approval required: Delete a note\n\n${VAGUE_QUESTION}`,
    keyboard: {
      inline_keyboard: [
        [
          { text: "Approve", callback_data: `c:${id}:a` },
          { text: "Deny", callback_data: `c:${id}:d` },
        ],
      ],
    },
  });
  expect(await bridge.handleConfirm(id, false)).toBe(true);
  expect(await manager.getResponse(id)).toMatchObject({ accepted: false });
});

it("tells what exactly would be allowed, with a sign for what is hidden in it", async () => {
  const { ask, bridge, send } = await start();
  bridge.trackTurn("run-1", "7", "telegram:7");
  const inputSummary = [
    { label: "File", value: "notes\u202Etxt.exe" },
    { label: "Text", value: "Dear Bo… (900 characters in all)", isCut: true },
  ];
  await ask("connection:vault-1", "run-1", {
    action: "Write",
    affects: "Garden",
    inputSummary,
    sideEffectClass: "destructive",
    reversibility: "irreversible",
  });
  expect(send.mock.calls[0]?.[0].text.split("\n")).toEqual([
    "Approval required: Delete a note",
    "",
    "Concerns: Garden",
    "File: notes\uFFFDtxt.exe",
    "Text: Dear Bo… (900 characters in all)",
    "",
    "Kestrune shows all of it on your computer.",
    "",
    "This can’t be undone.",
  ]);
});

it("asks what a run has asked while no bot was there", async () => {
  const { ask, bridge, manager, send } = await start();
  const { id } = await ask();
  const { id: withdrawn } = await ask();
  await manager.cancelRequest(withdrawn);
  await ask("connection:vault-1", "run-2");
  expect(send).not.toHaveBeenCalled();
  bridge.resumeTurn("run-1", "7", "telegram:7");
  await vi.waitFor(() => expect(send).toHaveBeenCalled());
  expect(send.mock.calls).toMatchObject([
    [{ chatId: "7", keyboard: { inline_keyboard: [[{ callback_data: `c:${id}:a` }, {}]] } }],
  ]);
});

it("says so when an answer comes too late to count", async () => {
  const { ask, bridge, manager } = await start();
  bridge.trackTurn("run-1", "7", "telegram:7");
  const { id: answered } = await ask();
  expect(await bridge.handleConfirm(answered, false)).toBe(true);
  const { id: withdrawn } = await ask();
  await manager.cancelRequest(withdrawn);
  expect([
    await bridge.handleConfirm(answered, true),
    await bridge.handleConfirm(withdrawn, true),
    await bridge.handleConfirm("unknown", true),
  ]).toEqual([false, false, false]);
  expect(await manager.getResponse(answered)).toMatchObject({ accepted: false });
});

it("leaves to the window what no chat has begun, what other agents ask, and all once it is switched off", async () => {
  const { ask, bridge, send } = await start();
  bridge.trackTurn("run-1", "7", "telegram:7");
  await ask("connection:vault-1", "run-of-the-window");
  await ask("project:vault-1:7");
  getFlagCache().update("user-1", { "terminal-connection-policy-enabled": false });
  await ask();
  getFlagCache().update("user-1", { "terminal-connection-policy-enabled": true });
  bridge.clearTurn("run-1");
  await ask();
  expect(send).not.toHaveBeenCalled();
});
