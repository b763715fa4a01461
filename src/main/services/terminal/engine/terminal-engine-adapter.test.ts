import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import { AgentRunEventType } from "../../../../../shared/agent/agent-run-event-type.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { OwedReply } from "../../agent/jobs/owed-reply.ts";
import { AgentTimeoutError } from "../bot/agent-timeout-error.ts";
import { convertMarkdownToTelegram } from "../format/convert-markdown-to-telegram.ts";
import type { TerminalAgents } from "./terminal-agents.ts";
import { TerminalEngineAdapter } from "./terminal-engine-adapter.ts";

const OPTIONS = { source: "kestrune-terminal", chatId: "7", sessionKey: "telegram:7" } as const;

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** Conversations as the assistant keeps them, with runs that go as the test says. */
function start() {
  const eventBus = new CentralEventBus();
  const threads: { id: string; agentId: string | undefined; sessionKey: unknown; isArchived?: boolean }[] =
    [];
  const models = new Map<string, string>();
  const owed: OwedReply[] = [];
  const state = {
    vaultId: "vault-1",
    hasModel: true,
    isDegraded: true,
    model: "openai/gpt-5.5",
    isChosen: true,
  };
  let localModel: string | null = null;
  const settings = {
    getLocalModel: () => localModel,
    setLocalModel: (modelId: string | null) => {
      localModel = modelId;
    },
  };
  const agents = {
    wakeProviders: async () => {
      state.isDegraded = !state.hasModel;
    },
    isDegraded: async () => state.isDegraded,
    getOrCreateConnectionAgent: async () => ({
      agentId: `connection:${state.vaultId}`,
      vaultId: state.vaultId,
    }),
    getConnectionAgentConfig: async () => ({
      explicit: { model: null, instructions: null, actionPolicies: null },
      resolved: { model: state.model, instructions: null },
    }),
    streamChat: vi.fn(async ({ threadId = "" }) => ({ executionId: "run-1", threadId })),
    cancelExecution: vi.fn(async () => true),
    getSources: vi.fn<TerminalAgents["getSources"]>(async () => ({
      S4: { blockId: "7", title: "herbs_*2026*.md" },
    })),
    findThreadBySessionKey: async (_vaultId, agentId, sessionKey) =>
      threads.find((one) => one.agentId === agentId && one.sessionKey === sessionKey && !one.isArchived)?.id,
    createThread: async ({ agentId, metadata }) => {
      const id = `thread-${threads.length + 1}`;
      if (metadata?._model) models.set(id, String(metadata._model));
      threads.push({ id, agentId, sessionKey: metadata?.sessionKey });
      return { id } as never;
    },
    archiveThread: async (threadId) => {
      for (const one of threads) if (one.id === threadId) one.isArchived = true;
    },
    findThreadModel: async (threadId) => models.get(threadId),
    findChosenModel: async (threadId) => (state.isChosen ? models.get(threadId) : undefined),
    keepThreadModel: async (threadId, modelId) => {
      models.set(threadId, modelId);
      return { messageCount: threadId === "thread-1" ? 2 : 0 } as never;
    },
    respondToConnectionHITL: async () => {},
    getHITLManager: vi.fn(),
    listOwedReplies: async () => owed,
    findAnswer: vi.fn(async (): Promise<string | undefined> => undefined),
    noteReply: vi.fn(async (executionId: string) => {
      owed.splice(
        owed.findIndex((reply) => reply.executionId === executionId),
        1,
      );
    }),
  } satisfies TerminalAgents;
  const createAdapter = () =>
    new TerminalEngineAdapter({
      eventBus,
      settings,
      getAgentSubSystem: () => agents,
      logger: OTelLoggerFactory.getLogger("test"),
      streamSafetyTimeoutMs: 1_000,
      queueNoticeDelayMs: 100,
    });
  const tell = (type: string, data: object = {}, executionId = "run-1") =>
    eventBus.publish(
      createBusEvent({ type, category: "SYSTEM", severity: "info", data: { executionId, ...data } }),
    );
  return { adapter: createAdapter(), agents, createAdapter, owed, state, tell, threads };
}

