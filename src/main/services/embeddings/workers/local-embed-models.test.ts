/*
 * Checks how LocalEmbedModels shares, replaces, retries and releases models, without loading a
 * real one. The fake engine notes each load, disposal and close in `steps`, so the tests compare
 * the order of events as well as results. The model files are really written to a temporary
 * folder, because a file is checked before the engine is asked for anything. Deferred promises
 * hold a task or a load open until the test lets it go on.
 */
import { join } from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import { writeEmbeddingModel } from "../../../../../tests/support/tiny-models/write-embedding-model.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { LocalEmbedModels } from "./local-embed-models.ts";

const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };

afterEach(() => {
  // The last test fakes timers, and the logger is shared by the tests, so both are put back after
  // each.
  vi.useRealTimers();
  vi.clearAllMocks();
});

/** An engine that tells what it does, and whose loads a test can hold up or let fail. */
function startModels(beforeLoad: (name: string) => void | Promise<void> = () => {}) {
  const folder = tempFolder();
  const steps: string[] = [];
  const loadModel = async ({ modelPath }: { modelPath: string }) => {
    // A path of the folder, a separator and "a.gguf" gives "a". The model comes in by its real
    // path, so the folder's own path has to be free of links for the lengths to match.
    const name = modelPath.slice(folder.length + 1, -".gguf".length);
    steps.push(`load ${name}`);
    await beforeLoad(name);
    const context = { dispose: async () => {}, getEmbeddingFor: async () => ({ vector: [name.length] }) };
    return {
      trainContextSize: 512,
      embeddingVectorSize: 1,
      tokenize: () => [1],
      createEmbeddingContext: async () => context,
      dispose: async () => void steps.push(`dispose ${name}`),
    };
  };
  const engine = { open: async () => ({ loadModel }), close: async () => void steps.push("close") };
  const models = new LocalEmbedModels(engine as never);
  const use = (name: string, work: () => unknown = () => {}) => {
    const path = join(folder, `${name}.gguf`);
    writeEmbeddingModel(path, { dimensions: 32 });
    return models.withModel(path, undefined, logger, async () => work());
  };
  return { models, steps, use };
}

it("Tasks share a model, which stays until the last of them is done with it", async () => {
  const { steps, use } = startModels();
  const held = Promise.withResolvers<void>();
  const first = use("a", () => held.promise);
  const second = use("a", () => steps.push("second"));
  const other = use("b", () => steps.push("other"));
  await second;
  // One turn of the event loop gives the task for "b" the chance to load too early, which the next
  // check would show.
  await new Promise(setImmediate);
  expect(steps).toEqual(["load a", "second"]);
  held.resolve();
  await Promise.all([first, other]);
  expect(steps).toEqual(["load a", "second", "dispose a", "load b", "other"]);
});

it("A file that failed is tried again only after another one, or after all was released", async () => {
  const { models, steps, use } = startModels((name) => {
    if (name === "bad") throw new Error("Out of memory");
  });
  await use("good");
  await expect(use("bad")).rejects.toThrow(
    "LOCAL_LLAMA_LOAD_ERROR: model load failed: Out of memory :: Error",
  );
  await expect(use("bad")).rejects.toThrow("Out of memory");
  // The second attempt at "bad" leaves no step: it gets the remembered error.
  expect(steps).toEqual(["load good", "dispose good", "load bad", "close"]);
  await models.dispose(logger);
  await expect(use("bad")).rejects.toThrow("Out of memory");
  await use("good");
  await expect(use("bad")).rejects.toThrow("Out of memory");
  // Four attempts make three loads. Only the second was answered from memory; the release before
  // the third and the load of "good" before the fourth each cleared the failure.
  expect(steps.filter((step) => step === "load bad")).toHaveLength(3);
});

it("A file that was missing is found as soon as it is back", async () => {
  const { models } = startModels();
  const path = join(tempFolder(), "a.gguf");
  const load = () => models.withModel(path, undefined, logger, async ({ modelName }) => modelName);
  await expect(load()).rejects.toThrow("LOCAL_LLAMA_INVALID_MODEL");
  writeEmbeddingModel(path, { dimensions: 32 });
  await expect(load()).resolves.toBe("a.gguf");
});

it("A model that loads too late is released, and no thread ends before that", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const slow = Promise.withResolvers<void>();
  const { models, steps, use } = startModels(() => slow.promise);
  const task = expect(use("slow")).rejects.toThrow("model load exceeded 120000ms timeout");
  // The path is looked up before the time limit starts to run, so moving the clock any earlier
  // could expire nothing.
  await vi.waitFor(() => expect(steps).toEqual(["load slow"]));
  await vi.advanceTimersByTimeAsync(120_000);
  await task;
  // The release begins while the load is still held up, and may only end once the late model is
  // disposed.
  const released = models.dispose(logger).then((result) => {
    expect(steps).toEqual(["load slow", "dispose slow"]);
    return result;
  });
  slow.resolve();
  await expect(released).resolves.toEqual({ kind: "dispose", hadCachedContext: false, disposed: true });
  expect(logger.warn).toHaveBeenCalledWith(
    "Disposed orphaned GGUF after loadCtxWithTimeout reject",
    expect.objectContaining({ event: "orphan-disposed" }),
  );
});
