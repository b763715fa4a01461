/*
 * Checks how a conversation is continued in a new one, and when its summary needs the user's
 * consent. The first group runs the real forker against a writer kept in maps, so that stored
 * threads and messages can be looked at afterwards. The second puts one long message through the
 * real preview and model table, and varies the limit and the user's answer.
 */
import { describe, expect, it, vi } from "vitest";
import { MODEL_INFO } from "../../../../../../../shared/models/model-table.ts";
import type { HITLApprovalResponse } from "../../../../action-registry/hitl-adapter.ts";
import type { ThreadMetadata } from "../../threads/agent-thread.ts";
import { buildForkSummaryPreview } from "../summaries/build-fork-summary-preview.ts";
import type { ForkMemoryWriter, InjectedMessage } from "./fork-memory-writer.ts";
import { gateForkSummarizationCost } from "./gate-fork-summarization-cost.ts";
import { type ForkOptions, ThreadForker } from "./thread-forker.ts";

/**
 * Begins with a single source conversation that has the given metadata. The writer and the test
 * share the maps, which are made anew at each call, so tests don't affect one another.
 */
function createForker(metadata: ThreadMetadata = {}) {
  const threads = new Map([["source", { id: "source", title: "Plans", metadata }]]);
  const messages = new Map<string, readonly InjectedMessage[]>();
  const writer = {
    saveThread: vi.fn(async (thread) => {
      threads.set(thread.id, thread);
      // The fixed times make the result predictable: the created value of 1 expected below comes
      // from here.
      return { ...thread, createdAt: new Date(1), updatedAt: new Date(2) };
    }),
    saveMessages: vi.fn(async (request) => void messages.set(request.threadId, request.messages)),
    // Lays the changes over the stored metadata as the interface demands, so the pinned flag
    // survives an update of the branches.
    updateThread: async ({ id, metadata: changed = {} }) => {
      const thread = threads.get(id)!;
      threads.set(id, { ...thread, metadata: { ...thread.metadata, ...changed } });
    },
    getThread: async (id) => threads.get(id) ?? null,
    cleanupThread: vi.fn(async (id) => void threads.delete(id)),
  } satisfies ForkMemoryWriter;
  const forker = new ThreadForker({ memoryWriter: writer });
  const fork = (details: Partial<ForkOptions> = {}) =>
    forker.fork({
      sourceThreadId: "source",
      summary: "They met.",
      targetModel: "grok-4",
      agentId: "mira",
      verbatimMessages: [{ role: "user", content: "And now?", timestamp: new Date(5000) }],
      ...details,
    });
  return { threads, messages, writer, fork };
}

