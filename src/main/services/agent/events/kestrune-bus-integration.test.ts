/*
 * Checks what a run publishes, by giving the real publisher a bus that merely collects events in a
 * list. startRun makes both, a test calls the publisher in the order a run would, and then reads
 * the list. Types that begin with "agent." are the run's record, those with "agent:" are for
 * whoever watches. The last tests do without a run: they compare version hashes and publish a
 * snapshot of the window.
 */
import { createHash } from "node:crypto";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import type { BusEvent } from "../../../core/event-bus/bus-event.ts";
import { computeAgentVersionInfo } from "./agent-version-info.ts";
import { KestruneBusIntegration, type RunPublisherOptions } from "./kestrune-bus-integration.ts";
import { publishAppStateSnapshot } from "./publish-app-state-snapshot.ts";

/**
 * Made with no tools, which the test of versions below uses as a toolset that differs from its
 * own.
 */
const refs = {
  runMode: "live",
  ...computeAgentVersionInfo({ agentVersion: "7", systemPrompt: "Help.", tools: [] }),
};
const usage = { promptTokens: 3, completionTokens: 2, totalTokens: 5 };
const end = {
  finalText: "Done",
  stepCount: 1,
  totalUsage: usage,
  totalCostUsd: 0.1,
  durationMs: 9,
  finishReason: "stop",
  stopCondition: "done-tool",
};

function startRun(options: Partial<RunPublisherOptions> = {}) {
  const events: BusEvent[] = [];
  const eventBus = { publish: (event: BusEvent) => void events.push(event) };
  // Execution and run have different ids here, so an event that mixes them up is noticed.
  const run = new KestruneBusIntegration({
    eventBus,
    executionId: "job-1",
    runId: "run-1",
    agentId: "agent-1",
    refs,
    ...options,
  });
  const dataOf = (type: string) =>
    events.filter((event) => event.type === type).map(({ data }) => data as Record<string, unknown>);
  return { run, events, types: () => events.map(({ type }) => type), dataOf };
}

