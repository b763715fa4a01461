import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Options, SDKUserMessage } from "@anthropic-ai/claude-agent-sdk";
import { expect, it } from "vitest";
import type { LocalImageInput } from "../prompt/build-local-image-inputs.ts";
import type { ClaudeRuntimeAdapterOptions } from "./claude-runtime-adapter.ts";
import type { ClaudeAgentClient, ClaudeQueryRequest } from "./client/claude-agent-client.ts";
import { ClaudeSubscriptionPolicyGate } from "./home/claude-subscription-policy-gate.ts";
import { openClaudeTurn } from "./testing/open-claude-turn.ts";

const COMPLETED = { type: "result", subtype: "success", uuid: "item-1", session_id: "session-1" };

/** A turn in which the maker's library says what the test wants. */
function openScriptedTurn(messages: readonly unknown[], options: ClaudeRuntimeAdapterOptions = {}) {
  const requests: ClaudeQueryRequest[] = [];
  const sdkClient: ClaudeAgentClient = {
    async query(request) {
      requests.push(request);
      return (async function* () {
        for (const message of messages) {
          if (message instanceof Error) throw message;
          yield message;
        }
      })();
    },
  };
  const turn = openClaudeTurn({ ...options, sdkClient });
  return {
    ...turn,
    requests,
    told: () => turn.events.slice(1).map(({ type, payload }) => ({ type, payload })),
  };
}

const pieceOf = (text: string, uuid = "item-1") => ({
  type: "stream_event",
  uuid,
  event: { type: "content_block_delta", delta: { type: "text_delta", text } },
});
const failed = (payload: object) => [{ type: "agent.external.turn.failed", payload }];

it.each([
  [
    [{ ...COMPLETED, duration_ms: 20, total_cost_usd: 0.5, usage: { input_tokens: 9 } }],
    [
      {
        type: "agent.external.turn.completed",
        payload: {
          terminalReason: "completed",
          vendorItemId: "item-1",
          durationMs: 20,
          totalCostUsd: 0.5,
          usage: { input_tokens: 9 },
        },
      },
    ],
  ],
  [
    [{ type: "result", subtype: "error_max_turns", errors: [], uuid: "item-1" }],
    failed({ terminalReason: "runtime_error", diagnosticCode: "claude_error_max_turns", detail: "" }),
  ],
  [
    [{ type: "result", errors: ["One", "", "Two"], error: "Three" }],
    failed({ diagnosticCode: "claude_result_error", detail: "One\nTwo\nThree" }),
  ],
  [
    [{ ...COMPLETED, is_error: true, result: "Not logged in · Please run /login" }],
    failed({
      terminalReason: "auth_required",
      diagnosticCode: "claude_auth_required",
      nextAction: "run_claude_login",
    }),
  ],
  [
    [{ type: "system", subtype: "permission_denied", tool_use_id: "item-1", message: "No." }, COMPLETED],
    [
      {
        type: "agent.external.approval.requested",
        payload: { approvalKind: "unknown", vendorItemId: "item-1" },
      },
      {
        type: "agent.external.approval.resolved",
        payload: { approvalKind: "unknown", vendorItemId: "item-1", decision: "deny", detail: "No." },
      },
      { type: "agent.external.turn.completed" },
    ],
  ],
  [
    [
      { type: "system", subtype: "notification", text: "Slow today", priority: "low" },
      { type: "auth_status", error: "Expired" },
      { type: "auth_status", error: "" },
      COMPLETED,
    ],
    [
      {
        type: "agent.external.warning",
        payload: { diagnosticCode: "claude_notification", detail: "Slow today", priority: "low" },
      },
      {
        type: "agent.external.warning",
        payload: { diagnosticCode: "claude_auth_status", detail: "Expired" },
      },
      { type: "agent.external.turn.completed" },
    ],
  ],
])("tells %j as %j", async (messages, events) => {
  const { adapter, context, told } = openScriptedTurn(messages);
  await adapter.startTurn(context);
  expect(told()).toMatchObject(events);
});

it("tells each text once, however it comes", async () => {
  const start = (id: string) => ({ type: "stream_event", event: { type: "message_start", message: { id } } });
  const whole = (id: string, text: string, model = "claude") => ({
    type: "assistant",
    uuid: "item-2",
    message: { id, model, content: [{ type: "text", text }] },
  });
  const thought = { type: "stream_event", event: { type: "content_block_delta", delta: { thinking: "Hm" } } };
  const { adapter, context, events } = openScriptedTurn([
    start("1"),
    thought,
    pieceOf("I'll "),
    pieceOf("look."),
    whole("1", "I'll look."),
    whole("2", "Found."),
    whole("3", "API Error", "<synthetic>"),
    null,
    COMPLETED,
  ]);
  await adapter.startTurn(context);
  expect(events.map(({ payload }) => payload.delta ?? "").join("")).toBe("I'll look.\n\nFound.");
});