it("answers with what the run writes, in the order in which it comes", async () => {
  const { adapter, agents, tell } = start();
  const bridge = { trackTurn: vi.fn(), resumeTurn: vi.fn(), clearTurn: vi.fn() };
  adapter.setHitlBridge(bridge);
  const answer = adapter.chat("thread-1", "Hello", OPTIONS);
  await vi.advanceTimersByTimeAsync(0);
  expect(agents.streamChat).toHaveBeenCalledExactlyOnceWith({
    threadId: "thread-1",
    prompt: "Hello",
    agentId: "connection:vault-1",
    vaultId: "vault-1",
    context: {
      threadId: "thread-1",
      resourceId: "kestrune-terminal",
      metadata: { chatId: "7", sessionKey: "telegram:7", source: "kestrune-terminal" },
    },
  });
  expect(bridge.trackTurn).toHaveBeenCalledExactlyOnceWith("run-1", "7", "telegram:7");
  tell(AgentEventType.STREAM_CHUNK, { delta: "Good " });
  tell(AgentEventType.STREAM_CHUNK, { delta: "elsewhere" }, "run-2");
  tell(AgentEventType.STREAM_CHUNK, { delta: "day" });
  tell(AgentEventType.STREAM_COMPLETE);
  expect(await answer).toEqual({ text: "Good day" });
  expect(bridge.clearTurn).toHaveBeenCalledExactlyOnceWith("run-1");
});

it("names what an answer cites, since a chat shows no sources", async () => {
  const { adapter, agents, tell } = start();
  const ask = async (finalText: string) => {
    const answer = adapter.chat("thread-1", "What grows?", OPTIONS);
    await vi.advanceTimersByTimeAsync(0);
    tell(AgentEventType.STREAM_COMPLETE, { finalText });
    return convertMarkdownToTelegram((await answer).text, { escapeSpecialChars: false });
  };
  expect(await ask("Basil [S4].")).toBe("Basil [1].\n\n[1] herbs_*2026*.md");
  expect(agents.getSources).toHaveBeenCalledExactlyOnceWith("thread-1", "run-1");
  agents.getSources.mockRejectedValue(new Error("Database locked"));
  expect(await ask("Basil [S4].")).toBe("Basil [S4].");
});

it("passes on what an answer has promised for later, and nothing that was asked elsewhere", async () => {
  const { adapter, agents, tell } = start();
  const onLateAnswer = vi.fn(async () => {});
  const answer = adapter.chat("thread-1", "How many herbs?", { ...OPTIONS, onLateAnswer });
  await vi.advanceTimersByTimeAsync(0);
  tell(AgentEventType.STREAM_COMPLETE, { finalText: "I am counting." });
  await answer;
  const tellLate = (text: string, runExecutionId: string) => {
    agents.findAnswer.mockResolvedValue(text);
    const lateAnswer = { executionId: "workflow-1", runExecutionId };
    tell(AgentEventType.THREAD_UPDATED, { threadId: "thread-1", lateAnswer });
  };
  tellLate("Asked in the window", "run-2");
  await vi.advanceTimersByTimeAsync(0);
  tellLate("Two [S4].", "run-1");
  await vi.advanceTimersByTimeAsync(0);
  adapter.setHitlBridge(null);
  tellLate("Too late", "run-1");
  await vi.advanceTimersByTimeAsync(0);
  expect(onLateAnswer).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/^Two \[1\]\.\n\n\[1\] herbs/));
});

