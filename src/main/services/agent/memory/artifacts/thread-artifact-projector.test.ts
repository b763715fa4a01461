/*
 * Runs the projector against real SQLite stores, where only the event store and the logger are
 * faked. Each test opens fresh stores, and most fill them with one set of traces before listing
 * the conversation. The word "hidden" stands wherever something must not come out, so a single
 * search through the listed artifacts finds a leak. The tests cover merging and redaction, where a
 * question is anchored, a source that fails, and the limit on events.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { addRow } from "../../../../database/testing/add-row.ts";
import { applicationDatabase } from "../../../../database/testing/application-database.ts";
import type { QueryEventDto } from "../../../event-store/event-records.ts";
import { SQLiteJobStore } from "../../jobs/sqlite-job-store.ts";
import { CommandArtifactStore } from "../history/compaction/command-artifact-store.ts";
import { StepJournalStore } from "../journal/step-journal-store.ts";
import { ThreadArtifactProjector } from "./thread-artifact-projector.ts";

const THREAD = { threadId: "thread-1" };
const ADA = { contextId: "context-1", actorId: "ada", actorType: "user" } as const;
const OF_RUN = { ...THREAD, executionId: "job-1" };
/**
 * Shared by the usage record and the journaled step, which both need a full set of counts.
 */
const USAGE = { promptTokens: 10, completionTokens: 5, totalTokens: 15, cachedTokens: 2, reasoningTokens: 0 };

/**
 * The seq ends up in the artifact's id, so 7 becomes "eventstore:7". The time lies far ahead,
 * which puts the warning behind everything that is stamped while the test runs.
 */
const budgetWarning = (seq: number): QueryEventDto => ({
  seq,
  type: "agent.budget.warning",
  source: "agent",
  correlationId: "job-1",
  timestamp: "2099-01-01T00:00:00.000Z",
  refs: {},
  data: {},
  summary: "Nearly spent",
});

/**
 * The fake event query ignores its filter. It answers with the same warning for every thread and
 * for both event sources of the projector, so a thread without traces still lists one warning, and
 * the warning must not turn up twice.
 */
async function openStores() {
  const { connection } = await applicationDatabase("memory");
  addRow(connection, "agent_threads", { id: "thread-1" });
  const executionStore = new SQLiteJobStore(":memory:");
  await executionStore.initialize();
  // The job store has a database of its own in memory, which is closed here once the test ends,
  // even when it fails.
  onTestFinished(() => executionStore.close());
  const logger = { debug: vi.fn(), warn: vi.fn() };
  const stores = {
    executionStore,
    logger,
    commandArtifactStore: new CommandArtifactStore(connection),
    stepJournalStore: new StepJournalStore(connection),
    eventStoreQuery: { query: () => ({ events: [budgetWarning(7)], totalCount: 1, hasMore: false }) },
  };
  return { connection, stores, logger, projector: new ThreadArtifactProjector(stores) };
}

/**
 * Taken from what openStores returns, so the two can't drift apart.
 */
type Stores = Awaited<ReturnType<typeof openStores>>["stores"];

/** One of each kind, with secrets wherever one could be. */
async function leaveTraces({
  executionStore,
  stepJournalStore,
  commandArtifactStore,
}: Stores): Promise<void> {
  await commandArtifactStore.createQueued({ ...THREAD, command: "compact", invocationId: "invocation-1" });
  // The job is tied to the thread through its input alone.
  await executionStore.createJob({ id: "job-1", type: "chat", source: "user", input: THREAD });
  const notification = { type: "actionable", severity: "error", title: "No key", message: "Add one." };
  // Only the notification is meant for users. The message beside it must not reach the artifacts.
  await executionStore.updateJob("job-1", { status: "failed", error: { notification, message: "hidden" } });
  // Shared by both recorded calls, so the private note would show up twice if arguments were
  // passed on as they are.
  const call = { ...OF_RUN, toolName: "web.fetch", args: { privateNote: "hidden" } };
  await executionStore.recordToolCall({
    ...call,
    id: "call-1",
    status: "failed",
    result: { error: { message: "hidden" } },
    error: "hidden",
  });
  // The journal below tells of call-2 as well. The listing must show it once, in the journal's
  // form, which leaves call-1 as the only tool call among the middle artifacts.
  await executionStore.recordToolCall({ ...call, id: "call-2", status: "success", result: "fine" });
  await executionStore.recordUsage({
    ...THREAD,
    id: "usage-1",
    provider: "openai",
    model: "m",
    usage: USAGE,
    estimatedCost: 0.1,
    finishReason: "stop",
  });
  await executionStore.recordReasoningTrace({ ...OF_RUN, id: "trace-1", content: "hidden" });
  await executionStore.recordCitation({ ...OF_RUN, id: "citation-1", sourceType: "url", title: "A page" });
  // The request belongs to invocation-2, while its metadata names job-1 as the run that asked. The
  // two ids differ so that a test can tell which of them is used where.
  await executionStore.createRequest({
    executionId: "invocation-2",
    type: "approval",
    requestedBy: ADA,
    respondTo: ADA,
    title: "Tidy up?",
    metadata: { actionId: "note.delete", runExecutionId: "job-1" },
  });
  await stepJournalStore.createRun({
    ...THREAD,
    runId: "run-1",
    agentId: "archivist",
    vaultId: "vault-1",
    outcome: "",
    budgetConfig: {},
    startedAt: 1000,
    totalSteps: 0,
    totalCost: 0,
  });
  // One argument must be redacted and the other stay readable, which shows that redaction works by
  // entry and doesn't drop the arguments as a whole.
  const toolCalls = [
    { toolCallId: "call-2", toolName: "web.fetch", args: { maxTokens: "hidden", url: "u" } },
  ];
  // The early time puts both journaled calls first in the listing. The first result has six items,
  // one more than a preview shows. The second has neither id nor name and matches no call of the
  // model, so its id must come from its place: run-1, step 1, index 1 gives "run-1:step-1:tool-1".
  await stepJournalStore.appendStep("run-1", {
    stepNumber: 1,
    timestamp: "2000-01-01T00:00:00.000Z",
    approvals: {},
    commitStatus: "committed",
    modelRequest: { model: "m", provider: "p", messageCount: 1, toolsAvailable: [], systemPromptHash: "" },
    modelResponse: { text: null, toolCalls, usage: USAGE, finishReason: "stop", latencyMs: 1 },
    toolResults: [
      { toolCallId: "call-2", toolName: "web.fetch", result: [1, 2, 3, 4, 5, 6], error: null, durationMs: 3 },
      { toolCallId: "", toolName: "", result: null, error: "hidden", durationMs: 3 },
    ],
  });
}