describe("a run's record", () => {
  it("names the run in every event, whatever the event itself says", () => {
    const { run, events } = startRun();
    // The run id and refs in this data are wrong on purpose; the publisher's own must replace
    // them, while threadId passes through.
    run.publish("agent.context.assembly", { runId: "other", refs: {}, threadId: "thread-1" });
    expect(events).toMatchObject([
      {
        category: "SYSTEM",
        severity: "info",
        correlationId: "job-1",
        executionId: "job-1",
        metadata: { source: "agent" },
        data: { threadId: "thread-1", executionId: "job-1", runId: "run-1", agentId: "agent-1", refs },
      },
    ]);
  });

  // The limit is 65,536 bytes, and "ä" takes two in UTF-8. 32,768 of them just fit. With an "x" in
  // front there are 65,537 bytes, and a cut at the limit would split the last "ä", so it goes as a
  // whole: 1 + 32,767 = 32,768 characters stay. The full length is counted in bytes.
  it.each([
    ["a prompt that just fits", "ä".repeat(32_768), 65_536, 32_768],
    ["the beginning of a longer one, without half a character", `x${"ä".repeat(32_768)}`, 65_537, 32_768],
  ])("holds %s", (_, systemPrompt, fullLength, keptLength) => {
    const { run, dataOf } = startRun();
    const prompts = { systemPrompt, prompt: systemPrompt };
    run.publishExecutionStarted({ model: "m", toolCount: 0, startedAt: 1, ...prompts, toolNames: [] });
    const [started] = dataOf("agent.execution.started");
    expect(started).toMatchObject({
      prompt: systemPrompt.slice(0, keptLength),
      systemPrompt: systemPrompt.slice(0, keptLength),
      systemPromptFullLength: fullLength,
    });
  });

  it("sums up the tools that failed", () => {
    const { run, dataOf } = startRun();
    const call = {
      stepNumber: null,
      toolName: "t",
      toolCallId: "c",
      result: null,
      empty: true,
      resultSizeBytes: 0,
      durationMs: 1,
      errorMessage: null,
      externalRecordIds: null,
      success: false,
    };
    run.publishEnrichedToolResult({ ...call, errorType: "provider-error" });
    run.publishEnrichedToolResult({ ...call, errorType: "hitl-denied" });
    // A failure without a type adds to the count of 3 but not to the list of types.
    run.publishEnrichedToolResult({ ...call, errorType: null });
    run.publishEnrichedToolResult({ ...call, errorType: null, success: true });
    // 9 ms is past the soft limit of 5 but within the hard one of 20. Together with the exceeded
    // budget this makes the outcome "budget_exhausted_slow".
    const wallClock = { elapsedMs: 9, softWallClockMs: 5, maxWallClockMs: 20, overSoftWallClock: true };
    run.publishExecutionCompleted({ ...end, stopCondition: "budget-exceeded", wallClock });
    // The types come out sorted, not in the order in which the tools failed, and "hitl-denied" is
    // the one that counts as not allowed.
    expect(dataOf("agent.execution.completed")).toMatchObject([
      {
        "kestrune.run.tool_failure_count": 3,
        "kestrune.run.tool_not_allowed_count": 1,
        "kestrune.run.tool_failure_types": ["hitl-denied", "provider-error"],
        "kestrune.run.had_error_steps": true,
        "kestrune.run.outcome_detail": "budget_exhausted_slow",
      },
    ]);
  });

  it("warns once of money that is nearly spent, in words for its user", () => {
    const { run, dataOf } = startRun();
    run.publishBudgetWarning({ scope: "run", spentUsd: 0.8, capUsd: 1, percent: 0.8 });
    // A second warning for the same scope is dropped although its figures are higher, so the
    // record keeps 0.8, a fraction despite its name.
    run.publishBudgetWarning({ scope: "run", spentUsd: 0.9, capUsd: 1, percent: 0.9 });
    const message = "This answer has cost $0.80 of the $1.00 allowed.";
    expect(dataOf("agent.budget.warning")).toMatchObject([{ scope: "run", percent: 0.8, message }]);
  });

  it("has one end", () => {
    const { run, types, dataOf } = startRun({ publishLegacyStreamEvents: false });
    // The partial text is empty but given, and so it still counts as there.
    run.publishStreamAborted({ stepCount: 1, durationMs: 2, stopCondition: "cancelled", partialText: "" });
    // The run is over by now, so neither this end nor the failure after it may leave an event.
    run.publishExecutionCompleted(end);
    run.publishExecutionFailed({ error: "late", stopCondition: "provider-error" });
    expect(types()).toEqual(["agent.stream.aborted"]);
    expect(dataOf("agent.stream.aborted")).toMatchObject([
      { "kestrune.aborted.has_partial_text": true, partialText: "", "kestrune.aborted.partial_text": "" },
    ]);
  });

  it("keeps of a search for tools what was found, not what was searched for", () => {
    const { run, dataOf } = startRun();
    const counts = { queryTokenCount: 2, unavailableCount: 0, skippedCount: 0, globalCount: 9 };
    const search = {
      stepNumber: 1,
      toolName: "search",
      toolCallId: "c",
      strategy: "local",
      mode: "client",
      queryHash: "ab",
      ...counts,
      agentVisibleCount: 8,
      configFilteredCount: 1,
      durationMs: 4,
      error: null,
      selectedToolNames: ["a", "b"],
      loadedToolNames: ["a"],
      query: "my illness",
      demotedActionIds: ["x.y"],
      demotedToolNames: ["x_y"],
    };
    // The query itself is handed over along with its hash; the record may keep the hash and the
    // counts only.
    run.publishToolSearchResult(search);
    const [found] = dataOf("agent.tool-search.result");
    expect(found).toMatchObject({
      "kestrune.tool_search.query_hash": "ab",
      "kestrune.tool_search.selected_count": 2,
      "kestrune.tool_search.agent_visible_count": 8,
      "kestrune.tool_search.demoted_action_ids": ["x.y"],
    });
    expect(JSON.stringify(found)).not.toContain("illness");
  });
});

it("a run's record holds no file that a tool hands out", () => {
  const { run, dataOf } = startRun();
  // The nine bytes must be replaced by a note of their number, while the plain field beside them
  // stays.
  const result = { bytes: new Uint8Array(9), source: "filesystem" };
  run.publishToolResult({
    stepNumber: 1,
    toolName: "t",
    toolCallId: "c",
    result,
    error: null,
    durationMs: 1,
  });
  expect(dataOf("agent.tool.result")).toMatchObject([
    { "gen_ai.tool.call.result": { bytes: { omitted: "raw bytes", bytes: 9 }, source: "filesystem" } },
  ]);
});

