import { expect, it } from "vitest";
import { ExternalAgentEventType } from "../../../../../shared/agent/external-agent-event-type.ts";
import { buildRuntimeEvent } from "../runtime/external-runtime-event.ts";
import { ExternalTurnRecorder } from "./external-turn-recorder.ts";

const {
  CONTENT_DELTA,
  TOOL_REQUESTED,
  TOOL_COMPLETED,
  APPROVAL_REQUESTED,
  APPROVAL_RESOLVED,
  TURN_COMPLETED,
  TURN_FAILED,
  TURN_CANCELLED,
} = ExternalAgentEventType;

type Step = readonly [type: ExternalAgentEventType, fields: object];

const RUN = {
  runId: "run",
  executionId: "execution",
  threadId: "thread",
  vaultId: "vault",
  externalRuntimeInstanceId: "default-codex",
};

function record(...steps: readonly Step[]) {
  const recorder = new ExternalTurnRecorder();
  const start = { ...RUN, providerKind: "codex", userPrompt: "Hello", scopeLockHash: "hash" } as const;
  recorder.startTurn({ ...start, startedAt: Date.now() - 5 });
  const refs = { ...RUN, externalRuntimeProvider: "codex" } as const;
  const turns = steps.map(([type, fields]) => recorder.record(buildRuntimeEvent(type, refs, { ...fields })));
  return turns.filter((turn) => turn !== undefined);
}

const REFUSED = { content: [{ type: "text", text: "This call was denied." }] };

it("makes one turn of what a program tells, in its order", () => {
  const source = { sourceHandle: "S1", blockId: "1", uri: "kestrune://block/1", rank: 0 };
  const turns = record(
    [CONTENT_DELTA, { delta: "I look. " }],
    [CONTENT_DELTA, { delta: "" }],
    [TOOL_REQUESTED, { toolName: "search", toolCallId: "1", vendorItemId: "item", args: { text: "cats" } }],
    [
      TOOL_COMPLETED,
      {
        toolName: "search",
        toolCallId: "other",
        vendorItemId: "item",
        isError: false,
        result: { content: [{ type: "text", text: "Two cats" }] },
        privateMeta: { citationMap: { S1: source }, projectionVersion: 3, secret: "x" },
      },
    ],
    [TOOL_COMPLETED, { toolName: "read", toolCallId: "2", error: "No such file" }],
    [TOOL_COMPLETED, { toolName: "write", toolCallId: "3", isError: true, result: REFUSED }],
    [CONTENT_DELTA, { delta: "Two do" }],
    [CONTENT_DELTA, { delta: "Two cats.", replacedLength: 6 }],
    [TURN_COMPLETED, { vendorTurnId: "turn-9" }],
    [TURN_FAILED, { diagnosticCode: "late" }],
  );
  expect(turns).toHaveLength(1);
  const [turn] = turns;
  expect(turn).toMatchObject({
    status: "completed",
    terminalReason: "completed",
    assistantText: "I look. Two cats.",
    errors: [],
    vendorRefs: { vendorTurnId: "turn-9" },
    tools: [
      { toolCallId: "1", status: "completed", success: true, output: "Two cats" },
      { toolCallId: "2", status: "completed", error: "No such file" },
      { toolCallId: "3", status: "completed", success: false },
    ],
  });
  expect(turn?.tools[0]?.privateMeta).toEqual({ citationMap: { S1: source } });
  expect(turn?.durationMs).toBeGreaterThanOrEqual(5);
  expect(turn?.orderedParts).toMatchObject([
    { kind: "text", text: "I look. " },
    { kind: "tool_call", toolCallId: "1", args: { text: "cats" } },
    { kind: "tool_result", toolCallId: "1", success: true },
    { kind: "tool_result", toolCallId: "2", success: false, error: "No such file" },
    { kind: "tool_result", toolCallId: "3", success: false, error: "This call was denied." },
    { kind: "text", text: "Two cats." },
  ]);
});

it.each([
  [TURN_FAILED, "failed", "runtime_error", [{ diagnosticCode: "codex_died", recoverable: true }]],
  [TURN_CANCELLED, "cancelled", "cancelled", []],
])("%s keeps half an answer", (type, status, terminalReason, errors) => {
  const end = { diagnosticCode: "codex_died", recoverable: true };
  const [turn] = record([CONTENT_DELTA, { delta: "Half" }], [type, end]);
  expect(turn).toMatchObject({ status, terminalReason, errors, assistantText: "Half" });
});

it("cuts an answer without end, and says so", () => {
  const [turn] = record(
    [CONTENT_DELTA, { delta: "a".repeat(999_999) }],
    [CONTENT_DELTA, { delta: "bcd" }],
    [CONTENT_DELTA, { delta: "e" }],
    [TURN_COMPLETED, {}],
  );
  expect(turn?.assistantText).toHaveLength(1_000_000);
  expect(turn?.assistantText?.endsWith("ab")).toBe(true);
  expect(turn?.warnings).toMatchObject([{ detail: "Assistant text exceeded 1000000 characters" }]);
});

it.each([
  [{ decision: "rejected" }, "denied"],
  [{ decision: "deny" }, "denied"],
  [{ status: "canceled" }, "cancelled"],
  [{ status: "timed-out", decision: "approved" }, "timed_out"],
  [{ status: "odd", decision: "odd" }, "not_required"],
])("understands %o as %s", (answer, status) => {
  const [turn] = record(
    [APPROVAL_REQUESTED, { vendorItemId: "item" }],
    [APPROVAL_REQUESTED, { approvalId: "open" }],
    [APPROVAL_RESOLVED, { vendorItemId: "item", ...answer }],
    [TURN_COMPLETED, {}],
  );
  expect(turn?.approvals).toEqual([
    { approvalId: "item", vendorItemId: "item", status },
    { approvalId: "open", status: "pending" },
  ]);
});

it("takes an answer without a name for one to the question before it", () => {
  const ask = [APPROVAL_REQUESTED, { approvalKind: "Bash" }] as const;
  const refuse = [APPROVAL_RESOLVED, { approvalKind: "Bash", decision: "deny" }] as const;
  const [turn] = record(ask, refuse, ask, refuse, refuse, [TURN_COMPLETED, {}]);
  expect(turn?.approvals).toEqual(
    ["approval-1", "approval-2", "approval-3"].map((approvalId) => ({ approvalId, status: "denied" })),
  );
});
