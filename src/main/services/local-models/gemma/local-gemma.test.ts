/*
 * Runs the local Gemma provider against tiny model files that are written for each test with
 * scripted replies. `setUp` starts a worker pool and makes a temporary folder, and its `open`
 * writes a model file if it gets replies, then returns a provider model for that path. The tests
 * then go through the AI SDK or straight through `doGenerate` and `doStream`, covering tool calls,
 * JSON answers, cancelling, unusable files and the choice of model. Opening a name without replies
 * leaves the disk alone, which is how missing and spoilt files are reached.
 */
import { statSync, truncateSync, writeFileSync } from "node:fs";
import { totalmem } from "node:os";
import { join } from "node:path";
import { generateText, isStepCount, jsonSchema, Output, streamText, tool } from "ai";
import { expect, it, vi } from "vitest";
import {
  type ChatModelOptions,
  writeChatModel,
} from "../../../../../tests/support/tiny-models/write-chat-model.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { startWorkerPool } from "../../embeddings/testing/start-worker-pool.ts";
import type { ProviderModel } from "../language-model.ts";
import { createLocalGemmaModelFactory } from "./create-local-gemma-model-factory.ts";

const MODEL_ID = "gemma-4-e2b-it";

async function setUp() {
  vi.stubEnv("LOCAL_GEMMA_ENABLED", "true");
  const workerPool = await startWorkerPool();
  const folder = tempFolder();
  const pathOf = (name: string) => join(folder, `${name}-${MODEL_ID}.gguf`);
  return {
    pathOf,
    /** A model of this name, whose file is written first when it is told what to say. */
    open(name: string, options?: ChatModelOptions): ProviderModel {
      const modelPath = pathOf(name);
      if (options) writeChatModel(modelPath, options);
      return createLocalGemmaModelFactory({ modelPath, modelId: MODEL_ID, workerPool })(MODEL_ID);
    },
  };
}

/**
 * Joins the parts of the answer with commas and puts the type in place of a part that isn't text.
 * An answer of one text part comes back as that text, so it can be compared directly.
 */
async function ask(model: ProviderModel, text: string, abortSignal?: AbortSignal): Promise<string> {
  const prompt = [{ role: "user" as const, content: [{ type: "text" as const, text }] }];
  const { content } = await model.doGenerate({ prompt, ...(abortSignal && { abortSignal }) });
  return content.map((part) => (part.type === "text" ? part.text : part.type)).join();
}

it("A model on this machine holds conversations with tools", async () => {
  const { open } = await setUp();
  const call = (city: string) => `<|tool_call>call:get_weather{city:<|"|>${city}<|"|>}<tool_call|>`;
  // The cues lead through three steps: the question holds "umbrella", and the result of each tool
  // call holds the cue of the next reply.
  const model = open("a", {
    replies: [
      { text: "Hello there." },
      { cue: "umbrella", text: `Let me look. ${call("Paris")}` },
      { cue: "Rain over Paris", text: call("Rome") },
      { cue: "Rain over Rome", text: "Take the blue one." },
    ],
  });
  const cities: string[] = [];
  const result = streamText({
    model,
    prompt: "Do I need my umbrella?",
    tools: {
      get_weather: tool({
        inputSchema: jsonSchema<{ city: string }>({
          type: "object",
          properties: { city: { type: "string" } },
        }),
        execute: ({ city }) => {
          cities.push(city);
          return `Rain over ${city}`;
        },
      }),
    },
    stopWhen: isStepCount(5),
  });
  const steps = await result.steps;
  // The second reply is nothing but a tool call, so its text is empty once the markup is gone.
  expect(steps.map(({ text }) => text)).toEqual(["Let me look.", "", "Take the blue one."]);
  expect(cities).toEqual(["Paris", "Rome"]);
  // Both calls are the first of their answer and get the number 1 from `parseGemmaToolCalls`. Two
  // different ids come out only if something tells the answers apart.
  expect(new Set(steps.flatMap(({ toolCalls }) => toolCalls.map(({ toolCallId }) => toolCallId))).size).toBe(
    2,
  );
});

it("A model on this machine answers in JSON where that is wanted", async () => {
  const { open } = await setUp();
  // The question "Where?" lacks the cue, so the JSON reply depends on the wanted format reaching
  // the prompt. "In Paris." would not parse as the object.
  const model = open("a", { replies: [{ text: "In Paris." }, { cue: "schema", text: '{"city": "Paris"}' }] });
  const schema = jsonSchema<{ city: string }>({
    type: "object",
    properties: { city: { type: "string" } },
    required: ["city"],
  });
  const { output } = await generateText({ model, prompt: "Where?", output: Output.object({ schema }) });
  expect(output).toEqual({ city: "Paris" });
});