it("shows what runs left in their conversation, each thing once and without secrets", async () => {
  const { stores, logger, projector } = await openStores();
  // Without any stores there is nothing to list, and that is no error.
  expect(await new ThreadArtifactProjector({}).listByThread(THREAD)).toEqual([]);
  await leaveTraces(stores);
  const artifacts = await projector.listByThread(THREAD);
  // A source that fails only leaves a warning and an empty list. Without this check, a broken
  // source could pass for one that has nothing to say.
  expect(logger.warn).not.toHaveBeenCalled();
  expect(JSON.stringify(artifacts)).not.toContain("hidden");
  // No trace of thread-1 may show here. The one warning comes from the fake query, which answers
  // for any thread.
  expect(await projector.listByThread({ threadId: "thread-2" })).toMatchObject([{ kind: "warning" }]);

  // The first two places are certain, because the step is dated 2000.
  expect(artifacts.slice(0, 2)).toMatchObject([
    {
      id: "tool_call:run-1:step-1:tool-0",
      details: {
        argsPreview: { maxTokens: "[redacted]", url: "u" },
        resultPreview: [1, 2, 3, 4, 5, "[1 more items]"],
      },
    },
    {
      id: "tool_call:run-1:step-1:tool-1",
      title: "unknown",
      status: "failed",
      details: { toolCallId: "run-1:step-1:tool-1", argsPreview: {} },
    },
  ]);
  // These seven are stamped at nearly the same moment, so their order isn't fixed. They are sorted
  // by their text before they are compared.
  expect(
    artifacts
      .slice(2, -1)
      .map(({ kind, severity }) => `${kind} ${severity}`)
      .sort(),
  ).toEqual([
    "citation info",
    "command info",
    "error error",
    "hitl warning",
    "reasoning info",
    "tool_call error",
    "usage info",
  ]);
  // Dated 2099, the warning comes last.
  expect(artifacts.at(-1)).toMatchObject({ id: "eventstore:7", summary: "Nearly spent" });
});

it("puts a question about an action where the run stands that asked it", async () => {
  const { stores, projector } = await openStores();
  await leaveTraces(stores);
  const [request] = await projector.projectHITLRequests("thread-1");
  // The store picks the request's id, so it has to be read back.
  const { id } = (await stores.executionStore.queryRequests({}))[0]!;
  // The anchor points to the run that asked, job-1, while the answer must go to the execution that
  // waits for it, invocation-2.
  expect(request).toMatchObject({
    anchor: { executionId: "job-1" },
    actions: [{ kind: "approve", payload: { requestId: id, executionId: "invocation-2" } }, { kind: "deny" }],
  });
});

it("does without the source that fails", async () => {
  const { connection, stores, logger, projector } = await openStores();
  await leaveTraces(stores);
  // Listed while the table still exists, as the measure for what must remain.
  const complete = await projector.listByThread(THREAD);
  connection.run("DROP TABLE agent_command_artifacts");
  const rest = complete.filter(({ kind }) => kind !== "command");
  // Everything but the command must stay the same, order included.
  expect(await projector.listByThread(THREAD)).toEqual(rest);
  // Exactly one warning also proves that the first listing went through without any.
  expect(logger.warn).toHaveBeenCalledExactlyOnceWith("Thread artifact projection source failed", {
    source: "command_artifacts",
    error: expect.stringContaining("no such table"),
  });
});

it("reads no more events than a conversation can show", async () => {
  const { stores, logger } = await openStores();
  // Fills each page to its limit and always claims that there is more, so only the projector's own
  // cap can end the reading. The offset goes into the seq, which keeps the ids of different pages
  // apart.
  const query = ({ offset = 0, limit = 0 }) => ({
    events: Array.from({ length: limit }, (_, index) => budgetWarning(offset + index)),
    totalCount: 700,
    hasMore: true,
  });
  const projector = new ThreadArtifactProjector({ ...stores, eventStoreQuery: { query } });
  // Five pages of 100 give seq 0 to 499. The other 200 of the 700 are never asked for.
  expect(await projector.listByThread(THREAD)).toHaveLength(500);
  expect(logger.debug).toHaveBeenCalledWith(expect.stringContaining("reached cap"), {
    ...THREAD,
    maxEvents: 500,
  });
});
