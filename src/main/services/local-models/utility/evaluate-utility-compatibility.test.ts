/*
 * Checks the verdict on made-up metadata, the bounds drawn from a request, and the check of a file
 * on disk. The first two tests call the evaluation directly with the small metadata built by
 * model(). The last one writes model files to a temporary folder, so that the reading of metadata
 * and the verdict on it are tested together.
 */
import { join } from "node:path";
import { expect, it } from "vitest";
import { writeChatModel } from "../../../../../tests/support/tiny-models/write-chat-model.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import type { GgufMetadata } from "../gguf/read-gguf-metadata.ts";
import { evaluateUtilityCompatibility } from "./evaluate-utility-compatibility.ts";
import { inspectUtilityModelFile } from "./inspect-utility-model-file.ts";
import type { LocalUtilityRequest } from "./utility-request.ts";

const CHAT_ML = "<|im_start|>{{ role }}<|im_end|>";

const request: LocalUtilityRequest = {
  taskKind: "summarize",
  input: { text: "Some text", contentType: "plain_text" },
  output: { kind: "text" },
};

/**
 * The details come last and so can replace the defaults, as the rows with contextLength 0 or a
 * chat template do.
 */
function model(architecture: string, details: Partial<GgufMetadata> = {}): GgufMetadata {
  return { modelPath: "/m.gguf", architecture, contextLength: 32_768, raw: {}, ...details };
}

// A row holds the metadata, the two families expected and the error codes in order. "Gemma 4 E2B"
// counts as gemma4, but "gemma-4b" as plain gemma. The phi3 row has no chat template and still
// expects no template fault, since only utility-capable families are asked for one.
it.each([
  [model("gemma4"), "gemma4", undefined, ["server-runtime-required"]],
  [model("x", { modelName: "Gemma 4 E2B" }), "gemma4", undefined, ["server-runtime-required"]],
  [model("x", { modelName: "gemma-4b" }), "gemma", undefined, ["unsupported-model-family"]],
  [
    model("llama", { modelName: "Ministral 3B", chatTemplate: "[INST]" }),
    "ministral",
    "mistral-instruct",
    [],
  ],
  [model("mistral3", { chatTemplate: "[INST]" }), "mistral3", "mistral-instruct", []],
  [model("llama", { modelName: "Mistral", chatTemplate: "[INST]" }), "mistral", "mistral-instruct", []],
  [model("qwen35", { chatTemplate: CHAT_ML }), "qwen35", "qwen-im", []],
  [model("qwen3", { chatTemplate: `${CHAT_ML} like llama` }), "qwen3", "qwen-im", []],
  [model("qwen2", { chatTemplate: "{{ x }}" }), "qwen", undefined, ["unsupported-template"]],
  [model("qwen2"), "qwen", undefined, ["missing-chat-template"]],
  [model("llama"), "llama", undefined, ["server-runtime-required"]],
  [
    model("phi3", { contextLength: 0 }),
    "unknown",
    undefined,
    ["unknown-architecture", "missing-context-length"],
  ],
])("Each model is known by what its file says (%#)", (metadata, modelFamily, promptFamily, faults) => {
  const result = evaluateUtilityCompatibility(request, metadata);
  const codes = result.diagnostics.map(({ code }) => code);
  const isUsable = faults.length === 0;
  expect(result).toMatchObject({ modelFamily, state: isUsable ? "experimental" : "unsupported" });
  expect(result.promptFamily).toBe(promptFamily);
  // This works on the first code alone because the fault of the family is listed before other
  // faults.
  expect(result.serverRuntimeRecommended).toBe(faults[0] === "server-runtime-required");
  // A usable model still has one diagnostic, a warning in place of errors.
  expect(codes).toEqual(isUsable ? ["experimental-model-family"] : faults);
});

it("All that speaks against a request is told at once, and no request widens the bounds", () => {
  const qwen = model("qwen3", { chatTemplate: CHAT_ML, contextLength: 2048 });
  // The estimate given here is used instead of one made from the text: 1800 + 512 = 2312, which is
  // more than 2048. The 512 is the bound of the task, as the wanted 1e9 is cut down to it.
  const { diagnostics, resourcePolicy } = evaluateUtilityCompatibility(
    {
      taskKind: "summarize",
      input: { text: "x".repeat(101), contentType: "plain_text", estimatedTokens: 1800 },
      output: { kind: "enum", labels: [] },
      resourceLimits: { maxInputChars: 100, maxContextTokens: 1e9, maxOutputTokens: 1e9, timeoutMs: 1e9 },
    },
    qwen,
    { maxQueueDepth: 3 },
  );
  expect(diagnostics.map(({ message }) => message)).toEqual([
    "summarize does not support enum output",
    "Input has 101 characters; limit is 100",
    "Estimated 1800 input tokens plus 512 output tokens exceeds 2048 token context bound",
    "Enum output requires at least one label",
  ]);
  // Only the 100 comes from the request. The context bound is the model's own 2048, and the queue
  // depth is passed through from the options.
  expect(resourcePolicy).toEqual({
    maxInputChars: 100,
    maxContextTokens: 2048,
    maxOutputTokens: 512,
    timeoutMs: 120_000,
    allowParallel: false,
    maxQueueDepth: 3,
  });
});

it("A file can be picked only when its model can be used", async () => {
  const folder = tempFolder();
  const write = (family: "qwen3" | "gemma4") => {
    const path = join(folder, `${family}.gguf`);
    writeChatModel(path, { family, replies: [{ text: "Yes." }] });
    return path;
  };
  const path = write("qwen3");
  expect(await inspectUtilityModelFile(path)).toMatchObject({ ok: true, realpath: path });
  // The metadata is there although the file is refused, because it was read before the verdict.
  expect(await inspectUtilityModelFile(write("gemma4"))).toMatchObject({
    ok: false,
    metadata: { architecture: "gemma4" },
    error: expect.stringMatching(/^Gemma 4 GGUFs are not supported/),
  });
  // No metadata is expected here: the inspection itself fails, before there is any.
  expect(await inspectUtilityModelFile(folder)).toEqual({ ok: false, error: "not a regular file" });
});
