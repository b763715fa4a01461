import { expect, it, onTestFinished } from "vitest";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { KestruneBusIntegration } from "../events/kestrune-bus-integration.ts";
import { SQLiteJobStore } from "../jobs/sqlite-job-store.ts";
import { listActiveChats } from "./active-chats.ts";
import { LiveAnswers } from "./live-answers.ts";

it("lists the answers that are on their way, with all that was told of them", async () => {
  const store = new SQLiteJobStore(":memory:");
  onTestFinished(() => store.close());
  await store.initialize();
  const createdAt: number[] = [];
  for (const id of ["done", "now", "next"]) {
    const input = { threadId: `thread of ${id}`, prompt: `${id}?`, modelId: "gpt-5.5" };
    createdAt.push((await store.createJob({ type: "chat", source: "agent", id, input })).createdAt);
  }
  await store.createJob({ type: "workflow", source: "agent", input: { workflowId: "tidy" } });
  await store.pollNextJob();
  await store.updateJob("done", { status: "completed" });
  await store.pollNextJob();

  const eventBus = new CentralEventBus();
  const answers = new LiveAnswers(eventBus);
  answers.begin("now");
  const run = new KestruneBusIntegration({
    eventBus,
    executionId: "now",
    runId: "now",
    agentId: "ada",
    refs: {} as never,
    toolResultsPublishedByBridge: true,
  });
  const call = { stepNumber: 0, toolName: "vault.search", toolCallId: "call-1" };
  run.publishReasoning("Let me ");
  run.publishReasoning("see.");
  run.publishToolInvoke({ ...call, args: { query: "tea" } });
  run.publishEnrichedToolResult({
    ...call,
    durationMs: 5,
    success: false,
    result: null,
    empty: false,
    resultSizeBytes: 0,
    errorType: "not-found",
    errorMessage: "There is none",
    externalRecordIds: null,
  });
  run.publishTextDelta("No ");
  run.publishTextDelta("tea.");

  const threadManager = { get: async (id: string) => ({ id, title: `Title of ${id}` }) as never };
  const jobs = { getPlace: () => undefined };
  const place = { executionId: "now" };
  expect(await listActiveChats({ store, jobs, threadManager, answers })).toEqual([
    {
      executionId: "now",
      threadId: "thread of now",
      status: "running",
      prompt: "now?",
      createdAt: createdAt[1],
      parts: [
        { ...place, kind: "reasoning", partId: "reasoning-0", seq: 0, text: "Let me see." },
        {
          ...place,
          kind: "tool_result",
          partId: "result:call-1",
          seq: 0,
          toolCallId: "call-1",
          success: false,
          error: "There is none",
        },
        {
          ...place,
          kind: "tool_call",
          partId: "call-1",
          seq: 1,
          toolCallId: "call-1",
          toolName: "vault.search",
          args: { query: "tea" },
          status: "pending",
        },
        { ...place, kind: "text", partId: "text-2", seq: 2, text: "No tea." },
      ],
    },
    {
      executionId: "next",
      threadId: "thread of next",
      status: "pending",
      prompt: "next?",
      createdAt: createdAt[2],
      parts: [],
      waitsFor: { threadId: "thread of now", title: "Title of thread of now" },
    },
  ]);

  run.publishExecutionFailed({ error: "The network is gone", stopCondition: "error" });
  expect(await listActiveChats({ store, jobs, threadManager, answers })).toMatchObject([
    { executionId: "next" },
  ]);
  // Another attempt begins with nothing.
  answers.begin("now");
  expect(answers.getParts("now")).toEqual([]);
});

it("says what an answer waits for that goes on after its question, and nothing that comes after it", async () => {
  const store = new SQLiteJobStore(":memory:");
  onTestFinished(() => store.close());
  await store.initialize();
  for (const id of ["asked", "speaking", "next"]) {
    await store.createJob({ type: "chat", source: "agent", id, input: { threadId: id } });
  }
  await store.pollNextJob();
  await store.pollNextJob();
  const threadManager = { get: async (id: string) => ({ id, title: id }) as never };
  const answers = new LiveAnswers(new CentralEventBus());
  const jobs = { getPlace: (id: string) => (id === "asked" ? "claims" : "holds") } as const;
  const list = async () => {
    const chats = await listActiveChats({ store, jobs, threadManager, answers });
    return chats.map(({ threadId, waitsFor }) => [threadId, waitsFor?.threadId]);
  };
  expect(await list()).toEqual([
    ["asked", "speaking"],
    ["speaking", undefined],
    ["next", "speaking"],
  ]);
  // A workflow may still have the floor.
  await store.updateJob("speaking", { status: "completed" });
  expect(await list()).toEqual([
    ["asked", undefined],
    ["next", undefined],
  ]);
});
