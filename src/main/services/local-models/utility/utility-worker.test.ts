/*
 * Runs small generated chat models through the real worker pool to check answering, cancelling,
 * limits and damaged files. Each test starts its own pool and writes its own models, then asks
 * through the shared helper. Several checks depend on the order of the questions, since a later
 * answer shows what state the worker was left in by an earlier one.
 */
import { readFileSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import {
  type ChatModelOptions,
  writeChatModel,
} from "../../../../../tests/support/tiny-models/write-chat-model.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { startWorkerPool } from "../../embeddings/testing/start-worker-pool.ts";
import { askUtilityModel } from "./testing/ask-utility-model.ts";
import { OUTPUT_TRUNCATED_WARNING } from "./worker-pool-utility-generator.ts";

function writeModel(options: ChatModelOptions): string {
  // The name depends on the family alone, so models of one family stay apart through their
  // folders.
  const path = join(tempFolder(), `${options.family}.gguf`);
  writeChatModel(path, options);
  return path;
}

it("Models of each prompt family answer, and stay loaded until another one is wanted", async () => {
  const pool = await startWorkerPool();
  // The second reply belongs to prompts with "train" in them, so the answers show that the prompt
  // reached the model.
  const replies = [{ text: "About bread." }, { cue: "train", text: "About Vienna." }];
  const qwen = writeModel({ family: "qwen3", replies });
  const mistral = writeModel({ family: "mistral", replies });
  const first = await askUtilityModel(pool, qwen, "It rises.");
  expect(first).toMatchObject({
    text: "About bread.",
    finishReason: "stop",
    modelPathBasename: "qwen3.gguf",
  });
  const { loadDurationMs, rssBytes } = first;
  const second = await askUtilityModel(pool, qwen, "The train leaves.");
  // The same load time and memory as in the first answer: both are recorded with the loaded model,
  // so the file wasn't loaded again.
  expect(second).toMatchObject({ text: "About Vienna.", loadDurationMs, rssBytes });
  expect(await askUtilityModel(pool, mistral, "The train leaves.")).toMatchObject({ text: "About Vienna." });
});

it("A cancelled answer ends in the middle, and a lengthy one at its limit", async () => {
  const pool = await startWorkerPool();
  const model = writeModel({ family: "qwen3", replies: [{ text: "and so on" }], endless: true });
  const ask = (prompt: string, signal?: AbortSignal) => askUtilityModel(pool, model, prompt, signal);
  // An endless model doesn't stop by itself, so the token limit has to end it.
  expect(await ask("Go on.")).toMatchObject({ finishReason: "length", warnings: [OUTPUT_TRUNCATED_WARNING] });
  // Long enough to be still at work then.
  const cancelled = ask("word ".repeat(600), AbortSignal.timeout(100));
  // The end of the pattern matters: it keeps out "generation cancelled before start", which would
  // mean that the model never got to work.
  await expect(cancelled).rejects.toThrow(/LOCAL_UTILITY_ABORTED: generation cancelled$/);
  await expect(ask("Go on.", AbortSignal.abort())).rejects.toThrow("generation cancelled before start");
  // The worker still answers after both cancellations.
  expect(await ask("Go on.")).toMatchObject({ finishReason: "length" });
  // 600 words fit the context above, but 1000 are refused before anything is generated.
  await expect(ask("word ".repeat(1000))).rejects.toThrow("LOCAL_UTILITY_INPUT_TOO_LARGE");
});

it("A damaged file fails its own tasks only, and not the application", async () => {
  const pool = await startWorkerPool();
  const replies = [{ text: "All is well." }];
  const [sound, short, contradictory] = [1, 2, 3].map(() => writeModel({ family: "qwen3", replies }));
  // Cuts off the last 100 bytes, so that the file ends before its data does.
  truncateSync(short!, statSync(short!).size - 100);
  const bytes = readFileSync(contradictory!);
  // Both names have six bytes, so the rest of the file stays in place while "<0x01>" is now in the
  // vocabulary twice.
  bytes.write("<0x01>", bytes.indexOf("<0x00>"));
  writeFileSync(contradictory!, bytes);
  const ask = (model: string) => askUtilityModel(pool, model, "How are you?");
  await expect(ask(short!)).rejects.toThrow("LOCAL_UTILITY_LOAD_ERROR: Failed to load model");
  await expect(ask(contradictory!)).rejects.toThrow("its vocabulary holds a token twice");
  // Asked last, on the same pool, to show that it survived both failures.
  expect(await ask(sound!)).toMatchObject({ text: "All is well." });
});
