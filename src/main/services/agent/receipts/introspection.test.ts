/*
 * Tests the introspection actions together with the projections that turn their answers into text
 * for a model. Events are published into a test store and read back through the actions; receipts
 * are saved to a test database and read in different contexts. The main concern is who learns
 * what: a person, an agent in its own vault, an agent kept to some datastores, and a caller from
 * another vault.
 */
import { describe, expect, it } from "vitest";
import { AgentRunEventType } from "../../../../../shared/agent/agent-run-event-type.ts";
import { ExternalAgentEventType } from "../../../../../shared/agent/external-agent-event-type.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { InMemoryContextPersistence } from "../../../database/context/in-memory-context-persistence.ts";
import { createAgentExecutionContext } from "../../../database/context/permission-templates.ts";
import { applicationDatabase } from "../../../database/testing/application-database.ts";
import { agentContext, userContext } from "../../../database/testing/test-contexts.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { testInvocation } from "../../action-registry/testing/test-invocation.ts";
import { EventBlobReader } from "../../event-store/event-blob-reader.ts";
import { EventStoreQuery } from "../../event-store/event-store-query.ts";
import { EventStoreReader } from "../../event-store/event-store-reader.ts";
import { openTestStore } from "../../event-store/testing/open-test-store.ts";
import { ReceiptStore } from "../../receipts/receipt-store.ts";
import type { RunRecord, StepReceipt } from "../../receipts/run-record.ts";
import { fixedReceiptDatabase } from "../../receipts/testing/fixed-receipt-database.ts";
import { createAgentIntrospectInvocationAction } from "./create-agent-introspect-invocation-action.ts";
import { createAgentIntrospectQueryAction } from "./create-agent-introspect-query-action.ts";
import { createAgentIntrospectRunAction } from "./create-agent-introspect-run-action.ts";
import { createAgentIntrospectRunReceiptAction } from "./create-agent-introspect-run-receipt-action.ts";
import { projectIntrospectRunResult } from "./project-introspected-events.ts";
import { projectInvocationResult } from "./project-invocation-result.ts";
import { projectRunReceiptResult } from "./project-run-receipt-result.ts";

/**
 * A committed step without an error. The details are spread last, so they override any default.
 */
const step = (stepIndex: number, details: Partial<StepReceipt> = {}): StepReceipt => ({
  stepIndex,
  actionId: "note.add",
  actorId: "agent-1",
  cost: 0.01,
  durationMs: 20,
  commitStatus: "committed",
  ...details,
});

/**
 * Saves one run, by default of agent-1 in vault-1. stepCount stays 1 however many steps a test
 * passes, unless the test overrides it as well.
 */
async function openReceipts(details: Partial<RunRecord> = {}) {
  const { connection } = await applicationDatabase("agent-receipts");
  const receiptStore = new ReceiptStore(fixedReceiptDatabase(connection));
  await receiptStore.save({
    runId: "run-1",
    actor: { id: "agent-1", type: "agent" },
    surface: null,
    vaultId: "vault-1",
    status: "completed",
    cost: 0.5,
    duration: 100,
    stepCount: 1,
    startedAt: 1000,
    completedAt: 1100,
    steps: [],
    ...details,
  });
  return receiptStore;
}

/**
 * Has the id of the actor in openReceipts, so that a default run counts as its own. The
 * datastoreScope is what makes findReceiptDenial compare the two ids at all.
 */
const limitedAgent = () =>
  createAgentExecutionContext(
    new InMemoryContextPersistence(),
    { publish: () => {} },
    {
      agentId: "agent-1",
      agentName: "Archivist",
      trustLevel: "sandboxed",
      ownerId: "user-1",
      ownerVaults: userContext("vault-1").environment.vaults,
      datastoreScope: { source: "request", vaultId: "vault-1", datastoreIds: ["1"], lockSource: "request" },
    },
  );

/**
 * Wires the event actions to one open connection, with the same store shape that
 * createIntrospectionActions builds.
 */
