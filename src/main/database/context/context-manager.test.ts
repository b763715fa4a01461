/*
 * Exercises the registry of contexts with real app and agent contexts under a fake clock. Each
 * test starts with a new manager that holds only the app context, while the persistence and the
 * bus are shared by the whole file. Fake time makes idle periods and creation times exact.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { ContextManager } from "./context-manager.ts";
import type { ExecutionContext } from "./execution-context.ts";
import { InMemoryContextPersistence } from "./in-memory-context-persistence.ts";
import { createAgentExecutionContext, createAppExecutionContext } from "./permission-templates.ts";

const MINUTE_MS = 60_000;
const persistence = new InMemoryContextPersistence();
const bus = new CentralEventBus();
let manager: ContextManager;
let app: ExecutionContext;

beforeEach(() => {
  // The clock is faked before anything is registered, so registration times and later advances
  // belong to the same clock.
  vi.useFakeTimers();
  vi.spyOn(console, "log").mockReturnValue();
  manager = new ContextManager();
  app = createAppExecutionContext(persistence, bus, {
    version: "1.0.0",
    environment: "development",
    appDataPath: "/data",
  });
  manager.register(app, "app");
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function registerAgent(agentId: string): ExecutionContext {
  const context = createAgentExecutionContext(persistence, bus, {
    agentId,
    agentName: agentId,
    trustLevel: "trusted",
    ownerId: "user-1",
    ownerVaults: [],
  });
  manager.register(context, "agent");
  return context;
}

it("saves an agent's context and forgets it", async () => {
  const agent = registerAgent("agent-1");
  await manager.disposeAgent(agent.id);
  expect(persistence.hasContext(agent.id)).toBe(true);
  expect(manager.getAllIds()).toEqual(["app"]);
});

it("refuses what does not fit a context", async () => {
  await expect(manager.disposeAgent("app")).rejects.toThrow("Context 'app' is not an agent context");
  await expect(manager.disposePlugin("app")).rejects.toThrow("Context 'app' is not a plugin context");
  // An unknown id is no error: the type check applies only to registered contexts.
  await expect(manager.disposeAgent("unknown")).resolves.toBeUndefined();
  expect(() => manager.register(app, "app")).toThrow("Context 'app' is already registered");
  expect(manager.has("app")).toBe(true);
});

it("disposes of agents that nobody asked for within the last hour", async () => {
  const idle = registerAgent("idle");
  const read = registerAgent("read");
  vi.advanceTimersByTime(2 * MINUTE_MS);
  const recent = registerAgent("recent");
  // Reading through get renews the access time. At minute 61 idle has waited 61 minutes, while
  // read and recent have each waited 59, below the limit of 60.
  manager.get(read.id);
  vi.advanceTimersByTime(59 * MINUTE_MS);
  await expect(manager.cleanupStaleAgents()).resolves.toBe(1);
  expect(manager.has(idle.id)).toBe(false);
  expect(manager.getAllIds()).toEqual(["app", read.id, recent.id]);
});

it("keeps all contexts when one cannot be saved at the end", async () => {
  // The rejection stops disposeAll before it clears the map, so the app and the agent both remain.
  vi.spyOn(registerAgent("agent-1"), "dispose").mockRejectedValue(new Error("disk full"));
  await expect(manager.disposeAll()).rejects.toThrow("disk full");
  expect(manager.count()).toBe(2);
});

it("counts its contexts and names the oldest and the newest", () => {
  // The fake clock stands still, so both contexts share one creation time. On a tie the one
  // registered first is named as oldest and as newest.
  const appAge = { id: "app", createdAt: Date.now() };
  registerAgent("same moment");
  expect(manager.getStats()).toEqual({
    total: 2,
    byType: { user: 0, agent: 1, plugin: 0, app: 1 },
    oldestContext: appAge,
    newestContext: appAge,
  });
});
