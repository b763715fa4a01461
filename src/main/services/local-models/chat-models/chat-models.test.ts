import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { writeChatModel } from "../../../../../tests/support/tiny-models/write-chat-model.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { ChatModels } from "./chat-models.ts";

const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };

/** An engine that tells what it does, and whose loads a test can hold up or let fail. */
function startModels(beforeLoad: (name: string) => void | Promise<void> = () => {}) {
  const folder = tempFolder();
  const steps: string[] = [];
  const loadModel = async ({ modelPath }: { modelPath: string }) => {
    const name = modelPath.slice(folder.length + 1, -".gguf".length);
    steps.push(`load ${name}`);
    await beforeLoad(name);
    const context = { getSequence: () => {}, dispose: async () => {} };
    return { createContext: async () => context, dispose: async () => void steps.push(`dispose ${name}`) };
  };
  const getVramState = async () => ({ total: 0, unifiedSize: 0 });
  const engine = {
    open: async () => ({ loadModel, getVramState }),
    close: async () => void steps.push("close"),
  };
  const models = new ChatModels({ errorPrefix: "TEST", title: "test", engine: engine as never });
  const write = (name: string) => {
    const modelPath = join(folder, `${name}.gguf`);
    writeChatModel(modelPath, { family: "qwen3", replies: [{ text: "Yes." }] });
    return modelPath;
  };
  const use = (name: string, signal = new AbortController().signal, work: () => unknown = () => {}) => {
    const known = join(folder, `${name}.gguf`);
    const modelPath = existsSync(known) ? known : write(name);
    return models.withModel({ modelPath }, signal, logger, async () => work());
  };
  return { models, steps, write, use };
}

it("A cancelled task ends at once, and the model that it was loading serves the next", async () => {
  const slow = Promise.withResolvers<void>();
  const { steps, use } = startModels(() => slow.promise);
  const caller = new AbortController();
  const cancelled = use("a", caller.signal);
  await vi.waitFor(() => expect(steps).toEqual(["load a"]));
  caller.abort(new Error("Cancelled"));
  await expect(cancelled).rejects.toThrow("Cancelled");
  const next = use("a");
  slow.resolve();
  await next;
  await use("b");
  expect(steps).toEqual(["load a", "dispose a", "load b"]);
});

it("The thread may end once all is disposed, what is still being loaded too", async () => {
  const slow = Promise.withResolvers<void>();
  const { models, steps, use } = startModels(() => slow.promise);
  const task = expect(use("a")).rejects.toThrow("TEST_LOAD_STALE: loaded context was superseded");
  await vi.waitFor(() => expect(steps).toEqual(["load a"]));
  const disposal = models.dispose(logger).then(() => steps.push("disposed"));
  slow.resolve();
  await Promise.all([disposal, task]);
  expect(steps).toEqual(["load a", "dispose a", "disposed"]);
});

it("The engine finishes its step before another task gets at the model", async () => {
  const { steps, use } = startModels();
  const step = Promise.withResolvers<void>();
  const caller = new AbortController();
  const cancelled = use("a", caller.signal, () => {
    steps.push("work");
    return step.promise;
  });
  await vi.waitFor(() => expect(steps).toContain("work"));
  caller.abort(new Error("Cancelled"));
  await expect(cancelled).rejects.toThrow("Cancelled");
  const next = use("b");
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(steps).toEqual(["load a", "work"]);
  step.reject(new Error("Interrupted"));
  await next;
  // Nobody knows in what state an interrupted model is.
  expect(steps).toEqual(["load a", "work", "dispose a", "load b"]);
});

it("A file that failed is tried again only once it has changed, after another one, or after all was disposed", async () => {
  const { models, steps, write, use } = startModels((name) => {
    if (name === "bad") throw new Error("Out of memory");
  });
  for (const between of [undefined, () => write("bad"), () => use("good"), () => models.dispose(logger)]) {
    await between?.();
    for (let attempt = 0; attempt < 2; attempt += 1) {
      await expect(use("bad")).rejects.toThrow("TEST_LOAD_ERROR: Out of memory");
    }
  }
  expect(steps.filter((step) => step === "load bad")).toHaveLength(4);
  // An open engine would end the application together with its thread.
  expect(steps.filter((step) => step === "close")).toHaveLength(4);
});
