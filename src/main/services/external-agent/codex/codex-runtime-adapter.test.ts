/*
 * Drives whole turns of the Codex adapter through a real child process from `installCodex`, which
 * reads its steps as JSON from the user's message. `openTurn` sets up adapter, context and a
 * mocked tool bridge around one temporary folder and collects the emitted events in order. A
 * typical test starts the turn, waits for a terminal event and then compares the events, the
 * bridge's calls and what the program tells of itself. The program reports its environment and the
 * answers it was given as message deltas, so the index of `said` counts both kinds.
 */
import { spawn } from "node:child_process";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import type { ProviderInstance } from "../../../../../shared/external-agent/provider-instance.ts";
import { until } from "../../../../../tests/support/until.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { createDefaultInstances } from "../instances/default-provider-instances.ts";
import type {
  RuntimeApprovalRequest,
  RuntimeApprovalResult,
} from "../launch/external-runtime-approval-bridge.ts";
import type {
  ExternalTool,
  ExternalToolResult,
  ExternalTurnStartContext,
} from "../runtime/external-runtime-adapter.ts";
import type { ExternalRuntimeEvent } from "../runtime/external-runtime-event.ts";
import { CodexRuntimeAdapter, type CodexRuntimeAdapterOptions } from "./codex-runtime-adapter.ts";
import { type CodexStep, installCodex } from "./testing/install-codex.ts";

const SEARCH: ExternalTool = {
  name: "search",
  description: "Searches",
  inputSchema: { type: "object", properties: {} },
};
/**
 * Closes the turn. Steps without it leave the turn running until it is cancelled or the program
 * dies.
 */
const COMPLETED: CodexStep = ["tell", "turn/completed", { turn: { id: "turn-1", status: "completed" } }];

/**
 * The options are spread last, so a test can replace any default, the inherited environment
 * included. Nothing runs until the test calls `startTurn` with the context or a changed copy of
 * it.
 */
function openTurn(steps: readonly CodexStep[], options: CodexRuntimeAdapterOptions = {}) {
  const folder = tempFolder();
  const adapter = new CodexRuntimeAdapter({
    embeddedRuntimeRootPath: join(folder, "managed"),
    inheritedEnv: { HOME: folder, PATH: process.env.PATH, OPENAI_API_KEY: "of the shell" },
    ...options,
  });
  onTestFinished(() => adapter.shutdown());
  const events: ExternalRuntimeEvent[] = [];
  // The result carries `_meta` and `privateMeta` beside its content, so that a test can tell what
  // reaches the program from what reaches the events.
  const toolBridge = {
    listTools: vi.fn(async (): Promise<ExternalTool[]> => [SEARCH]),
    callTool: vi.fn(
      async (): Promise<ExternalToolResult> => ({
        content: [{ type: "text", text: "Found" }],
        _meta: { private: 1 },
        privateMeta: { private: 2 },
      }),
    ),
    expire: vi.fn(),
  };
  const scope = { userId: "ada", vaultId: "vault-1", threadId: "thread-1", scopeLockHash: "hash" };
  const context: ExternalTurnStartContext = {
    runId: "run-1",
    executionId: "execution-1",
    scope,
    toolBridge,
    instance: { ...createDefaultInstances()[0]!, executablePath: installCodex(folder) },
    request: {
      ...scope,
      instanceId: "default-codex",
      consentVersion: "1",
      workingDirectory: folder,
      message: JSON.stringify(steps),
    },
    // The adapter hands it to nobody.
    executionContext: {} as ExecutionContext,
    emit: (event) => void events.push(event),
  };
  // Shortens `agent.external.turn.completed` to `turn.completed`.
  const kinds = () => events.map(({ type }) => type.replace("agent.external.", ""));
  // Doesn't wait: a delta that hasn't come makes JSON.parse throw. Call it once the turn has
  // ended.
  const said = (index = 0) => {
    const deltas = events.filter(({ type }) => type === "agent.external.content.delta");
    return JSON.parse(String(deltas[index]?.payload.delta));
  };
  return { adapter, context, events, folder, kinds, said, toolBridge };
}

/**
 * Any of the three ends will do, so a turn that fails unexpectedly still reaches the assertions
 * and shows there what it emitted.
 */