it("A cancelled answer ends at once, wherever the model is, and leaves it ready for the next one", async () => {
  const { open } = await setUp();
  // An endless reply doesn't finish by itself, so the abort or the token limit has to end it.
  const model = open("a", { replies: [{ text: "On and on and on" }], endless: true });
  const prompt = [{ role: "user" as const, content: [{ type: "text" as const, text: "Say it" }] }];
  // The short question lets the model get to answering soon, while the long one, 18 characters 800
  // times over, gives it 14,400 characters to read first.
  for (const question of ["Say it", "Read all of this. ".repeat(800)]) {
    const controller = new AbortController();
    const answer = ask(model, question, controller.signal);
    setTimeout(() => controller.abort(), 300);
    await expect(answer).rejects.toThrow(
      "LOCAL_GEMMA_RUNTIME_ERROR: LOCAL_GEMMA_ABORTED: generation cancelled",
    );
    // Asked of the same model right after the abort, so a generation that was still running would
    // show here. Three tokens give "On and on", and the limit is reported as "length".
    const cutOff = await model.doGenerate({ prompt, maxOutputTokens: 3 });
    expect(cutOff).toMatchObject({ content: [{ text: "On and on" }], finishReason: { unified: "length" } });
  }
});

it("An answer can be cancelled while the model is busy with another one", async () => {
  const { open } = await setUp();
  const model = open("a", { replies: [{ text: "On and on and on" }], endless: true });
  const first = new AbortController();
  const second = new AbortController();
  // The expectation is attached before anything is aborted, so the later rejection already has a
  // handler and doesn't count as unhandled.
  const longAnswer = expect(ask(model, "Say it", first.signal)).rejects.toThrow("generation cancelled");
  const waiting = ask(model, "Say it", second.signal);
  setTimeout(() => second.abort(), 50);
  // This has to settle while the first answer is still going on, as `first` is aborted only
  // afterwards. If the second call waited for its turn, the test would hang here.
  await expect(waiting).rejects.toThrow(
    "LOCAL_GEMMA_RUNTIME_ERROR: LOCAL_GEMMA_ABORTED: generation cancelled",
  );
  first.abort();
  await longAnswer;
});

it("Files that can't be used are refused, and the model beside them goes on", async () => {
  const { open, pathOf } = await setUp();
  const options = { replies: [{ text: "Hello there." }] };
  const good = open("good", options);
  // Sound files come first, since the next lines spoil them in place. The models returned here are
  // dropped, and the loop below opens the paths again without rewriting them.
  for (const name of ["damaged", "huge"]) open(name, options);
  // Takes 100 bytes off the end, which leaves the description at the start of the file as it was.
  truncateSync(pathOf("damaged"), statSync(pathOf("damaged")).size - 100);
  // Here truncating makes the file longer: it grows to four times the machine's memory, with zeros
  // behind the real content.
  truncateSync(pathOf("huge"), totalmem() * 4);
  // Begins with the right four letters, and question marks fill the rest up to 5000 characters.
  writeFileSync(pathOf("junk"), "GGUF".padEnd(5000, "?"));
  const refusals = [
    ["missing", "LOCAL_GEMMA_INVALID_MODEL: path does not resolve"],
    ["junk", "LOCAL_GEMMA_LOAD_ERROR: model file can't be used"],
    ["damaged", "LOCAL_GEMMA_LOAD_ERROR: Failed to load model"],
    ["huge", "LOCAL_GEMMA_LOAD_ERROR: the model takes"],
  ] as const;
  for (const [name, reason] of refusals) {
    await expect(ask(open(name), "Hello")).rejects.toThrow(`LOCAL_GEMMA_RUNTIME_ERROR: ${reason}`);
    // Asked again after each refusal, to show that a failed load leaves the good model usable.
    await expect(ask(good, "Hello")).resolves.toBe("Hello there.");
  }
  // 40,000 characters are meant to exceed the context, which holds 16,384 tokens at most. The good
  // file itself is not at fault here.
  await expect(ask(good, "Too long. ".repeat(4000))).rejects.toThrow("LOCAL_GEMMA_INPUT_TOO_LARGE");
});

it("A failure comes through the stream, which then ends", async () => {
  const { open } = await setUp();
  // `doStream` itself resolves although the file is missing, and the error arrives as a part. The
  // loop below finishes only if the stream is closed after it.
  const { stream } = await open("missing").doStream({ prompt: [] });
  const parts: unknown[] = [];
  for await (const part of stream) parts.push(part);
  expect(parts).toEqual([{ type: "error", error: expect.any(Error) }]);
});

it("Only the model of the chosen file is offered", () => {
  const offer = createLocalGemmaModelFactory({
    modelPath: "/a",
    modelId: MODEL_ID,
    // There is no pool to be had, so both refusals must come from the choice of the model alone,
    // before any generation.
    workerPool: () => undefined,
  });
  expect(() => offer("gemma-3-1b-it")).toThrow("Unsupported local Gemma model: gemma-3-1b-it");
  expect(() => offer("gemma-4-e4b-it")).toThrow(
    "Local Gemma model gemma-4-e4b-it is not configured for the selected GGUF path (gemma-4-e2b-it)",
  );
});
