/*
 * Times one and the same summary request in two ways: through the service and its worker pool, and
 * directly through the llama library in this thread. Both use a tiny model file written to a
 * temporary folder. After one untimed answer of each, which must be equal, the two take turns, and
 * their medians are printed beside a limit derived from the bare one. The engine, the pool and the
 * folder are released in that order, even when a measurement fails.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { LlamaChatSession, QwenChatWrapper } from "node-llama-cpp";
import { CentralEventBus } from "../../src/main/core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../src/main/core/logging/otel-logger-factory.ts";
import { providePlatformShell } from "../../src/main/core/platform/platform-shell.ts";
import { WorkerPoolSubsystem } from "../../src/main/core/workers/worker-pool-subsystem.ts";
import { FakeRequestHub } from "../../src/main/interfaces/SubSystem/testing/fake-request-hub.ts";
import { closeLlamaEngine, openLlamaEngine } from "../../src/main/services/local-models/llama-engine.ts";
import { buildUtilityPrompt } from "../../src/main/services/local-models/utility/build-utility-prompt.ts";
import { LocalUtilityService } from "../../src/main/services/local-models/utility/local-utility-service.ts";
import type { LocalUtilityRequest } from "../../src/main/services/local-models/utility/utility-request.ts";
import { WorkerPoolUtilityGenerator } from "../../src/main/services/local-models/utility/worker-pool-utility-generator.ts";
import type { Shell } from "../../src/shell/api/shell.ts";
import { writeChatModel } from "../../tests/support/tiny-models/write-chat-model.ts";
import { makeTemporaryFolder } from "./temporary-folder.ts";

const ROUNDS = 15;
/**
 * The limit is a share plus a fixed allowance: a bare median of 400 ms allows 400 * 1.1 + 50 = 490
 * ms. The fixed part keeps small delays from dominating when the bare answer is very short.
 */
const LIMIT_RATIO = 1.1;
const LIMIT_MORE_MS = 50;
const CONTEXT_TOKENS = 4096;
const OUTPUT_TOKENS = 512;

const REQUEST: LocalUtilityRequest = {
  taskKind: "summarize",
  input: { text: "Bread rises in a warm kitchen. ".repeat(60), contentType: "plain_text" },
  output: { kind: "text" },
};

/** A whole answer of the small model, as callers get it, against the same library called in this thread. */
export async function measureUtilityAnswers(): Promise<void> {
  // Set before the engine is opened, and only if the caller has not chosen a number.
  process.env.LOCAL_LLAMA_THREADS ??= "1";
  const folder = makeTemporaryFolder();
  const modelPath = join(folder, "tiny.gguf");
  writeChatModel(modelPath, { family: "qwen3", replies: [{ text: "and so on" }], endless: true });
  providePlatformShell({ requests: new FakeRequestHub() } as unknown as Shell);
  const eventBus = new CentralEventBus();
  const workerPool = new WorkerPoolSubsystem(eventBus, { logger: OTelLoggerFactory.getLogger("bench") });
  await workerPool.initialize();
  try {
    const generator = new WorkerPoolUtilityGenerator({ workerPool });
    const service = new LocalUtilityService({ configuredModelPath: modelPath, generator, eventBus });
    const askBare = await openBareModel(modelPath);
    // A failed result is turned into an exception, since a quick failure would otherwise count as
    // a quick answer.
    const askService = async () => {
      const result = await service.generate(REQUEST);
      if (!result.ok) throw new Error(result.error.message);
      return result.rawText;
    };
    // Times can be compared only if both ways do the same work. These first calls also take the
    // cost of a first use out of the measured rounds.
    if ((await askBare()) !== (await askService())) throw new Error("The answers differ");
    const times = { bare: [] as number[], ours: [] as number[] };
    // The two alternate, so that a machine growing slower or faster during the run affects both
    // medians alike.
    for (let round = 0; round < ROUNDS; round += 1) {
      times.bare.push(await time(askBare));
      times.ours.push(await time(askService));
    }
    const bare = median(times.bare);
    const ours = median(times.ours);
    const limit = bare * LIMIT_RATIO + LIMIT_MORE_MS;
    console.log(
      `a local answer: ${ours.toFixed(0)} ms, bare ${bare.toFixed(0)} ms, ratio ${(ours / bare).toFixed(2)} (at most ${limit.toFixed(0)} ms)`,
    );
  } finally {
    // The folder goes last, as the model file in it is in use until the engine and the workers
    // have stopped.
    await closeLlamaEngine();
    await workerPool.shutdown();
    rmSync(folder, { recursive: true });
  }
}

/**
 * Loads the model and creates the context once. The returned function pays only for a session and
 * its answer, and can be called again and again, but not concurrently, as the calls share one
 * context.
 */
async function openBareModel(modelPath: string): Promise<() => Promise<string>> {
  const model = await (await openLlamaEngine()).loadModel({ modelPath });
  const context = await model.createContext({ contextSize: CONTEXT_TOKENS });
  const prompt = buildUtilityPrompt(REQUEST);
  return async () => {
    const chatWrapper = new QwenChatWrapper({ variation: "3", thoughts: "discourage" });
    const session = new LlamaChatSession({ contextSequence: context.getSequence(), chatWrapper });
    // Temperature 0 picks the likeliest token each time, which makes the answer repeatable and so
    // comparable with that of the service.
    const answer = await session.prompt(prompt, { maxTokens: OUTPUT_TOKENS, temperature: 0 });
    // Gives the sequence back to the context. A context has a single one by default, so the next
    // call of `getSequence` would fail without this.
    session.dispose({ disposeSequence: true });
    return answer;
  };
}

async function time(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

/**
 * Sorts a copy and takes the middle: index 7 of 15 values. With an even number it is the upper of
 * the two middle ones. The list must not be empty.
 */
function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}