const hasEnded = (kinds: () => string[]) =>
  until(() => kinds().some((kind) => /^turn\.(?:completed|failed|cancelled)$/.test(kind)));

it("answers with the vault's tools and nothing else", async () => {
  const { adapter, context, events, folder, kinds, said, toolBridge } = openTurn([
    ["describe yourself"],
    [
      "ask",
      "item/tool/call",
      { namespace: "kestrune", tool: "search", callId: "call-1", arguments: { q: "x" } },
    ],
    COMPLETED,
  ]);
  const request = {
    ...context.request,
    model: "gpt-5-codex",
    attachmentInputs: [{ type: "local_image", path: "/picture.png", mimeType: "image/png" }] as const,
  };
  await adapter.startTurn({ ...context, request });
  // `startTurn` comes back while the turn may still be running, so the events are complete only
  // after this.
  await hasEnded(kinds);
  expect(kinds()).toEqual([
    "session.started",
    "content.delta",
    "tool.requested",
    "tool.completed",
    "content.delta",
    "turn.completed",
  ]);
  expect(events[0]!.payload).toMatchObject({ vaultId: "vault-1", threadId: "thread-1", runId: "run-1" });

  const { cwd, env, received } = said();
  expect(cwd).toBe(folder);
  expect(env).toMatchObject({ HOME: folder, CODEX_HOME: join(folder, "managed/codex/default-codex") });
  // `openTurn` puts this key into the inherited environment with the value "of the shell"; it must
  // not be handed on.
  expect(env).not.toHaveProperty("OPENAI_API_KEY");
  // The last two messages the program had read when it described itself: the start of the thread
  // and that of the turn.
  const [thread, turn] = received.slice(-2);
  // The request asked for "gpt-5-codex", yet "gpt-5.5" is expected: the adapter replaces this
  // model name. The rest checks that the thread can't write, has no shell tool or MCP servers and
  // gets the vault's tools as its dynamic ones.
  expect(thread.params).toMatchObject({
    model: "gpt-5.5",
    cwd: folder,
    approvalPolicy: "never",
    sandbox: "read-only",
    ephemeral: true,
    config: { mcp_servers: {}, features: { shell_tool: false } },
    dynamicTools: [{ namespace: "kestrune", ...SEARCH }],
  });
  expect(turn.params).toMatchObject({
    threadId: "thread-1",
    input: [
      { type: "text", text_elements: [] },
      { type: "localImage", path: "/picture.png" },
    ],
    sandboxPolicy: { type: "readOnly", networkAccess: false },
  });

  // The program reads the tool's result as JSON within a single text item. Only `content` may be
  // in it; `_meta` and `privateMeta` would make the strings differ.
  const text = JSON.stringify({ content: [{ type: "text", text: "Found" }] });
  expect(said(1).result).toEqual({ success: true, contentItems: [{ type: "inputText", text }] });
  // The bridge is called with the bare tool name, without the namespace that the program gave.
  expect(toolBridge.callTool.mock.calls).toEqual([["search", { q: "x" }]]);
  // The fourth event is `tool.completed`. Here `privateMeta` does arrive, and a result that says
  // nothing of an error counts as none.
  expect(events[3]!.payload).toMatchObject({
    toolCallId: "call-1",
    isError: false,
    privateMeta: { private: 2 },
  });
  expect(toolBridge.expire.mock.calls).toEqual([["codex-agent.external.turn.completed"]]);
});

// A row names the tool, its structured result, the form in which it wants to be read and the one
// key that may then be left in the program's text.
it.each([
  ["vault_search_lexical", { results: ["Found"] }, "structuredContent", "structuredContent"],
  ["vault_getDocument", { blocks: ["Found"] }, "text", "content"],
] as const)(
  "lets the program read once what %s finds, and the window all of it",
  async (tool, structuredContent, readAs, form) => {
    const { adapter, context, events, kinds, said, toolBridge } = openTurn([
      ["ask", "item/tool/call", { tool, arguments: {} }],
      COMPLETED,
    ]);
    // `readAs` is kept out of `found` and added only to what the bridge returns, so the last
    // assertion also fails if it shows up in the event.
    const found = { content: [{ type: "text", text: "Found" }], structuredContent } as const;
    toolBridge.callTool.mockResolvedValue({ ...found, readAs });
    await adapter.startTurn(context);
    await hasEnded(kinds);
    const [{ text }] = said().result.contentItems;
    // The exact list of keys shows that the other form was left out, so the program doesn't read
    // the same finding twice.
    expect(Object.keys(JSON.parse(text))).toEqual([form]);
    expect(events.map(({ payload }) => payload.result)).toContainEqual(found);
  },
);

