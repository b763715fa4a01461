import { setImmediate } from "node:timers/promises";
import { expect, it, vi } from "vitest";
import { ThreadManager } from "../threads/thread-manager.ts";
import type { CheckpointSummarizer, HistoryMessage } from "./checkpoints/checkpoint-summarizer.ts";
import type { SummaryCheckpointOptions } from "./checkpoints/summary-checkpoint-options.ts";
import { historyBefore } from "./history-before.ts";
import { isInjectedSummary } from "./injected-summary.ts";
import { openConversation } from "./testing/open-conversation.ts";
import { ThreadHistoryHydrator } from "./thread-history-hydrator.ts";

const numbersIn = ({ content }: HistoryMessage) => [...String(content).matchAll(/\d+/g)].map(Number);

/** Its summaries name the messages that they stand for. */
const listMessages: CheckpointSummarizer = async (messages) => ({
  summary: `Messages ${messages.flatMap(numbersIn).join(" ")}`,
  tokenCount: 100,
});

async function openHistory(options: Partial<SummaryCheckpointOptions> = {}, pageSize?: number) {
  const conversation = await openConversation();
  const { messages, checkpoints: store, threadId } = conversation;
  const hydrator = new ThreadHistoryHydrator(messages, {
    ...(pageSize && { pageSize }),
    summaryCheckpoints: { store, summarizer: listMessages, asyncGeneration: false, ...options },
  });
  const hydrate = (historyBudget: number) => hydrator.hydrateWithMetrics(threadId, { historyBudget });
  return { ...conversation, hydrate };
}

it("reads as many of the newest messages as fit, page by page, and the newest in any case", async () => {
  const { messages, threadId, say } = await openConversation();
  const hydrator = new ThreadHistoryHydrator(messages, { pageSize: 2 });
  const hydrate = (historyBudget: number) => hydrator.hydrateWithMetrics(threadId, { historyBudget });
  expect(await hydrate(35)).toEqual({ messages: [], selectedTokenEstimate: 0, totalMessages: 0 });
  await say(10, 10, 10, 10, 10);
  const getMessages = vi.spyOn(messages, "getMessages");
  const rest = { role: "system", content: expect.stringMatching(/\n\[Only a part stands here\.\]$/) };
  expect(await hydrate(35)).toEqual({
    messages: [
      rest,
      { role: "user", content: "Message 3" },
      { role: "assistant", content: "Message 4" },
      { role: "user", content: "Message 5" },
    ],
    selectedTokenEstimate: 30,
    totalMessages: 5,
  });
  expect(getMessages).toHaveBeenCalledTimes(2);
  expect(await hydrate(0)).toEqual({ messages: [rest], selectedTokenEstimate: 0, totalMessages: 5 });
  expect(await hydrate(5)).toMatchObject({
    messages: [rest, { content: "Message 5" }],
    selectedTokenEstimate: 10,
  });
});

it.each([
  ["with one model", [2000], [20, 60, 35, 90]],
  ["with models of all sizes, and very long messages", [600, 4000, 1500], [20, 60, 35, 1700, 40, 170, 2600]],
])("loses no turn of 500 between messages and summaries, %s", async (_case, budgets, lengths) => {
  const { say, hydrate } = await openHistory({ asyncGeneration: true });
  for (let count = 2; count <= 1000; count += 2) {
    await say(lengths[count % lengths.length]!, lengths[(count + 1) % lengths.length]!);
    const budget = budgets[Math.floor(count / 40) % budgets.length]!;
    const { messages, selectedTokenEstimate } = await hydrate(budget);
    const sent = new Set(messages.flatMap(numbersIn));
    const missing = Array.from({ length: count }, (_, index) => index + 1).filter((n) => !sent.has(n));
    expect({ count, missing }).toEqual({ count, missing: [] });
    const verbatim = messages.filter((message) => !isInjectedSummary(message));
    if (verbatim.length > 1) expect(selectedTokenEstimate).toBeLessThanOrEqual(budget);
    await setImmediate();
  }
});