it("goes on behind what the program keeps of a message that broke off", async () => {
  const tell = (event: object, more: object = {}) => ({ type: "stream_event", event, ...more });
  const write = (id: string, text: string) => [
    tell({ type: "message_start", message: { id } }),
    tell({ type: "content_block_start", index: 0 }),
    pieceOf(text),
  ];
  const breakOff = (from_block_index: number) =>
    tell({ type: "message_stop" }, { abandoned_blocks: { from_block_index } });
  const { adapter, context, events } = openScriptedTurn([
    ...write("1", "I'll look."),
    tell({ type: "message_stop" }),
    ...write("2", "Perh"),
    breakOff(0),
    ...write("3", "It is f"),
    breakOff(1),
    ...write("4", "ed."),
    COMPLETED,
  ]);
  await adapter.startTurn(context);
  const words = events.filter(({ type }) => type === "agent.external.content.delta");
  expect(words.map(({ payload }) => [payload.delta, payload.replacedLength ?? 0])).toEqual([
    ["I'll look.", 0],
    ["\n\n", 0],
    ["Perh", 0],
    ["It is f", 4],
    ["ed.", 0],
  ]);
});

it.each([
  [[pieceOf("Partial")], "Claude ended without a result"],
  [[pieceOf("Partial"), new Error("Broken")], "Broken"],
])("fails a turn that ends without a result, once: %j", async (messages, detail) => {
  const { adapter, context, kinds, told, toolBridge } = openScriptedTurn(messages);
  await expect(adapter.startTurn(context)).rejects.toThrow(detail);
  expect(kinds()).toEqual(["session.started", "content.delta", "turn.failed"]);
  const payload = { terminalReason: "runtime_error", diagnosticCode: "claude_start_failed", detail };
  expect(told().at(-1)).toMatchObject({ payload });
  expect(toolBridge.expire.mock.calls).toEqual([["claude-start-failed"]]);
});

it("tells nothing after the end of a turn", async () => {
  const { adapter, context, kinds } = openScriptedTurn([COMPLETED, COMPLETED, new Error("Broken")]);
  await adapter.startTurn(context);
  expect(kinds()).toEqual(["session.started", "turn.completed"]);
});

it("ends a program that goes on after the end of its turn", async () => {
  const { promise: closed, resolve: close } = Promise.withResolvers<void>();
  async function* speak() {
    yield COMPLETED;
    await closed;
  }
  const sdkClient = { query: async () => Object.assign(speak(), { close }) };
  const { adapter, context, kinds } = openClaudeTurn({ sdkClient });
  await adapter.startTurn(context);
  expect(kinds()).toEqual(["session.started", "turn.completed"]);
});

it("sends the message with the pictures that Claude can read, and asks for nothing but the vault's tools", async () => {
  const { adapter, context, folder, requests } = openScriptedTurn([COMPLETED]);
  const path = join(folder, "picture");
  writeFileSync(path, "pixels");
  const attach = (mimeType: string): LocalImageInput => ({ type: "local_image", path, mimeType });
  const attachmentInputs = [attach("image/jpg"), attach("image/heic")];
  const request = { ...context.request, attachmentInputs, model: "opus" };
  await adapter.startTurn({ ...context, request });

  const [{ prompt, options } = {} as ClaudeQueryRequest] = requests;
  const messages: object[] = [];
  for await (const { message } of prompt as AsyncIterable<SDKUserMessage>) messages.push(message);
  const source = { type: "base64", media_type: "image/jpeg", data: Buffer.from("pixels").toString("base64") };
  expect(messages).toEqual([
    {
      role: "user",
      content: [
        { type: "text", text: "Is the heron fed?" },
        { type: "image", source },
      ],
    },
  ]);
  expect(options).toMatchObject({
    model: "opus",
    maxTurns: 8,
    tools: [],
    settingSources: [],
    allowedTools: ["mcp__kestrune__mail_search"],
    cwd: join(folder, "managed/workspaces/claude/default-claude"),
  });

  const answer = await options.canUseTool!(
    "Bash",
    {},
    {} as Parameters<NonNullable<Options["canUseTool"]>>[2],
  );
  expect(answer).toMatchObject({ behavior: "deny" });
  await adapter.startTurn({ ...context, toolBridge: undefined });
  expect(requests[1]!.options).toMatchObject({ mcpServers: {}, allowedTools: [] });
});

it("says why a turn can't start", async () => {
  const policySource = { status: "disabled_by_policy", reviewedAt: Date.now(), staleAfterMs: 1000 } as const;
  const disabled = openScriptedTurn([], { policyGate: new ClaudeSubscriptionPolicyGate({ policySource }) });
  await expect(disabled.adapter.startTurn(disabled.context)).rejects.toThrow("policy disabled");
  expect(disabled.events).toEqual([]);

  const { adapter, context, folder, kinds, requests } = openScriptedTurn([]);
  const workingDirectory = join(folder, "managed/claude/default-claude/plugins");
  mkdirSync(workingDirectory, { recursive: true });
  const start = adapter.startTurn({ ...context, request: { ...context.request, workingDirectory } });
  await expect(start).rejects.toThrow("Claude workspace rejected: workspace_denied_root");
  expect(kinds()).toEqual(["session.started", "turn.failed"]);
  expect(requests).toEqual([]);
});

it("starts no program for a turn that was cancelled while it was prepared", async () => {
  const { adapter, context, kinds, requests, toolBridge } = openScriptedTurn([COMPLETED]);
  toolBridge.listTools.mockImplementation(async () => {
    await adapter.cancelTurn("run-1");
    return [];
  });
  await adapter.startTurn(context);
  expect(kinds()).toEqual(["session.started"]);
  expect(requests).toEqual([]);
});