it("owes an answer until it is sent, also after the application has ended", async () => {
  const { adapter, agents, createAdapter, owed, tell } = start();
  const chat = { botId: "12", chatId: "7" };
  const reply = { executionId: "run-1", type: "chat", threadId: "thread-1", ...chat, messageId: 4 } as const;
  const elsewhere = [{ chatId: "8" }, { botId: "13" }];
  owed.push(reply, ...elsewhere.map((other) => ({ ...reply, executionId: "run-2", ...other })));
  const onSubmit = vi.fn((executionId: string) => expect(executionId).toBe("run-1"));
  const options = { ...OPTIONS, botId: "12", messageId: 4, onSubmit };
  const lost = adapter.chat("thread-1", "Hello", options);
  await vi.advanceTimersByTimeAsync(0);
  expect(onSubmit).toHaveBeenCalledOnce();
  expect(agents.streamChat.mock.calls[0]?.[0]).toMatchObject({
    context: { metadata: { ...chat, messageId: 4 } },
  });
  // Another bot of the same application leaves it to this one.
  expect(await adapter.listOwedReplies(chat)).toEqual([]);

  const later = createAdapter();
  const bridge = { trackTurn: vi.fn(), resumeTurn: vi.fn(), clearTurn: vi.fn() };
  later.setHitlBridge(bridge);
  expect(await later.listOwedReplies(chat)).toEqual([reply]);
  const answer = later.resumeChat(reply, OPTIONS);
  await vi.advanceTimersByTimeAsync(0);
  expect(bridge.resumeTurn).toHaveBeenCalledExactlyOnceWith("run-1", "7", "telegram:7");
  tell(AgentEventType.STREAM_COMPLETE, { finalText: "Good day" });
  expect(await answer).toEqual({ text: "Good day" });
  await lost;
  // It could not be sent.
  await later.endReply("run-1", false);
  expect(await later.listOwedReplies(chat)).toEqual([reply]);

  agents.findAnswer.mockResolvedValueOnce("Good day");
  expect(await later.resumeChat(reply, OPTIONS)).toEqual({ text: "Good day" });
  await later.endReply("run-1", true);
  expect(await later.listOwedReplies(chat)).toEqual([]);

  agents.findAnswer.mockRejectedValueOnce(new Error("There is no answer"));
  await expect(later.resumeChat(reply, OPTIONS)).rejects.toThrow("There is no answer");
});

it("also owes what an answer has promised", async () => {
  const { adapter, agents, owed, tell } = start();
  const place = { threadId: "thread-1", botId: "12", chatId: "7", messageId: 4 };
  const promised = { ...place, executionId: "workflow-1", type: "workflow" } as const;
  owed.push(promised);
  const tellLate = (executionId: string, text: string) => {
    agents.findAnswer.mockResolvedValue(text);
    const lateAnswer = { executionId, runExecutionId: "run-1" };
    tell(AgentEventType.THREAD_UPDATED, { threadId: "thread-1", executionId: undefined, lateAnswer });
  };
  // Of an answer that is followed itself, the promises aren't sent twice.
  const onLateAnswer = vi.fn(async () => {});
  agents.findAnswer.mockResolvedValueOnce("I am counting.");
  await adapter.resumeChat({ ...place, executionId: "run-1", type: "chat" }, { ...OPTIONS, onLateAnswer });
  const late = adapter.resumeChat(promised, OPTIONS);
  await vi.advanceTimersByTimeAsync(0);
  tellLate("workflow-1", "Two.");
  tell(AgentEventType.STREAM_COMPLETE, {}, "workflow-1");
  expect(await late).toEqual({ text: "Two." });
  expect(onLateAnswer).not.toHaveBeenCalled();

  owed.push({ ...promised, executionId: "workflow-2" });
  tellLate("workflow-2", "Three.");
  await vi.advanceTimersByTimeAsync(0);
  expect(onLateAnswer).toHaveBeenCalledExactlyOnceWith("Three.");
  expect(agents.noteReply).toHaveBeenCalledExactlyOnceWith("workflow-2");
});

