import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { AgentEventType } from "../../../../shared/agent/agent-event-type.ts";
import { AgentRunEventType } from "../../../../shared/agent/agent-run-event-type.ts";
import { ExternalAgentEventType } from "../../../../shared/agent/external-agent-event-type.ts";
import { HITLEventType } from "../../../../shared/agent/hitl-event-type.ts";
import { ExportOperationEventType } from "../../../../shared/channels/export.ts";
import { ImportRunEventType } from "../../../../shared/channels/import.ts";
import { EXPORT_CANCELLED } from "../../../../shared/exports/export-events.ts";
import type { NotificationOptions, Shell } from "../../../shell/api/shell.ts";
import { createBusEvent } from "../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { userContext } from "../../database/testing/test-contexts.ts";
import type { ActionDefinition } from "../../services/action-registry/action-definition.ts";
import { ActionRegistry } from "../../services/action-registry/action-registry.ts";
import { testAction } from "../../services/action-registry/testing/test-action.ts";
import { Attention } from "./attention.ts";

const SECOND_MS = 1000;
const AGENTS = new Map([["agent-1", "Moving"]]);

let isFocused = false;
let shown: NotificationOptions[] = [];
const bus = new CentralEventBus();
const openLink = vi.fn(async (_link: string) => {});
let attention: Attention;

beforeEach(() => {
  vi.useFakeTimers();
  [isFocused, shown] = [false, []];
  providePlatformShell({
    notifications: {
      isSupported: () => true,
      notify(options: NotificationOptions) {
        shown.push(options);
        const close = () => {
          shown = shown.filter((each) => each !== options);
        };
        return { close };
      },
    },
    windows: { all: () => [{ isFocused: () => isFocused }] },
  } as unknown as Shell);
  const findAgentName = async (id: string) => AGENTS.get(id);
  attention = new Attention({ eventBus: bus, openLink, findAgentName });
});
afterEach(() => {
  attention.shutdown();
  providePlatformShell(undefined);
  vi.useRealTimers();
});

/** What happens, and how long it takes until the next thing does. */
async function publish(type: string, data: object, thenMs = 0): Promise<void> {
  bus.publish(
    createBusEvent({ type, category: "TEST", severity: "info", data, metadata: { vaultId: "vault-1" } }),
  );
  await vi.advanceTimersByTimeAsync(thenMs);
}

const ask = (id: string, requestedBy: object, metadata: object = {}) =>
  publish(HITLEventType.REQUEST_CREATED, {
    request: { id, executionId: `run-${id}`, title: "Secret plans", requestedBy, metadata },
  });

const texts = () => shown.map(({ title, body }) => `${title}: ${body}`);

function click(): string | undefined {
  shown.at(-1)?.onClick?.();
  return openLink.mock.lastCall?.[0];
}

it("tells of open questions in one notification, which goes with the last of them", async () => {
  const agent = { actorId: "agent-1", actorType: "agent" };
  await ask("one", agent, { threadId: "thread-1", vaultId: "1" });
  expect(texts()).toEqual(["Kestrune needs your answer: Moving asks."]);
  expect(click()).toBe("kestrune://vault/vault-1/thread/thread-1");

  await ask("two", { ...agent, actorName: "The program “Scribe”" });
  expect(texts()).toEqual([
    "Kestrune needs your answer: 2 questions wait, from Moving and The program “Scribe”.",
  ]);
  expect(click()).toBe("kestrune://app/activity?show=questions");

  await publish(HITLEventType.REQUEST_RESPONDED, { response: { requestId: "one" } });
  expect(shown).toHaveLength(1);
  await publish(HITLEventType.REQUEST_CANCELLED, { executionId: "run-two", count: 1 });
  expect(shown).toEqual([]);

  await ask("late", agent);
  await publish(HITLEventType.REQUEST_EXPIRED, { requestId: "late", count: 1 });
  expect(shown).toEqual([]);

  isFocused = true;
  await ask("three", agent);
  expect(shown).toEqual([]);
});

