/*
 * Runs the compaction action from its invocation in the registry down to a test model service,
 * with conversation, agents, usage and spending held in test stores. offerCompaction builds all of
 * it and returns a compact function, and a test shapes its case through the sizes of the messages,
 * the model noted on the thread and the reply of the service. The requests that the service
 * received then show which model was asked, or that none was.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { tempActorsDatabase } from "../../../../../database/testing/temp-actors-database.ts";
import { userContext } from "../../../../../database/testing/test-contexts.ts";
import { ActionRegistry } from "../../../../action-registry/action-registry.ts";
import { DEFAULT_AGENT_ID } from "../../../agents/agent-configuration.ts";
import { AgentRegistry } from "../../../agents/agent-registry.ts";
import { AgentStorage } from "../../../agents/agent-storage.ts";
import { DailySpendTracker } from "../../../budgets/daily-spend-tracker.ts";
import { createTestProviders } from "../../../testing/create-test-providers.ts";
import { ModelServices } from "../../../testing/model-services.ts";
import { ModelExpenses } from "../../../usage/model-expenses.ts";
import { UsageTracker } from "../../../usage/usage-tracker.ts";
import { ThreadManager } from "../../threads/thread-manager.ts";
import { openConversation } from "../testing/open-conversation.ts";
import { ContextCompaction } from "./context-compaction.ts";
import { createCompactContextAction } from "./create-compact-context-action.ts";

/**
 * By default the wait for the conversation ends at once; a test that needs a busy conversation
 * passes its own.
 */
async function offerCompaction({ hasLocalServer = false, waitForThreadSettlement = async () => {} } = {}) {
  // The standard reply of each model. A test can put another one in services.reply before it
  // compacts.
  const services = await ModelServices.start(() => ({
    text: "They planned a trip.",
    usage: { input: 5000, output: 20 },
  }));
  onTestFinished(() => services.close());
  const conversation = await openConversation(DEFAULT_AGENT_ID);
  const actors = await tempActorsDatabase();
  const registry = new AgentRegistry({
    providers: createTestProviders(services, hasLocalServer ? {} : { environment: {} }),
    storage: new AgentStorage(actors),
  });
  await registry.initialize();
  const usage = new UsageTracker(actors);
  const spend = new DailySpendTracker();
  const compaction = new ContextCompaction({
    connection: conversation.connection,
    registry,
    expenses: new ModelExpenses(usage, spend),
    waitForThreadSettlement,
  });
  const actions = new ActionRegistry();
  actions.register(createCompactContextAction(async () => compaction));
  // Goes through the registry, so the action's own handling of input and context is covered too.
  // The default vault is the one that the test conversation belongs to; without an abort signal
  // the key is left out.
  const compact = (input: object = {}, vaultId = "vault-1", abortSignal?: AbortSignal) =>
    actions.invoke(
      "agent.context.compact",
      { threadId: conversation.threadId, ...input },
      userContext(vaultId),
      { surface: "in-app", ...(abortSignal && { abortSignal }) },
    );
  return { ...conversation, services, spend, usage, compact };
}

it("has the conversation's own model write the summary, and counts what it costs", async () => {
  const { say, connection, threadId, services, spend, usage, compact } = await offerCompaction();
  // Two messages end up covered, so the budget of this model has room for the last 60,000 tokens
  // but not for 120,000.
  await say(30_000, 60_000, 60_000);
  // The thread's _model decides who writes the summary when the request names no model.
  await new ThreadManager(connection).updateMetadata(threadId, { _model: "anthropic/claude-sonnet-4-6" });
  expect(await compact()).toMatchObject({
    success: true,
    data: { status: "success", artifact: { summary: "They planned a trip.", coveredMessageCount: 2 } },
  });
  expect(services.requests).toMatchObject([{ service: "anthropic", modelId: "claude-sonnet-4-6" }]);
  expect(services.requests[0]?.sent).toContain("user: Message 1");
  // The cost is booked in two places, the day's spending and the usage of the agent, and both have
  // to move.
  expect(spend.getDailyUsdSpent()).toBeGreaterThan(0);
  expect(await usage.getDailyUsage("agent", DEFAULT_AGENT_ID)).toMatchObject({ totalInputTokens: 5000 });
});

