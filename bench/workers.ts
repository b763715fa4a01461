// A thousand tasks of one millisecond each: through the worker pool, and through bare worker threads.
import { join } from "node:path";
// biome-ignore lint/style/noRestrictedImports: the bare pool that ours is compared with.
import { Piscina } from "piscina";
import { CentralEventBus } from "../src/main/core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { WorkerPayloadFactory } from "../src/main/core/workers/worker-payload-factory.ts";
import { WorkerPoolSubsystem } from "../src/main/core/workers/worker-pool-subsystem.ts";

const TASKS = 1000;
const ROUNDS = 15;
const THREADS = 4;
const SCRIPTS = join(import.meta.dirname, "../src/main/core/workers/testing");
const SCRIPT = "obedient-worker.ts";

process.env.TEST_HARNESS = "true"; // Nothing here answers a window.
OTelLoggerFactory.setLogLevel("error");

const bare = new Piscina({ maxThreads: THREADS, minThreads: THREADS, filename: join(SCRIPTS, SCRIPT) });
const pool = new WorkerPoolSubsystem(new CentralEventBus(), {
  logger: OTelLoggerFactory.getLogger("kestrune.bench"),
  workerBasePath: SCRIPTS,
  enabledPoolTypes: ["utility"],
  poolConfigs: { utility: { workerPath: SCRIPT, maxThreads: THREADS, minThreads: THREADS } },
});
await pool.initialize();

const runBare = () => timeTasks((payload) => bare.run(payload));
const runPool = () => timeTasks((payload) => pool.runTask(payload));
await runBare();
await runPool();
// Both of a round meet the same load of the machine, so each round gives a ratio of its own.
const rounds: { bareMs: number; poolMs: number }[] = [];
for (let round = 0; round < ROUNDS; round += 1)
  rounds.push({ bareMs: await runBare(), poolMs: await runPool() });
await pool.shutdown();
await bare.close();

const poolMs = median(rounds.map((round) => round.poolMs));
const bareMs = median(rounds.map((round) => round.bareMs));
const ratio = median(rounds.map((round) => round.poolMs / round.bareMs));
console.log(
  `${TASKS} tasks of 1 ms on ${THREADS} threads: pool ${poolMs.toFixed(0)} ms, bare ${bareMs.toFixed(0)} ms`,
);
console.log(`ratio ${ratio.toFixed(2)} (at most 1.1)`);

async function timeTasks(
  run: (payload: ReturnType<typeof createPayload>) => Promise<unknown>,
): Promise<number> {
  const payloads = Array.from({ length: TASKS }, createPayload);
  const startedAt = performance.now();
  await Promise.all(payloads.map(run));
  return performance.now() - startedAt;
}

function createPayload() {
  return WorkerPayloadFactory.createForTest("utility", { blockMs: 1 });
}

function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}
