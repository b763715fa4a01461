import { expect, it, onTestFinished, vi } from "vitest";
import { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import type { HistoryMessage } from "../../../../../shared/agent/agent-threads.ts";
import { HITLEventType } from "../../../../../shared/agent/hitl-event-type.ts";
import type { HITLRequest, PendingHITLRequests } from "../../../../../shared/agent/hitl-request.ts";
import type { StreamChatResult } from "../../../../../shared/agent/stream-chat.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import type { ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { VAULT } from "../../projects/testing/start-projects.ts";
import { openJobStore } from "../jobs/open-job-store.ts";
import { ModelServices, type Replying } from "../testing/model-services.ts";
import { startAgents } from "../testing/start-agents.ts";

const PATIENCE = { timeout: 15_000 };

/** The assistant of a user with a model server of their own. */
async function startAssistant(reply: Replying) {
  const services = await ModelServices.start(reply);
  onTestFinished(() => services.close());
  vi.stubEnv("LOCAL_SERVER_BASE_URL", services.baseUrls.local);
  onTestFinished(() => void vi.unstubAllEnvs());
  const started = await startAgents();
  const { ask, eventBus } = started;
  const texts: string[] = [];
  eventBus.subscribe(AgentEventType.STREAM_CHUNK, ({ data }) => texts.push(JSON.stringify(data)));
  const ended = new Set<string>();
  for (const type of [AgentEventType.EXECUTION_COMPLETED, AgentEventType.EXECUTION_FAILED]) {
    eventBus.subscribe(type, ({ data, executionId }) => {
      ended.add(executionId ?? (data as { executionId: string }).executionId);
    });
  }
  return {
    ...started,
    services,
    texts,
    say: async (prompt: string) =>
      (await ask(AgentIpcChannel.STREAM_CHAT, { prompt, modelId: "qwen3-8b" })) as StreamChatResult,
    waitForEnd: (executionId: string) => vi.waitUntil(() => ended.has(executionId), PATIENCE),
    async readHistory(threadId: string) {
      const page = await ask(AgentIpcChannel.GET_HISTORY, { threadId });
      return (page as { messages: HistoryMessage[] }).messages;
    },
  };
}

it("answers a message, asks the user before it changes something, and keeps what was said", async () => {
  const fact = { category: "preference", content: "Ada feeds the heron", confidence: 1 };
  const { ask, say, readHistory, services, texts, waitForEnd } = await startAssistant(({ sent }) =>
    /recordId|<fact>/.test(sent)
      ? { text: ["I will ", "remember that."] }
      : { calls: [{ name: "memory_remember", input: fact }] },
  );
  await ask(AgentIpcChannel.NOTE_APP_STATE, { scope: "browse", selectedBlockIds: ["7"] });
  const { executionId, threadId } = await say("Keep in mind that I feed the heron");
  const question = await vi.waitUntil(async () => {
    const pending = (await ask(AgentIpcChannel.HITL_GET_PENDING, {})) as PendingHITLRequests;
    return pending.requests[0];
  }, PATIENCE);
  await ask(AgentIpcChannel.HITL_RESPOND, { requestId: question.id, accepted: true });
  await waitForEnd(executionId);

  expect(texts.length).toBeGreaterThan(1);
  expect(services.requests.at(-1)?.sent).toMatch(/Selected block ids: 7.*I feed the heron/s);
  expect(
    await vi.waitUntil(async () => {
      const messages = await readHistory(threadId);
      return messages.length > 1 && messages;
    }, PATIENCE),
  ).toMatchObject([
    { role: "user", content: "Keep in mind that I feed the heron" },
    {
      role: "assistant",
      executionId,
      parts: expect.arrayContaining([
        expect.objectContaining({ kind: "tool_call", args: fact }),
        expect.objectContaining({ kind: "tool_result", success: true }),
        expect.objectContaining({ kind: "text", text: "I will remember that." }),
      ]),
    },
  ]);
  await waitForEnd((await say("What do I do in the morning?")).executionId);
  expect(services.requests.at(-1)?.sent).toContain("<fact>Ada feeds the heron</fact>");
});

it("tells what an answer cites as soon as it is written", async () => {
  const search = { name: "vault_search_lexical", input: { query: "heron" } };
  const { addDatastore, agents, eventBus, say } = await startAssistant(({ sent }) =>
    sent.includes("is fed") ? { text: "It is fed [S1]." } : { calls: [search] },
  );
  addDatastore("Notes", ["The heron is fed"]);
  const written = new Promise((resolve) => eventBus.subscribe(AgentEventType.STREAM_COMPLETE, resolve));
  const { executionId, threadId } = await say("What of the heron?");
  await written;
  expect(await agents.getSources(threadId, executionId)).toEqual({
    S1: { blockId: expect.any(String), documentId: expect.anything(), title: expect.any(String) },
  });
});

it("tells what a workflow has found out in the conversation that wanted to know it, after the answer", async () => {
  const sql = "SELECT block._id, block.content FROM block LIMIT 9";
  const workflowId = "smart-sql-query-workflow-v2";
  const input = { workflowId, input: { userQuery: "What of the heron?" }, threadId: "of another" };
  const started = await startAssistant(({ sent, body }) => {
    if (sent.includes("RELEVANT BLOCKS")) return { text: "It is fed [S1], and sings [S2]." };
    if (!body.tools) return { text: JSON.stringify({ sql, confidence: 1 }) };
    return sent.includes("executionId")
      ? { text: "I am looking." }
      : { calls: [{ name: "agent_executeWorkflow", input }] };
  });
  const { addDatastore, agents, ask, dbInfra, eventBus, readHistory, say, waitForEnd } = started;
  const impacts: unknown[] = [];
  eventBus.subscribe(HITLEventType.REQUEST_CREATED, async ({ data }) => {
    const { id, approvalData } = (data as { request: HITLRequest }).request;
    impacts.push(approvalData?.impact);
    await agents.respondToConnectionHITL(id, true);
  });
  addDatastore("Notes", ["The heron is fed"]);
  const { threadId } = await say("Count the herons");
  const messages = await vi.waitUntil(async () => {
    const said = await readHistory(threadId);
    return said.length > 2 && said;
  }, PATIENCE);
  expect(messages).toMatchObject([
    { content: "Count the herons" },
    { content: "I am looking." },
    {
      content: expect.stringMatching(/^It is fed \[B\d+\], and sings \[S2\]\.$/),
      sources: { [/B\d+/.exec(String(messages[2]?.content))![0]]: { title: "The heron is fed" } },
    },
  ]);

  expect(impacts).toEqual(["Stays on this computer"]);
  const jobs = await openJobStore(dbInfra.connectionManager.getDatabasePath("jobs.db"), eventBus);
  onTestFinished(() => jobs.close());
  const workflow = messages[2]!.executionId!;
  await waitForEnd(workflow);
  expect(await jobs.getJob(workflow)).toBeDefined();
  await ask(AgentIpcChannel.DELETE_THREADS, { threadIds: [threadId] });
  await vi.waitFor(async () => expect(await jobs.getJob(workflow)).toBeUndefined(), PATIENCE);
});

it("goes on after a start with the answer that the last end interrupted", async () => {
  const started = await startAssistant(() => ({ text: "One moment", ending: "never" }));
  const { agents, say, readHistory, services, startSubsystem, waitForEnd } = started;
  const { executionId, threadId } = await say("Are you there?");
  await vi.waitUntil(() => started.texts.length > 0, PATIENCE);
  await agents.shutdown();

  services.reply = () => ({ text: "Yes." });
  const restarted = await startSubsystem();
  await restarted.resume();
  await waitForEnd(executionId);
  expect(await readHistory(threadId)).toMatchObject([
    { content: "Are you there?" },
    { role: "assistant", executionId },
  ]);
});

it("answers a question about the vault from what is asked for, as far as the caller may read it", async () => {
  const sql = "SELECT block._id, block.content FROM block ORDER BY block._id LIMIT 9";
  const started = await startAssistant(({ sent }) => ({
    text: sent.includes("RELEVANT BLOCKS") ? "It says so [S1]." : JSON.stringify({ sql, confidence: 1 }),
  }));
  const { actions, addDatastore, agents, contextService, eventBus, user } = started;
  const found: string[][] = [];
  eventBus.subscribe(AgentEventType.STREAM_COMPLETE, ({ data }) => {
    const { citations } = JSON.parse((data as { content: string }).content);
    found.push(citations.map(({ excerpt }: { excerpt: string }) => excerpt));
  });
  const waitForAnswer = async () => (await vi.waitUntil(() => found.length > 0, PATIENCE)) && found.pop();
  const notes = String(addDatastore("Notes", ["The heron is fed"]));
  const diary = String(addDatastore("Diary", ["The heron is a secret"]));
  const question = { workflowId: "smart-sql-query-workflow-v2", input: { userQuery: "What of the heron?" } };

  const inDiary = { ...question, scopeParams: { datastoreIds: [diary] } };
  await actions.invoke("agent.executeWorkflow", inDiary, user, { surface: "internal" });
  expect(await waitForAnswer()).toEqual(["The heron is a secret"]);

  const ctx = await contextService.getAgentContext("archivist", "Archivist", "trusted", "user-1", VAULT, {
    source: "request",
    vaultId: VAULT,
    datastoreIds: [notes],
    lockSource: "request",
  });
  const assistant = await agents.engine.open();
  const invocation = { ctx, surface: "internal" } as ActionInvocationContext;
  await assistant.handleExecuteWorkflow(question, invocation);
  expect(await waitForAnswer()).toEqual(["The heron is fed"]);
  await assistant.handleExecuteWorkflow(inDiary, invocation);
  expect(await waitForAnswer()).toEqual([]);

  const unknown = { ...question, workflowId: "tidy-up" };
  const refusal = "There is no workflow tidy-up here. Those that exist: smart-sql-query-workflow-v2.";
  await expect(assistant.findWorkflowModel(unknown, invocation)).rejects.toThrow(refusal);
  const { surface } = invocation;
  expect(await actions.invoke("agent.executeWorkflow", unknown, user, { surface })).toMatchObject({
    error: { message: refusal },
  });
});

it("has a conversation that an agent begins go on with the model that answers the agent", async () => {
  const input = { prompt: "Greet Ada" };
  const { agents, eventBus, say } = await startAssistant(({ sent, body }) =>
    body.tools && !/Greet Ada|executionId/.test(sent)
      ? { calls: [{ name: "agent_streamChat", input }] }
      : { text: "Hello, Ada." },
  );
  eventBus.subscribe(HITLEventType.REQUEST_CREATED, async ({ data }) => {
    await agents.respondToConnectionHITL((data as { request: HITLRequest }).request.id, true);
  });
  const { threadId } = await say("Begin a conversation");
  const threads = await agents.engine.openThreads();
  const begun = await vi.waitUntil(
    async () => (await threads.list(VAULT, { status: "active" })).find(({ id }) => id !== threadId),
    PATIENCE,
  );
  await vi.waitFor(
    async () => expect(await agents.findThreadModel(begun.id)).toBe("local-server/qwen3-8b"),
    PATIENCE,
  );
});