it("ends the model's work when it takes too long, and says so", async () => {
  const { say, services, compact } = await offerCompaction();
  // The reply never settles, so nothing but the time limit can end this compaction.
  services.reply = () => new Promise(() => {});
  await say(100_000, 100_000, 100_000);
  // Only the timeout functions are faked. Other ways of scheduling, such as setImmediate, keep
  // running so that the work behind the command can go on.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const result = compact();
  // The clock may be moved only once the model has been asked, since the limit is meant to run out
  // during its work.
  await vi.waitFor(() => expect(services.requests).toHaveLength(1));
  // Exactly the time limit that ContextCompaction sets for a summary.
  await vi.advanceTimersByTimeAsync(120_000);
  expect(await result).toMatchObject({
    data: { status: "failed", artifact: { failureReason: expect.stringContaining("took too long") } },
  });
  // The failed result alone doesn't prove that the request has ended; the service also has to see
  // the connection given up.
  await vi.waitFor(() => expect(services.requests[0]?.hungUp.aborted).toBe(true));
});

it("can be stopped, and wanted anew, while an answer waits for a person", async () => {
  const waitForThreadSettlement = vi.fn(async () => {});
  const { say, services, compact } = await offerCompaction({ waitForThreadSettlement });
  await say(100_000, 100_000, 100_000);
  const stop = new AbortController();
  // For the first command only, the wait never ends by itself. The abort is put off with
  // setImmediate so that it arrives while the wait is under way and not before it.
  waitForThreadSettlement.mockImplementationOnce(async () => {
    setImmediate(() => stop.abort());
    await new Promise(() => {});
  });
  expect(await compact({}, "vault-1", stop.signal)).toMatchObject({ data: { status: "failed" } });
  // The command was stopped before its turn to compact, so no model was asked.
  expect(services.requests).toEqual([]);
  // Succeeds because the stopped command was marked as failed and no longer holds the
  // conversation.
  expect(await compact()).toMatchObject({ data: { status: "success" } });
});

it("counts the words of a summary alone, also where thoughts are counted with them", async () => {
  const { say, services, compact } = await offerCompaction({ hasLocalServer: true });
  // The service reports 3000 output tokens with the thoughts among them, while the checkpoint's
  // tokenCount of 3 stands for "They met." alone.
  services.reply = () => ({
    reasoning: "Let me see.",
    text: "They met.",
    usage: { input: 500, output: 3000 },
  });
  await say(2000, 2000, 2000, 2000);
  expect(await compact({ modelId: "qwen3-8b" })).toMatchObject({
    data: { status: "success", checkpoint: { tokenCount: 3 } },
  });
});

it("can be done by a model that is newer than the application", async () => {
  const { say, services, compact } = await offerCompaction();
  await say(30_000, 60_000, 60_000);
  // Provider and model are both named in the request, and the request that the service receives
  // carries exactly these two.
  expect(await compact({ modelId: "gpt-9", providerId: "openai" })).toMatchObject({
    data: { status: "success" },
  });
  expect(services.requests).toMatchObject([{ service: "openai", modelId: "gpt-9" }]);
});

it("keeps to the vault that the conversation belongs to", async () => {
  const { services, compact } = await offerCompaction();
  // The thread exists but belongs to vault-1, so the action itself fails, unlike a compaction that
  // goes wrong and comes back as data with the status failed.
  expect(await compact({}, "vault-2")).toMatchObject({
    success: false,
    error: { message: expect.stringContaining("is not in the active vault") },
  });
  expect(await compact({ threadId: "gone" })).toMatchObject({ success: false });
  expect(services.requests).toEqual([]);
});

it("takes the agent's model where the conversation is held with a program outside", async () => {
  const { say, connection, threadId, services, compact } = await offerCompaction();
  await say(100_000, 100_000, 100_000);
  // Such a value names no model that could be asked for a summary, so the agent's own is used,
  // which is one of openai here.
  await new ThreadManager(connection).updateMetadata(threadId, { _model: "external:terminal-1" });
  expect(await compact()).toMatchObject({ data: { status: "success" } });
  expect(services.requests).toMatchObject([{ service: "openai" }]);
});

it("tells receipts that there was a text after the command, and not what it said", () => {
  // The rejecting function is never called, because only the sanitizer of the action is used.
  const { sanitizeInputForReceipt } = createCompactContextAction(() => Promise.reject());
  // Three blanks have a length of 3 but don't count as a text that is present, and the empty
  // agentId is left out of the receipt.
  expect(sanitizeInputForReceipt?.({ threadId: "t1", agentId: "", unsupportedCustomText: "   " })).toEqual({
    threadId: "t1",
    unsupportedCustomTextPresent: false,
    unsupportedCustomTextLength: 3,
  });
});
