/*
 * Checks the job store from the outside: jobs, questions and run artifacts go in through its
 * public methods and are read back the same way. Nearly all tests share one in-memory store, which
 * is made anew for each of them and closed afterwards. The clock is fake and stands at 1000 until
 * a test moves it, so exact times can be expected and ages are plain sums. Tests that need a file,
 * because a second connection or foreign content has to get into it, make one in a temporary
 * folder and open their own store there.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { tempFolder } from "../../../database/testing/temp-infrastructure.ts";
import type { NewAgentJob } from "./agent-job.ts";
import type { NewHITLRequest } from "./hitl-store.ts";
import { openJobStore } from "./open-job-store.ts";
import { SQLiteJobStore } from "./sqlite-job-store.ts";

/**
 * The thread is named in the input alone. Tests that spread this and replace the input or add
 * metadata change where the store finds the thread.
 */
const CHAT: NewAgentJob = { type: "chat", source: "user", input: { threadId: "thread-1" } };
const ADA = { contextId: "context-1", actorId: "ada", actorType: "user" } as const;
/**
 * One person both asks and is asked, so a search by either role finds it. It has no expiry, and
 * tests that need one add expiresInMs.
 */
const QUESTION: NewHITLRequest = {
  executionId: "run-1",
  type: "approval",
  requestedBy: ADA,
  respondTo: ADA,
  title: "Tidy up?",
};

let store: SQLiteJobStore;

beforeEach(async () => {
  // Comes before the store is made, so that whatever reads the clock gets 1000. Since time stands
  // still, jobs made in one test have equal creation times, and their order is decided by rowid,
  // which is the order of insertion.
  vi.useFakeTimers({ now: 1000 });
  store = new SQLiteJobStore(":memory:");
  await store.initialize();
  // The second call shows that setting up tables which already exist does no harm, as happens
  // whenever an existing file is opened.
  await store.initialize();
});

afterEach(() => {
  store.close();
  vi.useRealTimers();
});

