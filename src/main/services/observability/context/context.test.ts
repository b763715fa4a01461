/*
 * Checks the budget, the citation map and the activity feed through the metrics service, the way a
 * caller gets them. Each test opens its own records, writes rows straight into the event store or
 * the message table, and reads the outcome back. All rows belong to conversation "t", and later
 * timestamps decide which event or answer is the latest.
 */
import { expect, it, onTestFinished } from "vitest";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { ThreadMetricsService } from "../metrics/thread-metrics-service.ts";
import { openThreadRecords } from "../testing/open-thread-records.ts";

/**
 * The service is closed when the test that opened it ends, whether it passed or not.
 */
async function openRecords() {
  const records = await openThreadRecords();
  const metrics = new ThreadMetricsService(records.paths);
  onTestFinished(() => metrics.close());
  return { ...records, metrics };
}

/**
 * The correlation is the run and not the conversation, so the event can be found only by the
 * threadId inside its data. The timestamp also serves as the id and must differ between calls.
 */
function addAssembly(events: QueryConnection, timestamp: number, data: unknown): void {
  const sql = `INSERT INTO events (id, timestamp, type, correlation, source, summary, data)
    VALUES (?, ?, 'agent.context.assembly', 'run', 'agent', '', ?)`;
  events.run(sql, String(timestamp), timestamp, JSON.stringify(data));
}

/**
 * By default this is an assistant's answer whose content is a JSON string, quotes included. The
 * fields can replace any default except the time, which comes from the minute and is set last.
 */
function addMessage(memory: QueryConnection, id: string, minute: number, fields: object): void {
  const row = { id, thread_id: "t", role: "assistant", content: '"Yes"', step_index: 0, ...fields };
  const created_at = new Date(Date.UTC(2026, 0, 1, 0, minute)).toISOString();
  memory.run(memory.compose.insertInto("agent_messages").values({ ...row, created_at }));
}

it("tells what the model was given to read for the latest answer", async () => {
  const { events, metrics } = await openRecords();
  // Without an assembly event the field is missing from the dashboard, not merely empty.
  expect(metrics.getDashboard("t")).not.toHaveProperty("contextBudget");
  addAssembly(events, 1, { threadId: "t", model: "older" });
  // This event is newer than the one before and has to win. Its gaps are part of the test: a
  // contribution that was not cut, a decision without a status, and owners that are no records.
  addAssembly(events, 2, {
    threadId: "t",
    assemblyId: "a2",
    model: "gpt-5.5",
    budget: { allocation: { totalBudget: 100 }, estimated: { historyTokens: 7, totalTokens: 9 } },
    prompt: {
      contributions: [{ tier: "user" }, { tier: "agent", truncationReason: "too long", idHash: "x" }],
    },
    scope: { decision: { reason: "no status" } },
    sources: [
      {
        type: "retrieval",
        selectedCount: 2,
        factCounts: { projects: 1 },
        scope: {
          decision: { reason: "narrowed" },
          owners: [{ vaultId: "v", projectId: "2" }, 5, { vaultId: "v", projectId: "1" }],
        },
      },
      { scope: { status: "allowed", owners: [5] } },
    ],
  });
  const { contextBudget } = metrics.getDashboard("t");
  // The missing inputBudget shows as 0, and only the cut contribution is left. Of the first
  // source's three owners the 5 is dropped, which makes a count of 2; the second source has only a
  // 5, so its count is 0.
  expect(contextBudget).toMatchObject({
    assemblyId: "a2",
    model: "gpt-5.5",
    capturedAt: 2,
    allocation: { totalBudget: 100, inputBudget: 0 },
    estimated: { historyTokens: 7, retrievalTokens: 0, totalTokens: 9 },
    promptLayer: { contributions: [{ tier: "agent", truncationReason: "too long" }] },
    sources: [
      {
        type: "retrieval",
        selectedCount: 2,
        omittedCount: 0,
        scope: { status: "unknown", reason: "narrowed" },
        ownerSummary: { count: 2, hash: expect.stringMatching(/^[0-9a-f]{12}$/) },
        factCounts: { projects: 1, preferences: 0, vaultLabels: 0 },
      },
      { type: "unknown", scope: { status: "allowed" }, ownerSummary: { count: 0 } },
    ],
  });
  // The receipt's own decision has a reason but no status, so it is left out. For a source the
  // same gap gives the status "unknown".
  expect(contextBudget).not.toHaveProperty("scopeAuthority");
});