const ANSWER = {
  executionId: "run-1",
  agentId: "agent-1",
  vaultId: "vault-1",
  refs: { threadId: "thread-1" },
};
const TURN = {
  executionId: "run-1",
  threadId: "thread-1",
  vaultId: "vault-1",
  externalRuntimeProvider: "codex",
};
const IMPORT = { importId: "import-1", vaultId: "vault-1", datastoreName: "Notes", datastoreGuid: "guid-1" };
const EXPORT = { datastoreName: "Notes", datastoreId: "guid-1" };
const CONVERSATION = "kestrune://vault/vault-1/thread/thread-1";
const SOURCE = "kestrune://vault/vault-1/datastore/guid/guid-1";

it.each([
  {
    start: AgentRunEventType.EXECUTION_STARTED,
    end: AgentEventType.EXECUTION_COMPLETED,
    news: ANSWER,
    told: ["Your answer is ready: Moving has answered.", CONVERSATION],
  },
  {
    start: ExternalAgentEventType.TURN_STARTED,
    end: ExternalAgentEventType.TURN_COMPLETED,
    news: TURN,
    told: ["Your answer is ready: Codex has answered.", CONVERSATION],
  },
])("tells of $end when it took more than a minute", async ({ start, end, news, told }) => {
  await publish(start, news, 59 * SECOND_MS);
  await publish(end, news);
  expect(shown).toEqual([]);
  await publish(start, news, 61 * SECOND_MS);
  await publish(end, news);
  expect([...texts(), click()]).toEqual(told);
});

it.each([
  [ImportRunEventType.UPDATE_COMPLETED, "Notes", SOURCE],
  [ImportRunEventType.IMPORT_FAILED, "Notes could not be imported.", "kestrune://app/imports"],
])(
  "tells of %s when the import itself took more than a minute, however long it had waited",
  async (end, body, link) => {
    await publish(ImportRunEventType.IMPORT_STARTED, IMPORT, 90 * SECOND_MS);
    await publish(end, { ...IMPORT, durationMs: 59 * SECOND_MS });
    expect(shown).toEqual([]);
    await publish(end, { ...IMPORT, durationMs: 61 * SECOND_MS });
    expect([...texts(), click()]).toEqual([`The import has ended: ${body}`, link]);
  },
);

it("tells how an export has ended that took more than a minute", async () => {
  const { OPERATION_COMPLETED, OPERATION_FAILED } = ExportOperationEventType;
  await publish(OPERATION_COMPLETED, { ...EXPORT, durationMs: 59 * SECOND_MS });
  await publish(OPERATION_COMPLETED, { ...EXPORT, durationMs: 61 * SECOND_MS });
  await publish(OPERATION_FAILED, { ...EXPORT, durationMs: 61 * SECOND_MS });
  const cancelled = { error: { code: EXPORT_CANCELLED } };
  await publish(OPERATION_FAILED, { ...EXPORT, ...cancelled, durationMs: 61 * SECOND_MS });
  expect(texts()).toEqual([
    "The export has ended: Notes",
    "The export has ended: Notes could not be exported.",
  ]);
  expect(click()).toBe(SOURCE);
});

it("tells how an export of what was chosen from several sources has ended", async () => {
  const actions = new ActionRegistry(bus);
  const execute = async ({ seconds, success }: { seconds: number; success: boolean }) => {
    await vi.advanceTimersByTimeAsync(seconds * SECOND_MS);
    return { success };
  };
  const action = { id: "export.materialize", sideEffectClass: "write", longRunning: true } as const;
  actions.register(testAction({ ...action, execute: execute as ActionDefinition["execute"] }));
  const run = (input: object, abortSignal?: AbortSignal) =>
    actions.invoke(action.id, input, userContext("vault-1"), {
      surface: "in-app",
      ...(abortSignal && { abortSignal }),
    });
  await run({ seconds: 59, success: true });
  expect(shown).toEqual([]);
  await run({ seconds: 61, success: true });
  await run({ seconds: 61, success: false });
  const control = new AbortController();
  const cancelled = run({ seconds: 61, success: false }, control.signal);
  await vi.advanceTimersByTimeAsync(SECOND_MS);
  control.abort();
  await cancelled;
  expect(texts()).toEqual([
    "The export has ended: It was of entries that you had chosen.",
    "The export has ended: What you had chosen could not be exported.",
  ]);
});
