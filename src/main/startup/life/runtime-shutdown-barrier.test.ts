import { existsSync, readdirSync } from "node:fs";
import { dirname } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { DIContainer } from "../../core/container/di-container.ts";
import type { ServiceToken } from "../../core/container/service-token.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { tempActorsDatabase } from "../../database/testing/temp-actors-database.ts";
import { RuntimeShutdownBarrier } from "./runtime-shutdown-barrier.ts";

const container = DIContainer.getInstance();
let database: DatabaseAPI;
let order: string[];

beforeEach(async () => {
  order = [];
  database = await tempActorsDatabase();
  const { infra } = database;
  container.bind(ServiceTokens.DatabaseInfra, infra, { type: "singleton" });
  // Bound before the spy takes its place, or the mock would call itself. It still closes the
  // database for real, which the check of the files relies on.
  const closeAllConnections = infra.connectionManager.closeAllConnections.bind(infra.connectionManager);
  vi.spyOn(infra.connectionManager, "closeAllConnections").mockImplementation(async () => {
    order.push("sqlite");
    await closeAllConnections();
  });
});

afterEach(() => {
  // The second test fakes the timers; left so, they would stall whatever later waits for real
  // time.
  vi.useRealTimers();
  container.reset();
});

function bind(token: ServiceToken, name: string, shutdown = async () => {}): void {
  const service = {
    async shutdown() {
      // Noted before the work begins, so a service that fails or hangs appears in the list too.
      order.push(name);
      await shutdown();
    },
  };
  container.bind(token, service, { type: "singleton" });
}

const fail = async () => {
  throw new Error("broken");
};

describe("RuntimeShutdownBarrier", () => {
  it("stops each service before those that it feeds, once, and leaves every database as one file", async () => {
    const path = database.infra.connectionManager.getDatabasePath("actors.db");
    // Without this file at the start, its absence at the end would prove nothing.
    expect(existsSync(`${path}-wal`)).toBe(true);
    // Bound in the reverse of the expected order, which shows that the barrier decides it.
    bind(ServiceTokens.WorkerPoolSubsystem, "workers");
    bind(ServiceTokens.DatastoreSubsystem, "datastore");
    bind(ServiceTokens.ImportV2Subsystem, "import");
    // A failing scheduler is only logged, because it isn't one of the phases that keep the
    // databases open.
    bind(ServiceTokens.SchedulerSubsystem, "scheduler", fail);
    // It has no shutdown(), so it is skipped, counts as stopped and leaves no name in the list.
    container.bind(ServiceTokens.AugmentationSubsystem, {} as never, { type: "singleton" });
    const disconnect = async () => {
      order.push("vectors");
      throw new Error("offline");
    };
    container.bind(ServiceTokens.VectorInfrastructure, { provider: { disconnect }, shutdown() {} } as never, {
      type: "singleton",
    });

    const barrier = new RuntimeShutdownBarrier();
    barrier.stopFirst("intake", async () => void order.push("intake"));
    barrier.tellFirst("runs", () => order.push("told"));
    barrier.stopLast("history", async () => void order.push("history"));
    // Both calls share one run, and the third below returns at once: each name appears a single
    // time.
    const runs = [barrier.run(), barrier.run()];
    expect(barrier.isRunning()).toBe(true);
    await Promise.all(runs);
    await barrier.run();
    expect(barrier.isComplete()).toBe(true);
    expect(order).toEqual([
      "told",
      "intake",
      "scheduler",
      "import",
      "datastore",
      "workers",
      "vectors",
      "history",
      "sqlite",
    ]);
    expect(readdirSync(dirname(path)).filter((name) => /-(wal|shm)$/.test(name))).toEqual([]);
  });

  it("leaves the databases open while something may still write, and can be tried again", async () => {
    let isStuck = true;
    vi.useFakeTimers();
    bind(ServiceTokens.ImportV2Subsystem, "import", () => (isStuck ? fail() : Promise.resolve()));
    // One service rejects and the other never settles, so both ways of not coming to rest are
    // covered.
    bind(ServiceTokens.WorkerPoolSubsystem, "workers", () =>
      isStuck ? new Promise<void>(() => {}) : Promise.resolve(),
    );
    const barrier = new RuntimeShutdownBarrier();
    // The expectation is attached before the timers advance, so the rejection has a handler when
    // it comes.
    const outcome = expect(barrier.run()).rejects.toThrow(
      "Runtime shutdown did not quiesce import-v2, worker-pool; skipping SQLite close",
    );
    await vi.runAllTimersAsync();
    await outcome;
    expect(order).toEqual(["import", "workers"]);
    expect(barrier.isComplete()).toBe(false);

    isStuck = false;
    // The retry starts from the first phase: import, workers, import, workers, sqlite.
    await barrier.run();
    expect(order.at(-1)).toBe("sqlite");
  });
});

it("An application that ends before it has opened anything has nothing to stop", async () => {
  // The setup above has bound a database for this test as well; the reset removes it.
  container.reset();
  const barrier = new RuntimeShutdownBarrier();
  await barrier.run();
  expect(barrier.isComplete()).toBe(true);
});