describe("A conversation that goes on in another", () => {
  it("begins with the summary, and is known to its source", async () => {
    const { threads, messages, fork } = createForker({
      pinned: true,
      branchCount: 1,
      childThreadIds: ["first"],
    });
    // Both forks start together on the same source. If one wrote back metadata read before the
    // other's update, a child and a count would be lost.
    const [one, other] = await Promise.all([fork(), fork({ title: "Next", summary: "" })]);
    expect(one.thread).toMatchObject({
      title: "Plans (continued)",
      messageCount: 2,
      created: 1,
      model: "grok-4",
      metadata: { parentThreadId: "source", forkType: "cross-provider-switch", _model: "grok-4" },
    });
    // The summary is dated one millisecond before the first copied message, 5000 - 1 = 4999, and
    // so sorts ahead of it.
    expect(messages.get(one.threadId)).toMatchObject([
      { role: "system", content: "They met.", createdAt: new Date(4999) },
      { role: "user", content: "And now?", createdAt: new Date(5000) },
    ]);
    // An empty summary gives no system message, which leaves the one copied message.
    expect(other).toMatchObject({ thread: { title: "Next" }, injectedMessageCount: 1 });
    // One branch from before and two new ones make 3. The order of the ids is left open, as either
    // fork may finish first.
    expect(threads.get("source")?.metadata).toEqual({
      pinned: true,
      branchCount: 3,
      childThreadIds: expect.arrayContaining(["first", one.threadId, other.threadId]),
    });
    // An unknown source doesn't stop the fork; the title is then built on "Chat".
    expect((await fork({ sourceThreadId: "gone" })).thread.title).toBe("Chat (continued)");
  });

  it("keeps the order of messages of the same time", async () => {
    const { messages, fork } = createForker();
    // Twelve messages with unsorted random ids would come out in order by chance once in 12!,
    // about 479 million.
    const contents = Array.from({ length: 12 }, (_, index) => `Message ${index}`);
    const { threadId } = await fork({
      verbatimMessages: contents.map((content) => ({ role: "user", content, timestamp: new Date(5000) })),
    });
    const copies = messages.get(threadId)!.slice(1);
    const ordered = copies.toSorted((one, other) => (one.id < other.id ? -1 : 1));
    expect(ordered.map(({ content }) => content)).toEqual(contents);
  });

  it("leaves nothing behind when it can't be written", async () => {
    const { threads, writer, fork } = createForker();
    writer.saveMessages.mockRejectedValueOnce(new Error("The disk is full"));
    // Deletes and then fails, to show that an error of the cleanup doesn't hide the one that led
    // to it.
    writer.cleanupThread.mockImplementationOnce(async (id) => {
      threads.delete(id);
      throw new Error("Busy");
    });
    await expect(fork()).rejects.toThrow("The disk is full");
    expect([...threads.keys()]).toEqual(["source"]);
  });
});

describe("What a summary costs", () => {
  const message = { id: "m1", role: "user" as const, content: "Hello ".repeat(1000), createdAt: new Date(0) };
  // Without an answer no adapter is passed, so the gate has nobody to ask.
  const gate = (costPreviewThresholdUsd: number, answer?: HITLApprovalResponse, verbatimTailCount = 0) => {
    const requestApproval = vi.fn(async () => answer!);
    const verdict = gateForkSummarizationCost({
      preview: buildForkSummaryPreview([message], { modelId: "gpt-5.5", verbatimTailCount }),
      modelInfo: MODEL_INFO.get("gpt-5.5"),
      sourceThreadId: "source",
      agentId: "mira",
      executionId: "run-1",
      costPreviewThresholdUsd,
      ...(answer && { hitlAdapter: { requestApproval } }),
    });
    return { verdict, requestApproval };
  };

  it("is asked about only above the user's limit", async () => {
    // The tail of one keeps the single message word for word, so nothing is left to summarize and
    // no cost is estimated.
    expect(await gate(0, undefined, 1).verdict).toEqual({ status: "skipped", thresholdUsd: 0 });
    expect(await gate(1).verdict).toMatchObject({ status: "allowed", thresholdUsd: 1 });
    // With a limit of 0, the small cost of this message is enough to require consent.
    const { verdict, requestApproval } = gate(0, { status: "approved" });
    expect(await verdict).toMatchObject({ status: "approved", estimate: { confidence: "medium" } });
    expect(requestApproval).toHaveBeenCalledWith(
      expect.objectContaining({
        actorId: "mira",
        actorType: "agent",
        executionId: "run-1",
        input: expect.objectContaining({ sourceThreadId: "source", summarizedMessageCount: 1 }),
        costPreviewData: expect.objectContaining({ runTotalEstimate: expect.any(Number) }),
      }),
    );
  });

  // The first row runs without an adapter; the last gives no reason, so the fixed message is
  // expected.
  it.each([
    [undefined, { code: "hitl-unavailable" }],
    [{ status: "timed-out", timeoutMs: 9 } as const, { code: "timed-out", details: { timeoutMs: 9 } }],
    [{ status: "rejected", reason: "Too dear" } as const, { code: "rejected", message: "Too dear" }],
    [{ status: "rejected" } as const, { message: "Fork summarization cost approval rejected" }],
  ])("keeps the summary from being written after %j", async (answer, error) => {
    await expect(gate(0, answer).verdict).rejects.toMatchObject(error);
  });
});
