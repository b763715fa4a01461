/*
 * Exercises the command handler, the thread compactor and the artifact store together on a test
 * conversation, with only the summarizer replaced by a mock. Each number given to say adds a
 * message of that many tokens, and the handler's fixed history budget decides which messages are
 * still sent and which are left for a summary. Handlers are made afresh for each command, while
 * the conversation and the artifact store last for a whole test, so a later command sees what an
 * earlier one left behind.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { ModelCallError } from "../../../errors/model-call-error.ts";
import type { CheckpointSummarizer } from "../checkpoints/checkpoint-summarizer.ts";
import { openConversation, type TestConversation } from "../testing/open-conversation.ts";
import { CommandArtifactStore } from "./command-artifact-store.ts";
import { CompactCommandHandler } from "./compact-command-handler.ts";
import { type CompactionRequest, ThreadCompactor, type ThreadCompactorParts } from "./thread-compactor.ts";

/**
 * Stands for a local model server that doesn't answer; its message names the model, which one of
 * the failure cases looks for.
 */
const SERVER_OFF = new ModelCallError("no-connection", { providerId: "local-server", modelId: "qwen3-8b" });

const summarizer = vi.fn<CheckpointSummarizer>();

let conversation: TestConversation;
let artifacts: CommandArtifactStore;

// The mock is shared by the tests, so its calls and replies are reset first; otherwise
// toHaveBeenCalledOnce would also count calls from earlier tests.
beforeEach(async () => {
  summarizer
    .mockReset()
    .mockResolvedValue({ summary: "They planned a trip.", metadata: { modelId: "gpt-5.5" } });
  conversation = await openConversation();
  artifacts = new CommandArtifactStore(conversation.connection);
});

/**
 * The given parts are spread last and replace the defaults. That holds for an explicit undefined
 * too, which is how a case takes the summarizer away.
 */
function createHandler(parts: Partial<ThreadCompactorParts> = {}, waitForThreadSettlement = async () => {}) {
  const compactor = new ThreadCompactor({
    messageStore: conversation.messages,
    checkpointStore: conversation.checkpoints,
    commandArtifactStore: artifacts,
    summarizer,
    ...parts,
  });
  // With messages of 10 tokens, a budget of 30 keeps the newest three and leaves the older ones to
  // be compacted.
  const compactThread = (request: Omit<CompactionRequest, "historyBudget">) =>
    compactor.compactThread({ ...request, historyBudget: 30 });
  return new CompactCommandHandler({
    commandArtifactStore: artifacts,
    waitForThreadSettlement,
    compactThread,
  });
}

/**
 * The default handler is built anew at each call, so what two calls have in common comes from the
 * stores and the mock.
 */
const compact = (handler = createHandler(), unsupportedCustomText?: string) =>
  handler.compactThreadContext({ request: { threadId: conversation.threadId, unsupportedCustomText } });

