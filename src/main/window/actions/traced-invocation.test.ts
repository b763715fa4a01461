import { afterEach, expect, it, vi } from "vitest";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { applicationDatabase } from "../../database/testing/application-database.ts";
import { userContext } from "../../database/testing/test-contexts.ts";
import { ActionRegistry } from "../../services/action-registry/action-registry.ts";
import { testAction } from "../../services/action-registry/testing/test-action.ts";
import { ReceiptStore } from "../../services/receipts/receipt-store.ts";
import { fixedReceiptDatabase } from "../../services/receipts/testing/fixed-receipt-database.ts";
import { invokeTracedRendererAction, type TraceServices } from "./invoke-traced-renderer-action.ts";
import { redactLocalPaths } from "./redact-local-paths.ts";

const PREVIEW = "block.previewAiMetadata";

afterEach(() => vi.useRealTimers());

async function start(execute: () => Promise<unknown>, services: Partial<TraceServices> = {}) {
  const actionRegistry = new ActionRegistry();
  actionRegistry.register(testAction({ id: PREVIEW, domain: "block", execute }));
  const eventBus = new CentralEventBus();
  const events: { type: string; data: unknown }[] = [];
  for (const type of ["started", "completed", "failed"].map((end) => `agent.execution.${end}`)) {
    eventBus.subscribe(type, ({ data }) => events.push({ type, data }));
  }
  eventBus.subscribe("agent.tool.result", ({ type, data }) => events.push({ type, data }));
  eventBus.subscribe("agent.policy.decision", ({ type, data }) => events.push({ type, data }));
  const { connection } = await applicationDatabase("agent-receipts");
  const receiptStore = new ReceiptStore(fixedReceiptDatabase(connection));
  const invoke = () =>
    invokeTracedRendererAction(
      { actionRegistry, eventBus, receiptStore, ...services },
      {
        actionId: PREVIEW,
        ctx: userContext("vault-1"),
        surface: "in-app",
        payload: { blockIds: ["a", 3, {}], database: "vault-1", note: "private" },
      },
    );
  return { invoke, events, receiptStore };
}

it("records a preview as a run of one step", async () => {
  const answer = { ok: true, preview: { title: "private" }, warnings: [], modelPath: "/models/m.gguf" };
  const { invoke, events, receiptStore } = await start(async () => answer);
  const { result, trace } = await invoke();
  expect(result).toMatchObject({ success: true, data: answer });
  const record = (await receiptStore.get(trace!.runId))?.toRecord();
  expect(record).toMatchObject({
    actor: { type: "user" },
    vaultId: "vault-1",
    status: "completed",
    stepCount: 1,
    inputs: { blockIds: ["a", 3], blockCount: 3, database: "vault-1" },
    steps: [{ actionId: PREVIEW, invocationId: trace?.invocationId, runExecutionId: trace?.runId }],
  });
  expect(record?.steps[0]?.outputs).toEqual({ ok: true, warnings: [] });
  expect(JSON.stringify([record, events])).not.toMatch(/private|gguf"/);
  const types = events.map(({ type }) => type).filter((type) => type !== "agent.policy.decision");
  expect(types).toEqual(["agent.execution.started", "agent.tool.result", "agent.execution.completed"]);
  expect(types.length).toBeLessThan(events.length);
});

it("records a preview that tells of a failure as a failed run", async () => {
  const error = { code: "generation-failed", message: "cannot open /tmp/m.gguf" };
  const { invoke, events, receiptStore } = await start(async () => ({ ok: false, error, warnings: [] }));
  const { result, trace } = await invoke();
  expect(result.success).toBe(true);
  expect(events.at(-1)).toMatchObject({ type: "agent.execution.failed", data: { error } });
  expect(events).toContainEqual({
    type: "agent.tool.result",
    data: expect.objectContaining({ "kestrune.tool.error_type": "provider-error" }),
  });
  expect((await receiptStore.get(trace!.runId))?.toRecord()).toMatchObject({
    status: "failed-permanent",
    steps: [{ outputs: { error: { message: "cannot open [local path]" } } }],
  });
});

it("records even that the registry broke", async () => {
  const actionRegistry = { invoke: () => Promise.reject(new Error("Broken")) };
  const { invoke, receiptStore } = await start(async () => ({}), { actionRegistry });
  const { result, trace } = await invoke();
  expect(result).toMatchObject({ success: false, gate: "execution", error: { message: "Broken" } });
  expect((await receiptStore.get(trace!.runId))?.toRecord().status).toBe("failed-permanent");
});

it("answers without a trace where nothing records, or not soon", async () => {
  const untraced = await start(async () => ({ ok: true }), { receiptStore: undefined });
  expect(await untraced.invoke()).toEqual({ result: expect.objectContaining({ success: true }) });
  expect(untraced.events).toEqual([]);

  const receiptStore = { save: () => new Promise<void>(() => {}) };
  const slow = await start(async () => ({ ok: true }), { receiptStore });
  vi.useFakeTimers();
  const answer = slow.invoke();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(await answer).not.toHaveProperty("trace");
});

it.each([
  ["cannot open /tmp/m.gguf", "cannot open [local path]"],
  [String.raw`C:\models\m.gguf failed`, "[local path] failed"],
  ["m.gguf missing", "[local GGUF model] missing"],
])("%s becomes %s", (text, redacted) => expect(redactLocalPaths(text)).toBe(redacted));