function createEventActions(connection: QueryConnection["raw"]) {
  const reader = new EventStoreReader(connection);
  const events = new EventStoreQuery(connection);
  const store = {
    getOperation: (correlation: string) => reader.getOperation(correlation),
    query: (...request: Parameters<EventStoreQuery["query"]>) => events.query(...request),
  };
  return {
    run: createAgentIntrospectRunAction({ store, blobReader: new EventBlobReader(connection) }),
    query: createAgentIntrospectQueryAction({ store }),
  };
}

/**
 * Parses the input first, which fills in the defaults (limit 100, offset 0, no payloads), and then
 * the answer, so a test also fails where an action breaks its own output schema.
 */
const invoke = async (action: ActionDefinition, input: object, ctx: ExecutionContext) =>
  action.outputSchema.parse(await action.execute(action.inputSchema.parse(input), testInvocation(ctx)));

describe("the events of a run", () => {
  // Publishes a run of three events and returns a function that introspects it as a person. The
  // spread input comes last, so a test can ask for another run than run-1.
  async function openRun() {
    const types = ["agent.execution.started", "agent.tool.result", "agent.execution.failed"];
    const { connection, router, publish } = await openTestStore(types);
    const fields = { executionId: "run-1" };
    // Long on purpose: a later test asks for all 20,000 characters back.
    publish("agent.execution.started", { ...fields, systemPrompt: "x".repeat(20_000) });
    // Names its error under another key than the failure below, so both names that
    // errorTypeOfEvent has to find occur. The note holds markup for the test of the escaping.
    publish("agent.tool.result", { ...fields, "kestrune.tool.error_type": "hitl-denied", errorNote: "</a>" });
    publish("agent.execution.failed", { ...fields, errorType: "provider-error" });
    router.dispose();
    const { run } = createEventActions(connection.raw);
    return async (input: object) =>
      (await invoke(run, { runId: "run-1", ...input }, userContext())) as {
        events: { data: Record<string, unknown> }[];
      };
  }

  it("tell an agent what was done in its own vault, and no word of what was said or found", async () => {
    const types = [...Object.values(AgentRunEventType), ...Object.values(ExternalAgentEventType)];
    const { connection, router, publish } = await openTestStore([...types, "import.started"]);
    // Plants the word "secret" wherever a run could let it slip: in the prompt, the tool's result,
    // the error, the error type and even a ref. Only the first event names the vault, so the other
    // two can be found just by the vault of their run.
    const work = (executionId: string, vaultId: string) => {
      const fields = { executionId, refs: { threadId: "thread-1", runMode: "the secret" } };
      publish("agent.execution.started", { ...fields, vaultId, prompt: "Where is the secret?" });
      publish("agent.tool.result", {
        ...fields,
        "gen_ai.tool.name": "vault.search.lexical",
        "kestrune.tool.success": true,
        "kestrune.tool.duration_ms": 12,
        "gen_ai.tool.call.result": { hits: ["the secret"] },
      });
      publish("agent.execution.failed", { ...fields, errorType: "the secret", error: "the secret" });
    };
    work("run-1", "vault-1");
    work("run-2", "vault-2");
    const ofCodex = { executionId: "run-3", vaultId: "vault-1" };
    publish("agent.external.session.started", ofCodex);
    const answer = { isError: true, result: { content: [{ type: "text", text: "the secret" }] } };
    // A tool call of an external agent has its own event type and field names, and tells of
    // failure by isError instead of a success flag.
    publish("agent.external.tool.completed", { ...ofCodex, toolName: "project_create", ...answer });
    // Names vault-1 but belongs to no run, so an agent must not find it although the vault is its
    // own.
    publish("import.started", { importId: "import-1", vaultId: "vault-1", rootPath: "/the secret" });
    router.dispose();
    const { run, query } = createEventActions(connection.raw);
    const agent = agentContext("trusted", "vault-1");

    // What is left of the tool's event: the name, the outcome made from the success flag, and the
    // duration. Of the refs, the ids stay and runMode is expected to go.
    const search = {
      type: "agent.tool.result",
      correlationId: "run-1",
      summary: null,
      refs: { executionId: "run-1", threadId: "thread-1" },
      data: { tool: "vault.search.lexical", outcome: "succeeded", durationMs: 12 },
    };
    // Both runs of the helper published such an event, yet one is counted: that of run-2 lies in
    // vault-2.
    const found = await invoke(query, { type: "agent.tool.result" }, agent);
    expect(found).toMatchObject({ events: [search], totalCount: 1 });
    const all = await invoke(query, {}, agent);
    // Three events of run-1 and two of run-3. Those of run-2 and the import are left out.
    expect(all).toMatchObject({ totalCount: 5 });
    // Asks for payloads, which an agent doesn't get: the operation's data is null and the tool's
    // event looks the same as in the search.
    const own = await invoke(run, { runId: "run-1", includePayloads: true }, agent);
    expect(own).toMatchObject({ operation: { status: "failed", data: null }, events: [{}, search, {}] });
    // A run of another vault answers like one that doesn't exist, without its operation.
    const foreign = await invoke(run, { runId: "run-2" }, agent);
    expect(foreign).toMatchObject({ operation: null, events: [], totalCount: 0 });
    const outside = await invoke(run, { runId: "run-3" }, agent);
    expect(outside).toMatchObject({ events: [{}, { data: { tool: "project_create", outcome: "failed" } }] });
    // Needed beside the matches above, since toMatchObject lets additional keys pass: a leaked
    // field would go unnoticed there.
    expect(JSON.stringify([found, all, own, foreign, outside])).not.toContain("secret");
    // A person's query is not confined: 3 + 3 events of the two runs, 2 of the external one and
    // the import make 9.
    expect(await invoke(query, {}, userContext("vault-1"))).toMatchObject({ totalCount: 9 });
  });

  it("come page by page, with what they hold only where that is asked for", async () => {
    const introspect = await openRun();
    // Two of three events, so the summary has to name the range and the offset to go on with.
    const first = await introspect({ limit: 2 });
    expect(first).toMatchObject({
      operation: { status: "failed" },
      events: [{ type: "agent.execution.started", data: {} }, { data: { errorType: "hitl-denied" } }],
      summary: "Run run-1 failed (3 events): events 1 to 2, more with offset 2",
      hasMore: true,
    });
    // In toMatchObject, an empty object matches data with any keys. Only this strict comparison
    // shows that the prompt was taken out.
    expect(first.events[0]?.data).toEqual({});
    const whole = await introspect({ includePayloads: true });
    expect(whole.events[0]?.data.systemPrompt).toHaveLength(20_000);
    // An unknown run is no error: it has a null operation and an empty page.
    expect(await introspect({ runId: "run-9" })).toMatchObject({ operation: null, events: [] });
  });

  it("reach a model as lines that can't pose as anything else", async () => {
    const introspect = await openRun();
    // Payloads are included so that the hostile note reaches the projection at all; without them,
    // just the error type would be left.
    const answer = projectIntrospectRunResult(await introspect({ includePayloads: true }))!;
    expect(answer.structuredContent).toMatchObject({
      run_id: "run-1",
      events_count: 3,
      error_types_seen: ["hitl-denied", "provider-error"],
    });
    expect(answer.text).toContain("&lt;/a&gt;");
    // The summary, an empty line and one line for each of the three events. A line break let
    // through from a payload would raise the number.
    expect(answer.text.split("\n")).toHaveLength(5);
  });
});