// A record as the third value is the expected result, a string the expected error message. The
// first four rows carry the id in different places, as `itemId`, `item.id` or `requestId`, and all
// have to yield "item-1".
it.each([
  ["item/commandExecution/requestApproval", { itemId: "item-1" }, { decision: "decline" }],
  ["item/fileChange/requestApproval", { item: { id: "item-1" } }, { decision: "decline" }],
  [
    "item/permissions/requestApproval",
    { requestId: "item-1" },
    { permissions: {}, scope: "turn", strictAutoReview: true },
  ],
  ["item/tool/requestUserInput", { itemId: "item-1", questions: [] }, { answers: {} }],
  ["item/tool/call", { namespace: "shell" }, "Unsupported external agent tool namespace: shell"],
  ["item/other", {}, "Unsupported codex server request: item/other"],
])("refuses %s with %j", async (method, params, answer) => {
  const { adapter, context, events, kinds, said } = openTurn([["ask", method, params], COMPLETED]);
  await adapter.startTurn(context);
  await hasEnded(kinds);
  const { result, error } = said();
  expect(result ?? error.message).toEqual(answer);
  // No approval bridge is given, so whatever would need the user is denied at once, but still
  // announced as pending first. Requests refused with an error don't appear as approvals.
  const approvals = events.filter(({ type }) => type.includes("approval"));
  expect(approvals.map(({ payload }) => [payload.approvalId, payload.status])).toEqual(
    typeof answer === "string"
      ? []
      : [
          ["item-1", "pending"],
          ["item-1", "denied"],
        ],
  );
});

it("asks the user one question after the other, and tells the program nothing unless all are answered", async () => {
  const questions = [
    { id: "colour", question: "Which colour?", options: [{ label: "Red" }, { label: "Blue" }] },
    { id: "name", header: "Name", question: "Whose?" },
  ];
  const ask: CodexStep = ["ask", "item/tool/requestUserInput", { itemId: "item-1", questions }];
  const { adapter, context, events, kinds, said } = openTurn([ask, ask, COMPLETED]);
  // Used up in order over both rounds: the first two answer the first `ask`, the last two the
  // second.
  const outcomes: RuntimeApprovalResult[] = [
    { status: "approved", data: { selectedIds: ["option-1"], selectedValues: ["Blue"] } },
    { status: "approved", data: { inputValue: "Ada" } },
    { status: "approved", data: { selectedValues: ["Red"] } },
    { status: "timed-out", timeoutMs: 5 },
  ];
  const requestApproval = vi.fn(async (_request: RuntimeApprovalRequest) => outcomes.shift()!);
  await adapter.startTurn({ ...context, approvalBridge: { requestApproval } });
  await hasEnded(kinds);
  // A question with options becomes a selection, one without becomes a text field. The title is
  // the header where there is one, otherwise the position, as in "question 1 of 2".
  expect(requestApproval.mock.calls.slice(0, 2)).toMatchObject([
    [
      {
        title: "External runtime question 1 of 2",
        description: expect.stringContaining("Which colour?"),
        selectionData: { options: [{ id: "option-0", value: "Red" }, { id: "option-1" }], multiple: false },
      },
    ],
    [{ title: "Name", inputData: { label: "Whose?", inputType: "text", required: true } }],
  ]);
  // Answers are filed under the ids of the questions, a chosen value and a typed one in the same
  // form.
  expect(said(0).result).toEqual({ answers: { colour: { answers: ["Blue"] }, name: { answers: ["Ada"] } } });
  // "Red" was chosen in this round, but the second question timed out, so the first answer is
  // withheld too.
  expect(said(1).result).toEqual({ answers: {} });
  const resolutions = events.filter(({ type }) => type.endsWith("approval.resolved"));
  // There is one resolution for a whole `ask`, not one for each question, and the bridge's
  // "timed-out" is spelled "timed_out" in the event.
  expect(resolutions.map(({ payload }) => payload.status)).toEqual(["approved", "timed_out"]);
});

