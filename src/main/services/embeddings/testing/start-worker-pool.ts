/*
 * Starts a worker pool by itself, without databases or augmentation, and ties its shutdown to the
 * running test, so it has to be called inside one.
 */
import { onTestFinished, vi } from "vitest";
import type { Shell } from "../../../../shell/api/shell.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { providePlatformShell } from "../../../core/platform/platform-shell.ts";
import { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import { FakeRequestHub } from "../../../interfaces/SubSystem/testing/fake-request-hub.ts";

/** The real workers, until the test ends. */
export async function startWorkerPool(): Promise<WorkerPoolSubsystem> {
  // With more, tests that run side by side would slow each other down.
  vi.stubEnv("LOCAL_LLAMA_THREADS", "1");
  // Provided before the pool is built and withdrawn only after its shutdown, so the shell is there
  // for as long as the workers are.
  providePlatformShell({ requests: new FakeRequestHub() } as unknown as Shell);
  const logger = OTelLoggerFactory.getLogger("kestrune.test.worker-pool");
  const pool = new WorkerPoolSubsystem(new CentralEventBus(), { logger });
  await pool.initialize();
  onTestFinished(async () => {
    await pool.shutdown();
    providePlatformShell(undefined);
    // Removes every stubbed variable, including the service URLs from startEmbeddingServices.
    vi.unstubAllEnvs();
  });
  return pool;
}