describe("the jobs of a SQLiteJobStore", () => {
  it("run by their priority, then by their age, and each only once", async () => {
    for (const [id, priority] of [
      ["first", 0],
      ["second", 0],
      ["urgent", 5],
    ] as const) {
      await store.createJob({ ...CHAT, id, priority });
    }
    // The oldest job leaves the queue this way. Without the pause it would come before "second",
    // which has the same priority and creation time but a higher rowid.
    await store.updateJob("first", { status: "paused" });
    expect(await store.pollNextJob()).toMatchObject({ id: "urgent", status: "running", startedAt: 1000 });
    expect(await store.pollNextJob()).toMatchObject({ id: "second" });
    expect(await store.pollNextJob()).toBeUndefined();

    // Counts "urgent" and "second", which the polls above set to running. The paused job is not
    // touched.
    expect(await store.recoverOrphanedJobs()).toBe(2);
    const recovered = await store.getJob("urgent");
    expect(recovered).toMatchObject({ status: "pending", retryCount: 0, maxRetries: 3 });
    // Recovery sets started_at to NULL, and a NULL column is left out of the record altogether.
    // The interruption is counted in the metadata, which is why retryCount is still 0 above.
    expect(recovered).not.toHaveProperty("startedAt");
  });

  it("change only where they are told to", async () => {
    const job = await store.createJob({ ...CHAT, tags: ["night"] });
    await store.updateJob(job.id, { output: { text: "Done" }, completedAt: 5 });
    vi.setSystemTime(2000);
    // A null in a patch erases the field, while a field that is missing from it keeps its value:
    // the output goes, completedAt stays 5. The first update's output must therefore not show up
    // in the result, which is compared with the job as it was created.
    expect(await store.updateJob(job.id, { output: null, status: "failed" })).toEqual({
      ...job,
      status: "failed",
      completedAt: 5,
      updatedAt: 2000,
    });
    await expect(store.updateJob("job-0", { status: "failed" })).rejects.toThrow("Job job-0 not found");
  });

  it("are found by the thread that either of two places names", async () => {
    // Names the thread in both places, and must still be found only once.
    await store.createJob({ ...CHAT, id: "by-input", metadata: { threadId: "thread-1" } });
    await store.createJob({ ...CHAT, id: "by-metadata", input: {}, metadata: { threadId: "thread-1" } });
    await store.createJob({ ...CHAT, id: "elsewhere", input: { threadId: "thread-2" } });
    await store.updateJob("by-input", { status: "failed" });
    const found = async (...search: Parameters<SQLiteJobStore["getJobsByThread"]>) =>
      (await store.getJobsByThread(...search)).map(({ id }) => id);
    // Newest first: the creation times are equal, so the higher rowid leads.
    expect(await found("thread-1")).toEqual(["by-metadata", "by-input"]);
    expect(await found("thread-1", ["failed", "cancelled"])).toEqual(["by-input"]);
  });

  it("know which message their answer is for until it was sent", async () => {
    const replyTo = { botId: "12", chatId: "7", messageId: 4 };
    await store.createJob({ ...CHAT, id: "first", metadata: { replyTo } });
    await store.createJob({ ...CHAT, id: "second", metadata: { replyTo: { ...replyTo, messageId: 5 } } });
    await store.createJob({ ...CHAT, id: "of-the-window", metadata: {} });
    // Takes replyTo out of the metadata of "first". The third job has metadata but never had a
    // replyTo, so only "second" is still owed an answer.
    await store.noteReply("first");
    expect(await store.listOwedReplies()).toEqual([
      { ...replyTo, messageId: 5, executionId: "second", type: "chat", threadId: "thread-1" },
    ]);
  });

  it("leave their thread what they did there when they are deleted", async () => {
    const { id: jobId } = await store.createJob(CHAT);
    const artifact = { jobId, threadId: "thread-1", executionId: jobId };
    await store.recordToolCall({
      ...artifact,
      id: "call-1",
      toolName: "search",
      status: "success",
      error: "",
    });
    await store.recordReasoningTrace({ ...artifact, id: "trace-1", content: "Hm", duration: 0 });
    await store.recordCitation({ ...artifact, id: "citation-1", sourceType: "url", title: "Diary" });
    const usage = {
      promptTokens: 5,
      completionTokens: 2,
      totalTokens: 7,
      cachedTokens: 0,
      reasoningTokens: 0,
    };
    const model = { provider: "openai", model: "small", estimatedCost: 0.5, finishReason: "stop" };
    await store.recordUsage({ ...model, id: "usage-1", jobId, threadId: "thread-1", usage });
    await store.updateJob(jobId, { status: "completed", completedAt: 500 });
    // The limit is 1000 - 501 = 499, and the job was completed at 500, so it is not old enough.
    // With 499 the limit becomes 501, and the job goes.
    expect(await store.cleanup(501)).toBe(0);
    expect(await store.cleanup(499)).toBe(1);

    // The records outlive their job: they are still found by their thread and keep executionId,
    // but jobId is no longer part of them.
    const kept = { threadId: "thread-1", executionId: jobId, timestamp: 1000 };
    expect(await store.getToolCallsByThread("thread-1")).toEqual([
      { ...kept, id: "call-1", toolName: "search", args: {}, status: "success" },
    ]);
    expect(await store.getReasoningTracesByThread("thread-1")).toEqual([
      { ...kept, id: "trace-1", content: "Hm" },
    ]);
    expect(await store.getCitationsByThread("thread-1")).toHaveLength(1);
    expect(await store.getUsageByThread("thread-1")).toMatchObject([{ ...model, usage }]);
  });

  it("are forgotten with their thread, but not what they have cost", async () => {
    const { id: jobId } = await store.createJob(CHAT);
    const { id: otherId } = await store.createJob({ ...CHAT, input: { threadId: "thread-2" } });
    const artifact = { jobId, threadId: "thread-1", executionId: jobId };
    await store.recordReasoningTrace({ ...artifact, id: "trace-1", content: "Hm" });
    const usage = {
      promptTokens: 5,
      completionTokens: 2,
      totalTokens: 7,
      cachedTokens: 0,
      reasoningTokens: 0,
    };
    const model = { provider: "openai", model: "small", estimatedCost: 0.5, finishReason: "stop" };
    await store.recordUsage({ ...model, id: "usage-1", jobId, threadId: "thread-1", usage });
    await store.createRequest({ ...QUESTION, executionId: jobId });
    // Belongs to the job only through its metadata, as its own executionId is "run-1". Forgetting
    // has to follow this link too.
    await store.createRequest({ ...QUESTION, metadata: { runExecutionId: jobId } });
    const { id: keptId } = await store.createRequest({ ...QUESTION, executionId: otherId });
    // A program outside has no job, and names the conversation itself.
    await store.createRequest({ ...QUESTION, executionId: "outside", metadata: { threadId: "thread-1" } });
    const thread = { threadId: "thread-1", forgottenAt: Date.now(), runIds: [jobId] };
    expect(store.listForgottenRuns(thread)).toEqual([jobId]);
    // A forgetting dated 999 that names no runs must spare a job created at 1000. Work that began
    // after the thread was forgotten is not lost this way.
    await store.forgetThread({ ...thread, forgottenAt: thread.forgottenAt - 1, runIds: [] });
    expect(await store.getJob(jobId)).toBeDefined();
    await store.forgetThread(thread);
    expect(await store.getJob(jobId)).toBeUndefined();
    expect(await store.getJob(otherId)).toBeDefined();
    expect(await store.getReasoningTracesByThread("thread-1")).toEqual([]);
    // The trace of the same job is gone, but its usage stays, so that sums of costs remain right.
    expect(await store.getUsageByThread("thread-1")).toMatchObject([{ estimatedCost: 0.5 }]);
    expect((await store.queryRequests({})).map(({ id }) => id)).toEqual([keptId]);
  });

  it("are gone after a clearing, with all that belongs to them", async () => {
    const { id: jobId } = await store.createJob(CHAT);
    // Gives the clearing rows that refer to others: this call names a job, and the response below
    // names a request. The store empties such tables before those they refer to.
    const call = { id: "call-1", jobId, threadId: "thread-1", executionId: jobId, toolName: "search" };
    await store.recordToolCall({ ...call, status: "failed" });
    const { id: requestId } = await store.createRequest(QUESTION);
    await store.createResponse({
      requestId,
      executionId: "run-1",
      respondedAt: 1,
      respondedBy: ADA,
      accepted: true,
    });
    await store.clear();
    expect(await store.getJob(jobId)).toBeUndefined();
    expect(await store.getRequest(requestId)).toBeUndefined();
  });
});