it("gives a program that is paid by key the stored one", async () => {
  // The secret is itself a JSON text; the program has to get the `apiKey` within it, not the whole
  // string, and not the "of the shell" value that `openTurn` lets the adapter inherit.
  const secretStore = { fetchSecret: async () => '{"apiKey":"stored"}' };
  const { adapter, context, kinds, said } = openTurn([["describe yourself"], COMPLETED], { secretStore });
  const instance: ProviderInstance = {
    ...context.instance,
    billingPreference: "api_billed",
    secretRefs: ["api-token:openai_api_key"],
  };
  await adapter.startTurn({ ...context, instance });
  await hasEnded(kinds);
  expect(said().env).toMatchObject({ OPENAI_API_KEY: "stored" });
});

it("has a message that broke off replaced by the one that is written in its place", async () => {
  const write = (itemId: string, delta: string): CodexStep => [
    "tell",
    "item/agentMessage/delta",
    { itemId, delta },
  ];
  // Marks a message as finished. The first retry comes after such a mark and must leave message 1
  // alone; the second comes while message 2 is still open.
  const end = (id: string): CodexStep => ["tell", "item/completed", { item: { type: "agentMessage", id } }];
  // With `willRetry` the error is only an interruption: the turn goes on and must not be failed.
  const retry: CodexStep = ["tell", "error", { error: { message: "Reconnecting... 1/5" }, willRetry: true }];
  const { adapter, context, events, kinds } = openTurn([
    write("1", "I'll look."),
    end("1"),
    retry,
    write("2", "It "),
    write("2", "is"),
    retry,
    write("3", "It is fed."),
    COMPLETED,
  ]);
  await adapter.startTurn(context);
  await hasEnded(kinds);
  const words = events.filter(({ type }) => type === "agent.external.content.delta");
  expect(words.map(({ payload }) => [payload.delta, payload.replacedLength])).toEqual([
    ...[["I'll look."], ["\n\n"], ["It "], ["is"]].map(([delta]) => [delta, undefined]),
    ["It is fed.", 5],
  ]);
});

it("keeps several messages of one answer apart", async () => {
  const write = (itemId: string, delta: string): CodexStep => [
    "tell",
    "item/agentMessage/delta",
    { itemId, delta },
  ];
  // No message is marked as finished here. The change from item "1" to "2" alone has to bring the
  // blank line, while the two deltas of item "1" join without one.
  const steps = [write("1", "I'll "), write("1", "look."), write("2", "Found."), COMPLETED];
  const { adapter, context, events, kinds } = openTurn(steps);
  await adapter.startTurn(context);
  await hasEnded(kinds);
  expect(events.map(({ payload }) => payload.delta ?? "").join("")).toBe("I'll look.\n\nFound.");
});

it("fails a turn whose program dies, once", async () => {
  const { adapter, context, events, kinds, toolBridge } = openTurn([["exit", 3]]);
  await adapter.startTurn(context);
  await hasEnded(kinds);
  // An array in toMatchObject is compared in length as well, so a second terminal event after
  // `session.started` would fail this.
  expect(events.slice(1)).toMatchObject([
    {
      type: "agent.external.turn.failed",
      payload: { terminalReason: "runtime_error", detail: "codex app-server exited with code 3" },
    },
  ]);
  expect(toolBridge.expire).toHaveBeenCalledOnce();
  // Cancelling a run that is already over has to resolve quietly.
  await adapter.cancelTurn("run-1");
});

it("starts no program for a turn that was cancelled meanwhile", async () => {
  const { adapter, context, events } = openTurn([]);
  const start = adapter.startTurn(context);
  // `cancelTurn` is called in the same tick as `startTurn`, before its first wait is over. The
  // rejection gets its handler first, as the array is evaluated from left to right. Not even
  // `session.started` may have been emitted.
  await Promise.all([expect(start).rejects.toThrow("cancelled before"), adapter.cancelTurn("run-1")]);
  expect(events).toEqual([]);
});