it("waits for another attempt where there is one, and else fails as the run did", async () => {
  const { adapter, tell } = start();
  const answer = adapter.collectStream("run-1", "thread-1");
  tell(AgentEventType.STREAM_CHUNK, { delta: "Good mor" });
  tell(AgentEventType.STREAM_ERROR, { error: { message: "Overloaded" }, willRetry: true });
  tell(AgentEventType.STREAM_CHUNK, { delta: "Good morning" });
  tell(AgentEventType.STREAM_COMPLETE, { finalText: null });
  expect(await answer).toEqual({ text: "Good morning" });

  const failure = expect(adapter.collectStream("run-1", "thread-1")).rejects.toThrow("Overloaded");
  tell(AgentEventType.STREAM_ERROR, { error: { message: "Overloaded" }, willRetry: false });
  await failure;
});

it("ends the runs whose answers a bot owes that is taken away, and no others", async () => {
  const { adapter, agents, owed } = start();
  const reply = { type: "chat", threadId: "thread-1", botId: "1", chatId: "7", messageId: 5 } as const;
  owed.push({ ...reply, executionId: "run-1" }, { ...reply, executionId: "run-2", botId: "2" });
  await adapter.cancelReplies("1");
  expect(agents.cancelExecution.mock.calls).toEqual([["run-1"]]);
  expect(owed.map(({ executionId }) => executionId)).toEqual(["run-2"]);
});

it("tells once that a run waits long, and stops waiting for one that is cancelled in the queue", async () => {
  const { adapter, tell } = start();
  const onQueueWait = vi.fn(async () => {});
  const answer = adapter.collectStream("run-1", "thread-1", { onQueueWait });
  const failure = expect(answer).rejects.toThrow("Stream aborted");
  await vi.advanceTimersByTimeAsync(5_000);
  expect(onQueueWait).toHaveBeenCalledExactlyOnceWith({ executionId: "run-1", threadId: "thread-1" });
  tell(AgentEventType.EXECUTION_CANCELLED, { executionId: undefined, job: { id: "run-1" } });
  await failure;

  const prompt = adapter.collectStream("run-1", "thread-1", { onQueueWait });
  tell(AgentRunEventType.EXECUTION_STARTED);
  await vi.advanceTimersByTimeAsync(500);
  tell(AgentEventType.STREAM_COMPLETE, { finalText: "Done" });
  expect(await prompt).toEqual({ text: "Done" });
  expect(onQueueWait).toHaveBeenCalledOnce();
});

it("gives a run its full time anew once the user has decided about everything", async () => {
  const { adapter, agents, tell } = start();
  const answer = adapter.collectStream("run-1", "thread-1");
  const failure = expect(answer).rejects.toThrow(AgentTimeoutError);
  tell(AgentRunEventType.EXECUTION_STARTED);
  await vi.advanceTimersByTimeAsync(900);
  tell(AgentRunEventType.HITL_REQUESTED);
  tell(AgentRunEventType.HITL_REQUESTED);
  await vi.advanceTimersByTimeAsync(60_000);
  tell(AgentRunEventType.HITL_RESOLVED);
  await vi.advanceTimersByTimeAsync(60_000);
  tell(AgentRunEventType.HITL_RESOLVED);
  await vi.advanceTimersByTimeAsync(900);
  // Another answer goes first.
  const ofJob = { executionId: undefined, job: { id: "run-1" } };
  tell(AgentEventType.EXECUTION_PAUSED, ofJob);
  await vi.advanceTimersByTimeAsync(60_000);
  tell(AgentEventType.EXECUTION_RESUMED, ofJob);
  await vi.advanceTimersByTimeAsync(900);
  // Another attempt has to wait for its turn as well.
  tell(AgentEventType.STREAM_ERROR, { error: { message: "Overloaded" }, willRetry: true });
  await vi.advanceTimersByTimeAsync(60_000);
  tell(AgentRunEventType.EXECUTION_STARTED);
  await vi.advanceTimersByTimeAsync(999);
  expect(agents.cancelExecution).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(agents.cancelExecution).toHaveBeenCalledExactlyOnceWith("run-1");
  await failure;
});