describe("the questions of a SQLiteJobStore", () => {
  it("come back with everything that belongs to them", async () => {
    const costPreviewData = { actionId: "note.tidy", runTotalEstimate: 2, confidence: "low" } as const;
    const request = await store.createRequest({ ...QUESTION, costPreviewData, expiresInMs: 500 });
    expect(request).toMatchObject({ costPreviewData, status: "pending", createdAt: 1000, expiresAt: 1500 });
    expect(await store.getRequest(request.id)).toEqual(request);
    // A limit of 0 means no limit here, not an empty page.
    expect(await store.queryRequests({ requestedByActorId: "ada", limit: 0 })).toEqual([request]);
    expect(await store.queryRequests({ respondToActorId: "" })).toEqual([]);
  });

  it("are counted as they are listed", async () => {
    for (const executionId of ["run-1", "run-1", "run-2"])
      await store.createRequest({ ...QUESTION, executionId });
    expect(await store.queryRequests({ respondToActorId: "ada", limit: 1, offset: 1 })).toHaveLength(1);
    // The count ignores the limit and covers all three matches, so it can serve as the total
    // beside a page.
    expect(await store.countRequests({ respondToActorId: "ada", limit: 1 })).toBe(3);
    // Conditions are joined by "and": two requests belong to run-1, but none of them is for bob.
    expect(await store.countRequests({ executionId: "run-1", respondToActorId: "bob" })).toBe(0);
  });

  it("expire when their time has come, unless they have none", async () => {
    await store.createRequest({ ...QUESTION, expiresInMs: 500 });
    await store.createRequest({ ...QUESTION, expiresInMs: 501 });
    await store.createRequest(QUESTION);
    // The end is inclusive: 1000 + 500 = 1500 has just been reached, 1501 has not, and the third
    // request has no end at all.
    vi.setSystemTime(1500);
    expect(await store.expireRequests()).toBe(1);
  });

  it("have one answer, and none once they were withdrawn", async () => {
    const { id: requestId } = await store.createRequest(QUESTION);
    const { id: withdrawnId } = await store.createRequest(QUESTION);
    const answer = { requestId, executionId: "run-1", respondedAt: 7, respondedBy: ADA, accepted: false };
    await store.createResponse(answer);
    expect(await store.getResponse(requestId)).toEqual(answer);
    // Both requests belong to run-1, but only the one still pending is withdrawn. The answered one
    // keeps its status, and its respondedAt is the 7 of the answer, not the time of the clock.
    expect(await store.cancelRequestsByExecution("run-1")).toBe(1);
    expect(await store.getRequest(requestId)).toMatchObject({ status: "responded", respondedAt: 7 });
    for (const [id, refusal] of [
      [requestId, "is already responded"],
      [withdrawnId, "is already cancelled"],
      ["request-0", "not found"],
    ] as const) {
      await expect(store.createResponse({ ...answer, requestId: id })).rejects.toThrow(refusal);
    }
  });

  it("lose their cards when they end, which may quote what is deleted later", async () => {
    const cards = {
      approvalData: { action: "Dear diary" },
      costPreviewData: { actionId: "Dear diary", runTotalEstimate: 2, confidence: "low" } as const,
    };
    const ask = async () => (await store.createRequest({ ...QUESTION, ...cards, expiresInMs: 1 })).id;
    // Each way in which a request can end. Two of them take no id and go by the run or by the
    // clock; they still hit just the new request, because the earlier rounds have ended theirs.
    const ends: readonly ((requestId: string) => Promise<unknown>)[] = [
      (requestId) =>
        store.createResponse({
          requestId,
          executionId: "run-1",
          respondedAt: 7,
          respondedBy: ADA,
          accepted: true,
        }),
      () => store.cancelRequestsByExecution("run-1"),
      (id) => store.closeRequest(id, "cancelled"),
      () => store.expireRequests(),
      (id) => store.updateRequestStatus(id, "cancelled"),
    ];
    for (const end of ends) {
      const id = await ask();
      // Makes sure that the cards were stored at first. Otherwise the check after the end would
      // pass without proving anything.
      expect(await store.getRequest(id)).toMatchObject(cards);
      // Reaches the expiry one millisecond after the asking, which expireRequests needs to find
      // the request.
      vi.setSystemTime(Date.now() + 1);
      await end(id);
      expect(JSON.stringify(await store.getRequest(id))).not.toContain("diary");
    }
  });

  it("lose the cards that earlier versions have left, but not while they are open", async () => {
    const path = join(tempFolder(), "jobs.db");
    const former = new SQLiteJobStore(path);
    await former.initialize();
    const approvalData = { action: "Dear diary" };
    for (let count = 0; count < 250; count += 1) await former.createRequest({ ...QUESTION, approvalData });
    // Writes past the store through a second connection, because ending the requests by its
    // methods would already remove their cards. The first row stays pending and is the one whose
    // card must survive.
    new Database(path).exec("UPDATE hitl_requests SET status = 'responded' WHERE rowid > 1").close();
    await former.forgetClosedCards();
    const asked = await former.queryRequests({});
    former.close();
    expect(asked.filter((request) => request.approvalData)).toMatchObject([{ status: "pending" }]);
  });
});