it("stops a turn that is cancelled, also one that only starts", async () => {
  const running = openTurn([["describe yourself"]]);
  await running.adapter.startTurn(running.context);
  await running.adapter.cancelTurn("run-1");
  expect(running.kinds()).toEqual(["session.started", "content.delta", "turn.cancelled"]);
  expect(running.toolBridge.expire.mock.calls[0]).toEqual(["codex-cancelled"]);

  const starting = openTurn([]);
  // Holds the start back at the listing of the tools, a known point at which to cancel. Once the
  // list arrives, the start goes on and meets a client that was stopped, hence "has not been
  // started".
  const listed = Promise.withResolvers<[]>();
  starting.toolBridge.listTools.mockReturnValue(listed.promise);
  const start = starting.adapter.startTurn(starting.context);
  await until(() => starting.toolBridge.listTools.mock.calls.length > 0);
  await starting.adapter.cancelTurn("run-1");
  listed.resolve([]);
  await expect(start).rejects.toThrow("has not been started");
  // The tools are expired once, by the failed start; the cancellation doesn't expire them a second
  // time.
  expect(starting.toolBridge.expire.mock.calls).toEqual([["codex-start-failed"]]);
});

it("works in an empty folder of its own unless something is attached", async () => {
  const { adapter, context, folder, kinds, said } = openTurn([["describe yourself"], COMPLETED]);
  // Takes the working directory out of the request, since the adapter chooses its own folder only
  // when none is given.
  const { workingDirectory: _attached, ...request } = context.request;
  await adapter.startTurn({ ...context, request });
  await hasEnded(kinds);
  const { cwd, env } = said();
  expect(cwd).toBe(join(folder, "managed/workspaces/codex/default-codex"));
  // Git doesn't look for a repository in the directories named here or above them. Naming the
  // parent of the working folder keeps it from finding one that happens to enclose the
  // application's data.
  expect(env).toMatchObject({ GIT_CEILING_DIRECTORIES: join(folder, "managed/workspaces/codex") });
  expect(readdirSync(cwd)).toEqual([]);
});

it("says why a turn can't start", async () => {
  const { adapter, context, events, folder, kinds } = openTurn([]);
  const start = (change: Partial<ExternalTurnStartContext>) => adapter.startTurn({ ...context, ...change });
  const instance = { ...context.instance, executablePath: "/none/codex" };
  // A missing executable and a forbidden folder are both found before the session is announced, so
  // they reject without any event.
  await expect(start({ instance })).rejects.toThrow(
    "Codex executable was not found in 1 searched location(s)",
  );
  // This folder is the program's own CODEX_HOME, which must not serve as a workspace.
  const inside = { ...context.request, workingDirectory: join(folder, "managed/codex/default-codex") };
  await expect(start({ request: inside })).rejects.toThrow("Codex workspace rejected: workspace_denied_root");
  expect(events).toEqual([]);

  // This model name makes the program answer without a thread id. The session is announced by
  // then, so the failure has to appear twice: as the rejection and as a `turn.failed` that closes
  // the session for whoever follows the events.
  const nameless = { ...context.request, model: "nameless" };
  const detail = "Codex app-server did not return a thread id";
  await expect(start({ request: nameless })).rejects.toThrow(detail);
  expect(kinds()).toEqual(["session.started", "turn.failed"]);
  expect(events[1]!.payload).toMatchObject({ diagnosticCode: "codex_start_failed", detail });
});

it("ends the program and what it has started with the application, even when that is killed", async () => {
  // A separate process plays the application, because the test has to kill it and can't do that to
  // itself.
  const script = join(import.meta.dirname, "testing/doomed-application.ts");
  const application = spawn(process.execPath, [script, tempFolder()], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  let output = "";
  application.stdout.on("data", (text) => {
    output += text;
  });
  // The output can arrive in pieces and is parsed only once it ends with a line break; until then
  // the callback gives false and the wait goes on, for up to 20 seconds.
  const pids: number[] = await until(() => output.endsWith("\n") && JSON.parse(output), 20_000);
  // Both must be seen alive first, or their absence at the end would prove nothing.
  expect(pids.map(isRunning)).toEqual([true, true]);
  // SIGKILL can't be caught, so no cleanup code of the application runs; the processes have to go
  // without its help.
  application.kill("SIGKILL");
  await until(() => !pids.some(isRunning));
});

/**
 * Signal 0 only asks whether the process exists, and `kill` throws when it doesn't.
 */
function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
