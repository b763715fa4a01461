/*
 * Checks the projections of job errors, requests, event notices and external turns, along with the
 * redacting preview they rely on. The first three use tables in which each row changes a small
 * default input and names the part of the artifact that matters. Where a row may expect undefined,
 * the projection has to return no artifact at all. No test needs a store or shares changing state
 * with another.
 */
import { expect, it } from "vitest";
import type { HITLRequest } from "../../../../../../../shared/agent/hitl-request.ts";
import type { QueryEventDto } from "../../../../event-store/event-records.ts";
import type { FailedJob } from "../../../jobs/run-artifacts.ts";
import { previewValueRedacted } from "../previews/preview-value-redacted.ts";
import { projectEventStoreNotice } from "./project-event-store-notice.ts";
import { projectHITLRequest } from "./project-hitl-request.ts";
import { projectJobError } from "./project-job-error.ts";
import { projectOutsideFailure } from "./project-outside-failure.ts";
import { projectOutsideUsage } from "./project-outside-usage.ts";

/**
 * Requests must name who asks and who answers. None of the expectations depends on it, so one
 * fixed actor serves for both.
 */
const ADA = { contextId: "context-1", actorId: "ada", actorType: "user" } as const;

// The second row has severity "error" and still expects nothing, so severity alone doesn't make a
// failure visible. The last row shows that missing flags leave only the dismiss action.
it.each<[string, FailedJob["notification"], object | undefined]>([
  ["what was no news", undefined, undefined],
  ["a connection that broke", { type: "informational", severity: "error", category: "network" }, undefined],
  [
    "a missing login",
    { severity: "error", category: "auth", retryable: true, requiresConfigChange: true },
    {
      severity: "error",
      title: "Agent error",
      summary: "Failed",
      display: { priority: "high" },
      actions: [{ kind: "retry" }, { kind: "open_settings" }, { kind: "dismiss" }],
    },
  ],
  ["the worst", { severity: "fatal" }, { severity: "critical", actions: [{ kind: "dismiss" }] }],
])("tells of %s as far as it concerns the user", (_, notification, expected) => {
  // With completedAt null, the time has to come from updatedAt: 2000 ms after the epoch is the
  // 00:00:02 expected below.
  const times = { updatedAt: 2000, completedAt: null };
  const job = { id: "job-1", threadId: "thread-1", executionId: "job-1", message: "Failed", ...times };
  // The notification is added for each row, while the job's message "Failed" stays the same and
  // shows up as the summary when the notification has none.
  const artifact = projectJobError({ ...job, notification });
  if (expected) expect(artifact).toMatchObject({ ...expected, occurredAt: "1970-01-01T00:00:02.000Z" });
  else expect(artifact).toBeUndefined();
});

// The first row has no inputData, so it falls back to the fixed summary, and its accept action
// must be disabled. The second makes sure that a default value leaves only its type and length.
it.each<[string, Partial<HITLRequest>, object]>([
  [
    "that waits for a text",
    { type: "input" },
    { summary: "Approval needed.", actions: [{ label: "Provide input", disabled: true }, { label: "Deny" }] },
  ],
  [
    "about a secret",
    { type: "input", inputData: { label: "Key", default: "hunter2" } },
    { summary: "Input needed: Key", details: { requestData: { default: { type: "string", length: 7 } } } },
  ],
  [
    "that was answered",
    { status: "responded", respondedAt: 3000 },
    { severity: "info", actions: [], updatedAt: "1970-01-01T00:00:03.000Z" },
  ],
  [
    "that nobody answered in time",
    { type: "selection", status: "expired", expiresAt: 4000, selectionData: { options: ["a", "b"] } },
    { updatedAt: "1970-01-01T00:00:04.000Z", details: { requestData: { multiple: false, optionCount: 2 } } },
  ],
])("shows a question %s", (_, request, expected) => {
  // The row is spread last, so it overrides these defaults. A row that names no status tests a
  // pending request.
  const question: HITLRequest = {
    id: "request-1",
    executionId: "run-1",
    type: "approval",
    requestedBy: ADA,
    respondTo: ADA,
    title: "?",
    status: "pending",
    createdAt: 1000,
    ...request,
  };
  // Extra properties are ignored in this comparison, but arrays must have the same length. An
  // expected empty list of actions thus proves that an answered request offers none.
  expect(projectHITLRequest("thread-1", question)).toMatchObject(expected);
});