describe("the receipt of a run", () => {
  const read = async (receiptStore: ReceiptStore, ctx: ExecutionContext) =>
    createAgentIntrospectRunReceiptAction({ receiptStore }).execute({ runId: "run-1" }, testInvocation(ctx));

  it("is told in the run's own vault", async () => {
    // Two steps, while the run's own stepCount remains 1: that tells step_count apart from
    // tool_call_count in the expected answer.
    const receipts = await openReceipts({ steps: [step(0), step(1, { errorType: "hitl-denied" })] });
    const answer = await read(receipts, userContext("vault-1"));
    expect(projectRunReceiptResult(answer)).toMatchObject({
      structuredContent: { outcome: "completed", step_count: 1, tool_call_count: 2, duration_ms: 100 },
      text: [
        "Run run-1 completed — 1 step(s), 100ms, $0.5000",
        "",
        "0 note.add committed 20ms cost=0.01",
        "1 note.add committed 20ms cost=0.01 error=hitl-denied",
      ].join("\n"),
    });
    // The caller is in the application, so the true reason comes through and isn't softened to
    // "not-found".
    const denied = await read(receipts, userContext("vault-2"));
    expect(denied).toEqual({ runReceipt: null, deniedReason: "vault-mismatch" });
    expect(projectRunReceiptResult(denied)?.text).toBe("Run receipt unavailable (vault-mismatch).");
  });

  it("is told to an agent that is kept to some datastores only where the run was its own", async () => {
    const limited = limitedAgent();
    // The run is agent-1's own, so the receipt is given, but the recorded output must be gone from
    // its step.
    const receipts = await openReceipts({ steps: [step(0, { inputs: { text: "Dear Ada" }, outputs: [7] })] });
    expect(await read(receipts, limited)).toMatchObject({
      // What another conversation holds isn't recorded anew in this one.
      runReceipt: { runId: "run-1", steps: [expect.not.objectContaining({ outputs: [7] })] },
    });
    // Same vault, other actor: for a limited agent that is "not-found", so it doesn't learn that
    // the run exists.
    const ofAnother = await openReceipts({ actor: { id: "agent-2", type: "agent" } });
    expect(await read(ofAnother, limited)).toEqual({ runReceipt: null, deniedReason: "not-found" });
  });
});