describe("a run that is watched", () => {
  it("numbers the parts of its answer as the stored answer does", () => {
    // The option leaves the recording of tool results to others: no "agent.tool.result" may
    // appear, yet the watcher still gets the result as a part.
    const { run, events } = startRun({ toolResultsPublishedByBridge: true });
    // Reasoning and text come with the same id "0". The number rises with each new part, not with
    // each piece: both pieces of "Let me look" are part 1. An id that is used again gets the
    // part's number added, so the text becomes "0-1" and, after the tool's call and result as 2
    // and 3, "0-4".
    run.publishReasoning("Hm", "0");
    run.publishTextDelta("Let me ", "0");
    run.publishTextDelta("look", "0");
    run.publishToolInvoke({ stepNumber: 1, toolName: "find", toolCallId: "c1", args: {} });
    run.publishToolResult({
      stepNumber: 1,
      toolName: "find",
      toolCallId: "c1",
      result: [],
      error: null,
      durationMs: 1,
    });
    run.publishTextDelta("Here", "0");
    const live = events.filter(({ type }) => type.startsWith("agent:"));
    const parts = live.map(({ data }) => data as { seq: number; partId: string });
    expect(parts.map(({ seq, partId }) => [seq, partId])).toEqual([
      [0, "0"],
      [1, "0-1"],
      [1, "0-1"],
      [2, "c1"],
      [3, "result:c1"],
      [4, "0-4"],
    ]);
    expect(events.some(({ type }) => type === "agent.tool.result")).toBe(false);
  });

  it("shows the file that an agent writes, but does not record it", () => {
    const { run, dataOf } = startRun();
    const args = { path: "a.md", content: "Dear Ada" };
    run.publishToolInvoke({ stepNumber: 1, toolName: "fs_workspace_write", toolCallId: "c1", args });
    // The watcher gets the arguments whole; the record of the same call must lack the content.
    expect(dataOf("agent:stream-tool-call")).toMatchObject([{ args }]);
    expect(JSON.stringify(dataOf("agent.tool.invoke"))).not.toContain("Ada");
  });

  it("tells its end after the answer", () => {
    const { run, types } = startRun();
    run.publishExecutionCompleted(end);
    // The order matters: the stream is closed before the watcher hears that the run is over.
    expect(types()).toEqual([
      "agent.execution.completed",
      "agent:stream-complete",
      "agent:execution-completed",
    ]);
  });
});

it("names the release of each run, and those from the sources “dev”", () => {
  // The variable is read anew with each call, so a value stubbed in between takes effect.
  const nameRelease = () =>
    computeAgentVersionInfo({ agentVersion: "1", systemPrompt: "", tools: [] }).releaseSha;
  // Registered before the first stub, so the environment is restored even if an expectation fails.
  onTestFinished(() => void vi.unstubAllEnvs());
  for (const [sha, name] of [
    ["3c46334f", "3c46334f"],
    ["", "dev"],
  ]) {
    // An empty variable counts as none, which gives "dev".
    vi.stubEnv("KESTRUNE_RELEASE_SHA", sha);
    expect(nameRelease()).toBe(name);
  }
});

it("tells versions apart by the whole prompt and by the tools, in any order", () => {
  const tools = [
    { id: "a", schemaHash: "1" },
    { id: "b", schemaHash: "2" },
  ];
  const version = computeAgentVersionInfo({ agentVersion: "1", systemPrompt: "Help.", tools });
  // The same tools in reverse must give the same hash, since their order says nothing about what
  // the agent can do.
  const reordered = computeAgentVersionInfo({
    agentVersion: "1",
    systemPrompt: "Help.",
    tools: tools.toReversed(),
  });
  expect(version).toEqual(reordered);
  expect(version.promptVersion).toBe(createHash("sha256").update("Help.").digest("hex"));
  expect(version.toolsetVersion).not.toBe(refs.toolsetVersion);
});

it("publishes what the window shows, but nothing malformed", () => {
  const events: BusEvent[] = [];
  const eventBus = { publish: (event: BusEvent) => void events.push(event) };
  const snapshot = { scope: "vault", selectedBlockIds: ["b1"] };
  expect(publishAppStateSnapshot(eventBus, snapshot)).toEqual(snapshot);
  // A scope that isn't text must throw before anything reaches the bus, so the list below holds
  // the first snapshot alone.
  expect(() => publishAppStateSnapshot(eventBus, { scope: 4 })).toThrow();
  expect(events).toMatchObject([
    { type: "agent:app-state-snapshot", severity: "debug", correlationId: "app-state", data: { snapshot } },
  ]);
});