// Event types are written out as strings rather than taken from the enum, so a changed enum value
// makes the rows that expect a notice fail.
it.each<[string, Partial<QueryEventDto>, object | undefined]>([
  [
    "a complete context",
    { type: "agent.context.assembly", data: { receipt: { status: "complete" } } },
    undefined,
  ],
  [
    "a context that was partly denied",
    { type: "agent.context.assembly", data: { scope: { decision: { status: "partial" } } } },
    { title: "Context degraded", anchor: { type: "thread", executionId: null }, actions: [] },
  ],
  ["a search for tools", { type: "agent.tool-search.result" }, undefined],
  [
    "a search for tools that failed",
    { type: "agent.tool-search.result", data: { error: "hunter2" }, refs: { executionId: "run-1" } },
    { summary: "Tool search failed. Open Activity for details.", anchor: { executionId: "run-1" } },
  ],
  ["a model server that was stopped", { type: "agent.runtime.sidecar.exit" }, undefined],
  [
    "a model server that ended by itself",
    { type: "agent.runtime.sidecar.exit", data: { failure: { exitCode: 0 } } },
    { severity: "error", summary: "Runtime exited with code 0." },
  ],
])("decides whether users should know of %s", (_, event, expected) => {
  // The defaults carry no execution, run or correlation id. The partly denied context keeps them
  // and therefore has to end up at the thread with executionId null and no actions.
  const notice = projectEventStoreNotice("thread-1", {
    seq: 1,
    type: "",
    source: "agent",
    correlationId: null,
    timestamp: "2026-01-01T00:00:00.000Z",
    refs: {},
    data: {},
    summary: null,
    ...event,
  });
  // The branch is needed because undefined in a row stands for no notice, which toMatchObject
  // can't express.
  if (expected) expect(notice).toMatchObject(expected);
  else expect(notice).toBeUndefined();
});

it("keeps previews small, however large and deep a value is", () => {
  // Builds a chain of records with a secret at each level. Nine levels go in, and three come out
  // written in full, with the fourth reduced to "object (2 keys)".
  const nested = (depth: number): unknown =>
    depth === 0 ? "end" : { "api-key": "hunter2", in: nested(depth - 1) };
  // Fifty members of 1000 characters make 50,000 characters before any cut. The preview keeps 12
  // members and reports the other 38.
  const wide = Object.fromEntries(
    Array.from({ length: 50 }, (_, index) => [`member ${index}`, "x".repeat(1000)]),
  );
  expect(previewValueRedacted(nested(9))).toEqual({
    "api-key": "[redacted]",
    in: { "api-key": "[redacted]", in: { "api-key": "[redacted]", in: { preview: "object (2 keys)" } } },
  });
  // The bigint is there because JSON.stringify throws on one. The preview has to turn 5n into "5"
  // for the length check below to run at all.
  const preview = previewValueRedacted([wide, 5n]);
  expect(preview).toMatchObject([{ __truncated: "38 more keys" }, "5"]);
  // Bounds the whole preview, so that cutting the number of members without also shortening their
  // texts wouldn't pass.
  expect(JSON.stringify(preview).length).toBeLessThan(5000);
});

it("tells why an assistant outside has not answered", () => {
  // Both a code and a detail are given, to show that the detail becomes the summary while the code
  // stays in the details.
  const told = { executionId: "run-1", diagnosticCode: "codex_exited", detail: "codex ended with 3" };
  const event = {
    seq: 7,
    type: "agent.external.turn.failed",
    source: "external-agent",
    correlationId: "run-1",
    timestamp: "1970-01-01T00:00:02.000Z",
    refs: {},
    data: told,
    summary: null,
  };
  expect(projectOutsideFailure("thread-1", event)).toMatchObject({
    kind: "error",
    summary: "codex ended with 3",
    details: { code: "codex_exited" },
    anchor: { executionId: "run-1" },
  });
});

it("tells what an assistant outside has taken for an answer, if its program does", () => {
  // The count of tokens written to the cache is left out on purpose of the sum: it counts as 0,
  // and 9 + 90 gives the 99 prompt tokens expected below.
  const usage = { input_tokens: 9, cache_read_input_tokens: 90, output_tokens: 5 };
  // The data names no executionId, so the anchor has to take "run-1" from the correlation id.
  const event = {
    seq: 8,
    type: "agent.external.turn.completed",
    source: "external-agent",
    correlationId: "run-1",
    timestamp: "1970-01-01T00:00:02.000Z",
    refs: {},
    data: { totalCostUsd: 0.5, usage },
    summary: null,
  };
  expect(projectOutsideUsage("thread-1", event)).toMatchObject({
    kind: "usage",
    anchor: { executionId: "run-1" },
    details: { usage: { promptTokens: 99, completionTokens: 5 }, estimatedCost: 0.5 },
  });
  // The same event without data has no cost, and that alone must keep the artifact from being
  // made.
  expect(projectOutsideUsage("thread-1", { ...event, data: {} })).toBeUndefined();
});