it("keeps no secrets that somebody wrote into a record", async () => {
  const key = "sk-proj-1234567890abcdef";
  const error = { message: `Incorrect API key provided: ${key}` };
  const { id: jobId } = await store.createJob({ ...CHAT, input: { threadId: "thread-1", prompt: key } });
  const { id: requestId } = await store.createRequest({ ...QUESTION, approvalData: { action: key } });
  // Read before the answer is stored, since answering removes the card and would leave nothing to
  // check for the key.
  const asked = await store.getRequest(requestId);
  const answer = { requestId, executionId: "run-1", respondedAt: 7, respondedBy: ADA, accepted: false };
  await store.createResponse({ ...answer, comment: `Take ${key}` });
  const call = { id: "call-1", threadId: "thread-1", executionId: jobId, toolName: "mail_connect" };
  // The password doesn't look like a key, so this covers a secret that has no telltale form of its
  // own.
  await store.recordToolCall({ ...call, args: { password: "hunter2" }, status: "success" });
  // updateJob returns the row as the database holds it, so its error shows what was stored and not
  // what was passed in.
  const records = [
    (await store.updateJob(jobId, { error })).error,
    asked,
    await store.getResponse(requestId),
    await store.getToolCallsByThread("thread-1"),
  ];
  expect(JSON.stringify(records)).not.toMatch(/sk-proj|hunter2/);
  // The prompt is kept word for word, because the job still has to run with it. Updates mask only
  // the error column.
  expect((await store.getJob(jobId))?.input.prompt).toBe(key);
});

// Two reasons why a file can't be used: its content is no database, or its user_version of 2 is
// above the 0 that the store accepts, which makes initialize throw NewerJobsError.
it.each([
  ["damaged", (path: string) => writeFileSync(path, "Dear diary, this was never a database. ".repeat(50))],
  ["newer", (path: string) => new Database(path).exec("PRAGMA user_version = 2").close()],
])("sets a %s file aside and tells the user", async (_, writeFile) => {
  const path = join(tempFolder(), "jobs.db");
  writeFile(path);
  const publish = vi.fn();
  const opened = await openJobStore(path, { publish });
  // Shows that the store handed back can be written to, although the file at its path could not be
  // used.
  await opened.createJob(CHAT);
  opened.close();
  expect(publish).toHaveBeenCalledOnce();
});