it("writes a summary ahead, in the background, and has the answer wait only where something would be missing", async () => {
  const summarizer = vi.fn(listMessages);
  const { say, hydrate } = await openHistory({ asyncGeneration: true, summarizer });
  await say(...Array(9).fill(100));
  expect((await hydrate(1000)).messages).toHaveLength(9);
  expect(summarizer).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(summarizer).toHaveBeenCalledOnce());

  await say(100, 100);
  const history = await hydrate(1000);
  expect(history.messages.map(numbersIn)).toEqual([[1, 2], ...[3, 4, 5, 6, 7, 8, 9, 10, 11].map((n) => [n])]);
  expect(history.summaryCheckpoints).toMatchObject({
    selected: [{ coveredMessageCount: 2, tokenEstimate: 100 }],
  });
  await vi.waitFor(() => expect(summarizer).toHaveBeenCalledTimes(2));

  await say(800);
  expect((await hydrate(1000)).messages.map(numbersIn)).toEqual([[1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11], [12]]);
  expect(summarizer).toHaveBeenCalledTimes(3);
  // It goes on from the summary before.
  expect(summarizer.mock.lastCall?.[0].map(numbersIn)).toEqual([
    [1, 2, 3, 4],
    ...[5, 6, 7, 8, 9, 10, 11].map((n) => [n]),
  ]);
});

it("goes on without a summary that can't be written, and tells so", async () => {
  const summarizer = vi.fn(listMessages).mockRejectedValueOnce(new Error("No connection"));
  const { say, hydrate, checkpoints, threadId } = await openHistory({ summarizer });
  await say(...Array(12).fill(100));
  const history = await hydrate(1000);
  expect(history.messages.map(numbersIn)).toEqual([[], ...[3, 4, 5, 6, 7, 8, 9, 10, 11, 12].map((n) => [n])]);
  expect(history.summaryCheckpoints).toMatchObject({ selected: [], omitted: [{ reason: "failed" }] });
  const [failed] = await checkpoints.listPendingOrFailedForHydration({ threadId });
  expect(failed).toMatchObject({ failureReason: "No connection", coveredMessageCount: 5 });
  expect((await hydrate(1000)).messages.map(numbersIn)[0]).toEqual([1, 2, 3, 4, 5]);
});

it("sends the summaries that fit, and leaves no stretch to one that says less", async () => {
  const {
    say,
    hydrate,
    checkpoints: store,
    threadId,
  } = await openHistory({
    summarizer: undefined,
    checkpointBudget: 300,
    minimumTrimmedMessages: Number.MAX_SAFE_INTEGER,
  });
  const said = await say(...Array(20).fill(100));
  const summarize = async (start: number, end: number, tokenCount: number) => {
    const coveredMessages = said.slice(start - 1, end);
    const { id } = await store.createPending({ threadId, coveredMessages, generator: "test" });
    await store.markReady(id, { summary: `Messages ${start} to ${end}`, tokenCount });
    return id;
  };
  const tooLong = await summarize(1, 5, 500);
  const fitting = await summarize(4, 8, 100);
  const { messages, summaryCheckpoints } = await hydrate(1000);
  expect(summaryCheckpoints).toMatchObject({
    selected: [{ checkpointId: fitting }],
    omitted: [{ checkpointId: tooLong, reason: "budget_exhausted" }],
  });
  expect(messages.map(numbersIn)).toEqual([
    [4, 8],
    [],
    ...[12, 13, 14, 15, 16, 17, 18, 19, 20].map((n) => [n]),
  ]);
  expect(await store.listPendingOrFailedForHydration({ threadId })).toEqual([]);
});

it("leaves out no message that comes before what a summary covers", async () => {
  const { say, hydrate, checkpoints, threadId } = await openHistory({ summarizer: undefined });
  const said = await say(...Array(12).fill(100));
  const { id } = await checkpoints.createPending({
    threadId,
    coveredMessages: said.slice(4, 5),
    generator: "test",
  });
  await checkpoints.markReady(id, { summary: "Message 5", tokenCount: 100 });
  expect((await hydrate(1000)).messages.flatMap(numbersIn)).toEqual([5, 4, 5, 6, 7, 8, 9, 10, 11, 12]);
});

it("keeps no summary of a conversation that was cleared meanwhile", async () => {
  const cleared = async () => {
    await new ThreadManager(connection).forget(threadId);
    return "They spoke of secrets.";
  };
  const { say, hydrate, connection, checkpoints, threadId } = await openHistory({ summarizer: cleared });
  await say(...Array(6).fill(30_000));
  await expect(hydrate(40_000)).rejects.toThrow("not found");
  await hydrate(40_000);
  expect(await checkpoints.listReadyForHydration({ threadId })).toEqual([]);
});

it("can leave out the question that is being answered", async () => {
  const { say, messages, threadId } = await openConversation();
  const question = (await say(10, 10, 10)).at(-1)!;
  const hydrator = new ThreadHistoryHydrator(historyBefore(messages, question), { pageSize: 1 });
  expect(await hydrator.hydrateWithMetrics(threadId, { historyBudget: 100 })).toMatchObject({
    messages: [{ content: "Message 1" }, { content: "Message 2" }],
    totalMessages: 2,
  });
});