describe("Compacting a conversation", () => {
  it("puts one summary in the place of what is no longer sent, once", async () => {
    // Five messages make 50 tokens. The budget of 30 keeps m3 to m5, which leaves m1 and m2 for
    // the summary.
    await conversation.say(10, 10, 10, 10, 10);
    const result = await compact(createHandler(), "keep the names");
    expect(result).toMatchObject({
      status: "success",
      artifact: { summary: "They planned a trip.", coveredStartMessageId: "m1", coveredEndMessageId: "m2" },
      warnings: [expect.stringContaining("ignored")],
      checkpoint: { status: "ready", coveredMessageCount: 2 },
    });
    const checkpoint = conversation.checkpoints.getById(result.checkpoint!.id);
    // The text "keep the names" is 14 characters long. Its length is noted, while the next check
    // makes sure that the text itself is found neither in the result nor in the checkpoint.
    expect(checkpoint?.generatorMetadata).toMatchObject({
      source: "manual-compact",
      modelId: "gpt-5.5",
      unsupportedCustomTextLength: 14,
    });
    expect(JSON.stringify([result, checkpoint])).not.toContain("keep the names");
    // Nothing was said in between, so the same two messages are left out again and the ready
    // checkpoint is used once more, without a second call to the summarizer.
    expect(await compact()).toMatchObject({ artifact: { metadata: { reusedExistingCheckpoint: true } } });
    expect(summarizer).toHaveBeenCalledOnce();
  });

  it("does nothing where everything is sent", async () => {
    // Three messages fill the budget of 30 exactly and still count as sent: 3 in total less 3
    // selected leaves 0 to compact.
    await conversation.say(10, 10, 10);
    const metadata = { totalMessages: 3, selectedMessageCount: 3, compactableMessageCount: 0 };
    expect(await compact()).toMatchObject({ status: "noop", artifact: { metadata, summary: null } });
  });

  it("takes the newest of what is left out, up to its limits", async () => {
    // Of eight messages, m6 to m8 are sent and m1 to m5 are left out. A limit of two takes the
    // newest of those, m4 and m5, and not the oldest.
    await conversation.say(10, 10, 10, 10, 10, 10, 10, 10);
    const result = await compact(createHandler({ maxCompactableMessages: 2 }));
    expect(result.artifact).toMatchObject({ coveredStartMessageId: "m4", coveredEndMessageId: "m5" });
  });

  it("leaves alone what a longer summary covers already", async () => {
    // The first command covers m1 and m2. The checkpoint made by hand below covers m1 to m3, so it
    // contains that range and goes further.
    const coveredMessages = (await conversation.say(10, 10, 10, 10, 10)).slice(0, 3);
    await compact();
    const { threadId, checkpoints } = conversation;
    const longer = await checkpoints.createPending({ threadId, coveredMessages, generator: "test" });
    await checkpoints.markReady(longer.id, { summary: "They planned two trips." });
    expect(await compact()).toMatchObject({
      status: "noop",
      artifact: { failureReason: "Existing checkpoint is superseded.", coveredMessageCount: 2 },
    });
  });

  it("keeps a summary whose command can't be marked as done", async () => {
    await conversation.say(10, 10, 10, 10, 10);
    // Only the next call to markSuccess fails. The checkpoint is ready by then, so it has to
    // survive although its command is reported as failed.
    vi.spyOn(artifacts, "markSuccess").mockRejectedValueOnce(new Error("The disk is full"));
    expect(await compact()).toMatchObject({
      status: "failed",
      artifact: {
        failureReason: "The disk is full",
        metadata: { checkpointReadyButArtifactSuccessFailed: true },
      },
      checkpoint: { status: "ready" },
    });
  });

  // Each case breaks the summarizer in another way: it is missing, it rejects, it returns only
  // blanks, or it never settles and runs into a limit of 5 ms.
  it.each<[string, Partial<ThreadCompactorParts>, string]>([
    ["without a model", { summarizer: undefined }, "No model is there"],
    ["when the model fails", { summarizer: () => Promise.reject(SERVER_OFF) }, "qwen3-8b can’t be reached"],
    ["when it says nothing", { summarizer: async () => " " }, "gave no summary"],
    [
      "when it takes too long",
      { summarizer: () => new Promise(() => {}), summarizerTimeoutMs: 5 },
      "too long",
    ],
  ])("fails %s, and can be tried again", async (_case, parts, reason) => {
    await conversation.say(10, 10, 10, 10, 10);
    const failureReason = expect.stringContaining(reason);
    const result = await compact(createHandler(parts));
    expect(result).toMatchObject({
      status: "failed",
      artifact: { failureReason },
      checkpoint: { status: "failed" },
    });
    // The second try uses the working mock and gets the same checkpoint id, so the failed
    // checkpoint is taken up again and not doubled.
    expect(await compact()).toMatchObject({ status: "success", checkpoint: { id: result.checkpoint?.id } });
  });

  it("waits for answers, and refuses to be started twice", async () => {
    await conversation.say(10, 10, 10, 10, 10);
    // Holds the first command in its wait for the conversation, where its record is still queued.
    const settled = Promise.withResolvers<void>();
    const first = compact(createHandler({}, () => settled.promise));
    // The first command runs without being awaited, so its record has to be seen in the store
    // before the second one starts; otherwise either of them could come first.
    await vi.waitFor(async () =>
      expect(await artifacts.findActiveCompact(conversation.threadId)).not.toBeNull(),
    );
    expect(await compact()).toMatchObject({
      status: "rejected",
      artifact: { metadata: { duplicateOfStatus: "queued" }, completedAt: expect.any(String) },
    });
    // The second command was refused and the first is still waiting, so no model may have been
    // asked yet.
    expect(summarizer).not.toHaveBeenCalled();
    settled.resolve();
    expect(await first).toMatchObject({ status: "success" });
  });

  it("is not kept by a command that the application did not live to finish", async () => {
    const command = { threadId: conversation.threadId, command: "compact" };
    // Queues a command and then changes its id in the database. The store no longer meets the id
    // that it gave out, so the row looks like one from an earlier run of the application.
    const leaveBehind = async (id: string) => {
      const queued = await artifacts.createQueued(command);
      conversation.connection.run("UPDATE agent_command_artifacts SET id = ? WHERE id = ?", id, queued.id);
    };
    await leaveBehind("stale");
    const next = await artifacts.createQueued(command);
    expect(next).toMatchObject({ status: "queued", metadata: { recoveredStaleArtifactId: "stale" } });
    expect(await artifacts.requireById("stale")).toMatchObject({
      status: "failed",
      metadata: { recoveredAsStaleActive: true, recoveredByArtifactId: next.id },
    });
    // The command that this store queued itself is still alive, so failInterrupted has to pass it
    // over.
    await artifacts.failInterrupted();
    expect(await artifacts.findActiveCompact(conversation.threadId)).toEqual(next);

    // Ends the active command first, as the next createQueued would otherwise be refused as a
    // duplicate.
    await artifacts.markNoop(next.id);
    await leaveBehind("interrupted");
    await artifacts.failInterrupted();
    expect(await artifacts.requireById("interrupted")).toMatchObject({ status: "failed" });
  });
});

// An array can be written as JSON but is not an object, and a bigint makes JSON.stringify throw,
// so each row meets a different check.
it.each([
  [[], "Command artifact metadata must be a JSON object"],
  [{ size: 1n }, "Command artifact metadata must be JSON serializable"],
])("refuses what can't be kept with a command: %o", async (metadata, message) => {
  // The cast to never lets values of the wrong shape past the type checker, so that the check at
  // run time is what refuses them.
  const command = { threadId: conversation.threadId, command: "compact", metadata: metadata as never };
  await expect(artifacts.createQueued(command)).rejects.toThrow(message);
});
