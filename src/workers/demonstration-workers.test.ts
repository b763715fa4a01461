/*
 * Runs the demonstration workers directly in the test's own thread and checks the data they
 * return. Each test builds a payload around its task and calls the worker's default export with
 * it. The expected numbers pin down how the simulated results are derived from the input.
 */
import { expect, it } from "vitest";
import type { WorkerPoolPayload } from "../main/core/workers/worker-payload.ts";
import { WorkerPayloadFactory } from "../main/core/workers/worker-payload-factory.ts";
import type { WorkerResultEnvelope } from "../main/core/workers/worker-result.ts";
import dbWriteWorker from "./db-write-worker.ts";
import llmWorker from "./llm-worker.ts";
import parseWorker from "./parse-worker.ts";
import pluginWorker from "./plugin-worker.ts";

/**
 * The task data is all that a test chooses; the rest of the payload, such as the actor
 * "test-user", comes from the factory.
 */
function run<Data>(
  worker: (payload: WorkerPoolPayload<Data>) => Promise<WorkerResultEnvelope>,
  data: Data,
): Promise<WorkerResultEnvelope> {
  return worker(WorkerPayloadFactory.createForTest("demonstration", data));
}

it("writes records", async () => {
  const records = ["a", "b"];
  await expect(run(dbWriteWorker, { operation: "insert", table: "block", records })).resolves.toMatchObject({
    data: {
      affectedRows: 2,
      insertedIds: [expect.stringMatching(/^mock-id-\d+-0$/), expect.stringMatching(/^mock-id-\d+-1$/)],
      operation: "insert",
    },
    _workerLogs: [
      { message: "Database write task received", attributes: { recordCount: 2, actorId: "test-user" } },
    ],
  });
  // An update counts its rows as well but must report no ids.
  const updated = await run(dbWriteWorker, { operation: "update", table: "block", records });
  expect(updated.data).toEqual({ affectedRows: 2, operation: "update" });
  await expect(run(dbWriteWorker, { operation: "merge", table: "block", records })).rejects.toThrow(
    "Unknown operation: merge",
  );
});

// The completion takes the whole token limit, or 50 if no params are given.
it.each([
  [{ maxTokens: 20 }, 20],
  [undefined, 50],
])("counts the tokens of a model's answer with %o", async (params, completionTokens) => {
  // The prompt's 10 characters count as 3 tokens, so the totals are 23 and 53.
  const { data } = await run(llmWorker, { model: "m", prompt: "0123456789", params });
  expect(data).toMatchObject({
    text: '[Mock LLM Response] This is a stub response for prompt: "0123456789..."',
    usage: { promptTokens: 3, completionTokens, totalTokens: 3 + completionTokens },
  });
});

it("parses, and describes the text only when asked to", async () => {
  const task = { content: "# Notes", format: "markdown" };
  // The exact comparison shows that no metadata comes unasked. The 7 characters count as 2 tokens.
  expect((await run(parseWorker, task)).data).toEqual({ content: "# Notes", tokenCount: 2 });
  expect((await run(parseWorker, { ...task, options: { extractMetadata: true } })).data).toMatchObject({
    metadata: { format: "markdown", length: 7 },
  });
});

it("names a plugin's output after its sources", async () => {
  // The second source ends in a slash and so has no file name, which is why its result is called
  // "output".
  const task = {
    pluginId: "p",
    pluginType: "import",
    sourceFiles: ["/in/a.txt", "/in/"],
    outputPath: "/out",
  };
  expect((await run(pluginWorker, task)).data).toEqual({
    processedCount: 2,
    outputFiles: ["/out/a.txt.processed", "/out/output.processed"],
  });
});