it("reads a receipt that was too large for its event", async () => {
  const { events, metrics } = await openRecords();
  // The event holds only a stub without a budget, so the 900 expected below can come only from the
  // blob.
  addAssembly(events, 1, { threadId: "t", blobSeq: 1, size: 20_000 });
  const whole = { threadId: "t", budget: { estimated: { totalTokens: 900 } } };
  events.run(
    "INSERT INTO event_blobs (event_seq, original_size, payload) VALUES (1, 1, ?)",
    JSON.stringify(whole),
  );
  expect(metrics.getDashboard("t").contextBudget?.estimated.totalTokens).toBe(900);
});

it("gives the sources of the latest answer, without what is private", async () => {
  const { memory, metrics } = await openRecords();
  const source = { sourceHandle: "S1", blockId: "5", uri: "kestrune://block/5", title: "Herbs", rank: 0 };
  // The excerptHash must not come out again, and toEqual would fail on it. The rank of 0 has to
  // survive, although it is falsy.
  const citationMap = { S1: { ...source, excerptHash: "secret" } };
  addMessage(memory, "m1", 1, { prompt_projection: JSON.stringify({ projectionVersion: "1", citationMap }) });
  // A question that is newer than the answer does not count, as only assistant messages are looked
  // at.
  addMessage(memory, "question", 2, { role: "user" });
  expect(metrics.getCitationMap("t")).toEqual({
    messageId: "m1",
    capturedAt: "2026-01-01T00:01:00.000Z",
    projectionVersion: "1",
    entries: { S1: source },
  });
  // The new answer cites nothing, and its empty map must replace the sources of m1.
  addMessage(memory, "m2", 3, { prompt_projection: "{}" });
  expect(metrics.getCitationMap("t")).toMatchObject({ messageId: "m2", entries: {} });
  // Each broken answer is a minute newer than the last and so becomes the latest one. They fail at
  // different steps: no projection, no JSON, no record, and a source without its fields.
  for (const [minute, broken] of [null, "no JSON", "[]", '{"citationMap":{"S1":{}}}'].entries()) {
    addMessage(memory, `broken-${minute}`, 4 + minute, { prompt_projection: broken });
    expect(metrics.getCitationMap("t")).toBeUndefined();
  }
});

it("tells all that was said and done, in its order", async () => {
  const { memory, metrics, addRun } = await openRecords();
  // One character more than the preview holds, so the summary is cut while the input keeps all
  // 121.
  const long = "x".repeat(121);
  addMessage(memory, "question", 0, {
    role: "user",
    content: JSON.stringify([{ type: "text", text: long }]),
  });
  addMessage(memory, "notice", 0, { role: "system", content: "[]" });
  addMessage(memory, "answer", 2, {});
  // The values under tools are the errors: null is a success, while an empty text still counts as
  // a failure.
  await addRun("run", {
    calls: [
      { tokens: [1000, 100], latencyMs: 5, tools: { search: null, open: "" } },
      { model: "homemade", isRolledBack: true },
    ],
  });
  const { events, totalCount, threadTitle } = metrics.getActivityFeed("t");
  // Two model calls, two tool calls and three messages make 7.
  expect({ totalCount, threadTitle }).toEqual({ totalCount: 7, threadTitle: "Herbs" });
  // The notice shows its raw "[]", because an empty list has no text to join. The second model
  // call has no token count, so its summary says "call" instead.
  expect(events).toMatchObject([
    { id: "run:step-1", summary: "gpt-5.5 (1100 tokens)", durationMs: 5, cost: 0.008, output: "Basil" },
    { id: "run:step-1:tool-0", parentId: "run:step-1", depth: 1, summary: "Tool: search", status: "success" },
    { id: "run:step-1:tool-1", status: "error", error: { message: "" } },
    { id: "question", type: "user_message", summary: `User: ${"x".repeat(120)}...`, input: long },
    { id: "notice", type: "assistant_message", summary: "Assistant: []" },
    { id: "run:step-2", summary: "homemade call", status: "error", error: { message: "Step rolled back" } },
    { id: "answer", summary: "Assistant: Yes", output: "Yes" },
  ]);
});