it("says what is missing where no model is set up, and has a missing one that was chosen named", async () => {
  const { adapter, agents, state, tell } = start();
  state.hasModel = false;
  await expect(adapter.chat("thread-1", "Hello", OPTIONS)).rejects.toThrow(
    "AI assistant is not configured. Please add API credentials in Settings.",
  );
  expect(agents.streamChat).not.toHaveBeenCalled();
  state.model = "local-server/qwen3-8b";
  const answer = adapter.chat("thread-1", "Hello", OPTIONS);
  await vi.advanceTimersByTimeAsync(0);
  const error = { message: "qwen3-8b can’t be reached.", code: "MODEL_OUT_OF_REACH" };
  tell(AgentEventType.STREAM_ERROR, { error });
  await expect(answer).rejects.toMatchObject({ message: error.message, cause: error });
});

it("keeps one conversation for each chat and vault, also after a restart, until it is cleared", async () => {
  const { adapter, createAdapter, state, threads } = start();
  const find = (one = adapter) => one.getOrCreateThread("telegram:7");
  expect(await Promise.all([find(), find()])).toEqual(["thread-1", "thread-1"]);
  state.vaultId = "vault-2";
  expect(await find()).toBe("thread-2");
  state.vaultId = "vault-1";
  expect([await find(), await find(createAdapter())]).toEqual(["thread-1", "thread-1"]);

  await createAdapter().clearThread("telegram:7");
  expect(threads.filter(({ isArchived }) => isArchived).map(({ id }) => id)).toEqual(["thread-1"]);
  expect(await find()).toBe("thread-3");
  // In the window.
  for (const thread of threads) thread.isArchived = true;
  expect(await find()).toBe("thread-4");
});

it("goes on in each vault with the model of the conversation there, and hands on what was chosen", async () => {
  const { adapter, state } = start();
  const chat = "telegram:7";
  expect(await adapter.findModel(chat)).toBeUndefined();
  // Something was said there.
  expect(await adapter.keepModel(chat, "openai/gpt-5.4-mini")).toBe(true);
  state.vaultId = "vault-2";
  expect(await adapter.keepModel(chat, "local-server/qwen3-8b")).toBe(false);
  state.vaultId = "vault-1";
  expect(await adapter.findModel(chat)).toBe("openai/gpt-5.4-mini");
  await adapter.clearThread(chat);
  expect(await adapter.getOrCreateThread(chat)).toBe("thread-3");
  expect(await adapter.findModel(chat)).toBe("openai/gpt-5.4-mini");
  state.isChosen = false;
  await adapter.clearThread(chat);
  // As every new conversation.
  expect(await adapter.findModel(chat)).toBe("local-server/qwen3-8b");
});

it("begins conversations with the model on this computer that was chosen last, but with no service", async () => {
  const { adapter, createAdapter, state, tell, threads } = start();
  const chat = "telegram:7";
  const findModelIn = async (vaultId: string) => {
    state.vaultId = vaultId;
    const restarted = createAdapter();
    await restarted.getOrCreateThread(chat);
    return restarted.findModel(chat);
  };
  await adapter.keepModel(chat, "local-server/qwen3-8b");
  threads[0]!.isArchived = true;
  expect(await findModelIn("vault-1")).toBe("local-server/qwen3-8b");
  expect(await findModelIn("vault-2")).toBe("local-server/qwen3-8b");
  await adapter.keepModel(chat, "openai/gpt-5.4-mini");
  expect(await findModelIn("vault-3")).toBeUndefined();
  // An earlier version has remembered nothing.
  const answer = adapter.chat("thread-2", "Hello", OPTIONS);
  await vi.advanceTimersByTimeAsync(0);
  tell(AgentEventType.STREAM_COMPLETE);
  await answer;
  expect(await findModelIn("vault-4")).toBe("local-server/qwen3-8b");
});
