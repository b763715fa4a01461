/*
 * Checks how a context changes, announces and saves its state, with mocked persistence, a real
 * event bus and fake timers. Each test makes a context whose state is the null context's plus one
 * vault, changes it, and then looks at the recorded events and the calls to the mocks. The delayed
 * save happens only when a test moves the clock. A last test shows that the null context ignores
 * the same changes.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { BusEvent } from "../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import type { ContextPersistence } from "./context-persistence.ts";
import { ExecutionContext, type ExecutionContextOptions } from "./execution-context.ts";
import { NULL_EXECUTION_CONTEXT } from "./null-execution-context.ts";

/**
 * One object for the whole file; `satisfies` checks it against the interface but keeps the mock
 * types, so that `mock.lastCall` stays reachable.
 */
const persistence = {
  loadExecutionContext: vi.fn(),
  saveExecutionContext: vi.fn(),
  getCredential: vi.fn(),
  setCredential: vi.fn(),
  removeCredential: vi.fn(),
  listCredentialKeys: vi.fn(),
} satisfies ContextPersistence;

let events: BusEvent[];
let bus: CentralEventBus;

beforeEach(() => {
  vi.useFakeTimers();
  // Also drops mock implementations, so the throwing setCredential of one test does not reach the
  // next.
  vi.resetAllMocks();
  events = [];
  bus = new CentralEventBus();
  // A fresh bus and a fresh list for each test keep events from being counted twice.
  bus.subscribe((event) => events.push(event));
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const VAULT = { id: "vault-1", name: "Notes", path: "/vaults/1" };

/**
 * The state is taken from the null context because that one is valid and complete, but the class
 * is the ordinary one, so changes do take effect.
 */
function newContext(options?: ExecutionContextOptions): ExecutionContext {
  const state = structuredClone(NULL_EXECUTION_CONTEXT.getSnapshot());
  const environment = { ...state.environment, vaults: [VAULT] };
  return new ExecutionContext(persistence, bus, { ...state, id: "context-1", environment }, options);
}

describe("ExecutionContext", () => {
  it("announces what was changed", () => {
    const context = newContext();
    context.updatePath("environment", "activeVaultId", "vault-1");
    expect(context.activeVault).toEqual(VAULT);
    expect(context.activeVaultPath).toBe("/vaults/1");
    expect(events).toMatchObject([
      {
        type: "context:updated",
        category: "STATE",
        correlationId: "context-1",
        data: {
          contextId: "context-1",
          path: "environment.activeVaultId",
          oldValue: undefined,
          newValue: "vault-1",
          fullState: { environment: { activeVaultId: "vault-1" } },
        },
      },
    ]);
  });

  it("makes the records that are missing on the way to a value", () => {
    const context = newContext();
    // Puts undefined where the record would be, so the next update has to create it.
    context.updatePath("autonomyMemory", undefined);
    const grant = { sideEffectClass: "write", grantedAt: 1 };
    // "notes.create" is a single key: paths come as separate arguments and are not split at dots.
    context.updatePath("autonomyMemory", "notes.create", grant);
    expect(context.autonomyMemory).toEqual({ "notes.create": grant });
  });

  it("refuses an invalid change and keeps everything as it was", () => {
    const context = newContext();
    const before = context.getSnapshot();
    const quota = ["capabilities", "filesystem", "quotas", "maxFileSize"] as const;
    // File quotas must be at least 1, so -1 fails the schema.
    expect(() => context.updatePath(...quota, -1)).toThrow("Invalid state after update: ");
    const forgetActor = () =>
      context.updateWithProducer((draft) => {
        draft.actorId = "";
      });
    expect(forgetActor).toThrow("Invalid state after update: ");
    // A single argument could be a key or a value but not both, so it is refused before anything
    // is copied.
    expect(() => context.updatePath("id")).toThrow("Path must have at least one key and a value");
    // A save scheduled by mistake would fire here and be caught by the last expectation.
    vi.runAllTimers();
    expect(context.getSnapshot()).toEqual(before);
    expect(events).toEqual([]);
    expect(persistence.saveExecutionContext).not.toHaveBeenCalled();
  });

  it("cannot be changed through what it hands out", () => {
    const context = newContext();
    const snapshot = context.getSnapshot() as { actorId: string };
    // The snapshot is a copy, so writing to it succeeds and simply does not reach the context.
    snapshot.actorId = "somebody else";
    // The getters hand out the state itself, which is frozen, so here the attempt throws.
    const allowedVaults = context.capabilities.data.allowedVaults as string[];
    expect(() => allowedVaults.push("*")).toThrow(TypeError);
    expect(context.actorId).toBe("null");
  });

  it("saves a burst of changes once, after the last", () => {
    const context = newContext();
    // The changes fall at 0, 900 and 1800 ms, and each restarts the delay of 1000 ms. At 2700 ms
    // nothing is saved yet; the remaining 100 ms reach 2800, which is 1800 + 1000.
    for (const name of ["a", "b", "c"]) {
      context.updatePath("runtime", "openFiles", [name]);
      vi.advanceTimersByTime(900);
    }
    expect(persistence.saveExecutionContext).not.toHaveBeenCalled();
    vi.advanceTimersByTime(100);
    expect(persistence.saveExecutionContext).toHaveBeenCalledOnce();
    expect(persistence.saveExecutionContext.mock.lastCall?.[0].runtime.openFiles).toEqual(["c"]);
  });

  it("leaves no delayed save behind once it is flushed", async () => {
    const context = newContext();
    context.updatePath("runtime", "openFiles", ["a"]);
    await context.dispose();
    // If the timer had survived dispose, it would now save a second time.
    vi.runAllTimers();
    expect(persistence.saveExecutionContext).toHaveBeenCalledOnce();
  });

  it("is saved only on request when it does not save itself", async () => {
    const context = newContext({ autoPersist: false });
    context.updatePath("runtime", "openFiles", ["a"]);
    vi.runAllTimers();
    expect(persistence.saveExecutionContext).not.toHaveBeenCalled();
    await context.flush();
    expect(persistence.saveExecutionContext).toHaveBeenCalledOnce();
  });

  it("tells that a credential was stored, never which", async () => {
    await newContext().setCredential("token", "s3cret");
    expect(persistence.setCredential).toHaveBeenCalledWith("context-1", "token", "s3cret");
    expect(events).toMatchObject([
      { type: "context:credential:updated", category: "SECURITY", data: { key: "token" } },
    ]);
    // Searches the whole event, so the secret may not appear in any other field either.
    expect(JSON.stringify(events)).not.toContain("s3cret");
  });

  it("passes on the failure to store a credential", async () => {
    // Keeps the expected error out of the test output and counts that it was reported once.
    const report = vi.spyOn(console, "error").mockReturnValue();
    persistence.setCredential.mockImplementation(() => {
      throw new Error("no keyring");
    });
    await expect(newContext().setCredential("token", "s3cret")).rejects.toThrow("no keyring");
    expect(report).toHaveBeenCalledOnce();
    expect(events).toEqual([]);
  });
});

it("NULL_EXECUTION_CONTEXT never changes", () => {
  const before = NULL_EXECUTION_CONTEXT.getSnapshot();
  // Typed as the base class because the overrides take no parameters, and calls with arguments
  // would not compile on the narrower type.
  const context: ExecutionContext = NULL_EXECUTION_CONTEXT;
  context.updatePath("actorId", "somebody");
  context.updateWithProducer((draft) => {
    draft.actorId = "somebody";
  });
  context.setState({ ...before, actorId: "somebody" });
  expect(context.getSnapshot()).toEqual(before);
});