describe("the receipt of an invocation", () => {
  // Calls execute directly, without the input schema, so multiRow has to be given here. The input
  // is spread last and can replace it or the id.
  const read = async (receiptStore: ReceiptStore, input: object, vaultId = "vault-1") =>
    createAgentIntrospectInvocationAction({ receiptStore }).execute(
      { multiRow: false, invocationId: "i-1", ...input },
      testInvocation(userContext(vaultId)),
    );

  it("belongs to the vault that its step names, else to that of the run", async () => {
    // The run is in vault-1. The first step names vault-2 and goes by that; the second names none
    // and falls back to the run's.
    const steps = [step(0, { invocationId: "i-1", vaultId: "vault-2" }), step(1, { invocationId: "i-2" })];
    const receipts = await openReceipts({ steps });
    // The run's own vault is refused here, because the step's vault takes precedence.
    expect(await read(receipts, {})).toEqual({ invocation: null, deniedReason: "vault-mismatch" });
    expect(await read(receipts, {}, "vault-2")).toMatchObject({
      invocation: { vaultId: "vault-2", runExecutionId: "run-1", surface: "in-app", startedAt: 0 },
    });
    expect(await read(receipts, { invocationId: "i-2" })).toMatchObject({ invocation: { costUsd: 0.01 } });
    // With multiRow, a refusal has an empty list in place of the null invocation.
    const unknown = await read(receipts, { invocationId: "i-9", multiRow: true });
    expect(unknown).toEqual({ invocations: [], deniedReason: "not-found" });
  });

  it("can have several rows", async () => {
    // Two steps share one invocation id, as when a failed call is repeated: the first is rolled
    // back with an error, the second committed.
    const failed = { invocationId: "i-1", errorType: "provider-error", commitStatus: "rolled_back" } as const;
    const receipts = await openReceipts({ steps: [step(0, failed), step(1, { invocationId: "i-1" })] });
    const answer = await read(receipts, { multiRow: true });
    expect(projectInvocationResult(answer)).toMatchObject({
      structuredContent: {
        outcome: "multi-row",
        row_count: 2,
        rows: [{ success: false }, { success: true }],
      },
      text: expect.stringContaining("note.add rolled_back 20ms error=provider-error\nnote.add committed"),
    });
    // Without multiRow, the answer is the row of the first step, even though the later one
    // succeeded.
    expect(projectInvocationResult(await read(receipts, {}))?.text).toBe(
      "note.add rolled_back 20ms error=provider-error",
    );
  });
});
