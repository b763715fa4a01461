/*
 * Carries out the tasks of a worker: it either disposes of the loaded models or generates one
 * answer. A generation builds the prompt, has `models` provide the model, completes the prompt
 * with it, and then splits the completion into tool calls and text. `models` is shared by all
 * tasks that run in this module, so a dispose task acts on the same models that generations use.
 * Failures are thrown, not returned as results.
 */
import { basename } from "node:path";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { CancellationWatch, isCancelled } from "../../../core/workers/cancellation-watch.ts";
import { estimateTokens } from "../../../libs/estimate-tokens.ts";
import { ChatModels } from "../chat-models/chat-models.ts";
import { validateGemmaModelPath } from "../validate-gemma-model-path.ts";
import { buildGemmaPrompt } from "./build-gemma-prompt.ts";
import { completeWithGemma } from "./complete-with-gemma.ts";
import {
  LOCAL_GEMMA_CONTEXT_TOKENS,
  type LocalGemmaGenerateResult,
  type LocalGemmaGenerateTask,
  type LocalGemmaTask,
  type LocalGemmaTaskResult,
} from "./local-gemma-task.ts";
import { parseGemmaToolCalls, stripGemmaToolMarkup } from "./parse-gemma-tool-calls.ts";

const DELTA_CHARS = 64;

const models = new ChatModels({
  errorPrefix: "LOCAL_GEMMA",
  title: "local Gemma",
  checkFile: async (modelPath) => {
    const check = await validateGemmaModelPath(modelPath);
    // Names the file without its folder, so the message doesn't carry the full path.
    if (!check.ok) throw new Error(`LOCAL_GEMMA_INVALID_MODEL: ${check.error} (${basename(modelPath)})`);
    return { modelId: check.modelId };
  },
});

/** Does what a worker of the "localGemma" pool is asked for. */
export async function runGemmaTask(
  task: LocalGemmaTask,
  taskId: string,
  logger: NamedLogger,
): Promise<LocalGemmaTaskResult> {
  return task.kind === "dispose" ? models.dispose(logger) : generate(task, taskId, logger);
}

async function generate(
  task: LocalGemmaGenerateTask,
  taskId: string,
  logger: NamedLogger,
): Promise<LocalGemmaGenerateResult> {
  const startedAt = performance.now();
  // Checked first, so a task that was cancelled while it waited costs neither a prompt nor a model
  // load.
  if (isCancelled(task.cancelSignal)) {
    throw new Error("LOCAL_GEMMA_ABORTED: generation cancelled before start");
  }
  const prompt = buildGemmaPrompt(task.prompt, task.tools, task.toolChoice, task.responseFormat);
  // `using` disposes of the watch however the function is left, also when loading or completing
  // throws.
  using watch = new CancellationWatch(
    task.cancelSignal,
    new Error("LOCAL_GEMMA_ABORTED: generation cancelled"),
  );
  const { signal } = watch;
  const request = { ...task, contextSize: { max: LOCAL_GEMMA_CONTEXT_TOKENS } };
  // The signal goes to both the loading and the completing, so a cancellation can reach either.
  // The path is taken from the model that was provided, not from the task.
  const { modelPath, completion } = await models.withModel(request, signal, logger, async (model) => ({
    modelPath: model.modelPath,
    completion: await completeWithGemma(model, prompt, task, signal),
  }));
  // Throws on a malformed call, and the whole generation then fails, even if there was readable
  // text beside it.
  const toolCalls = parseGemmaToolCalls(completion.text);
  const text = stripGemmaToolMarkup(completion.text);
  // Calls come before the cut: an answer with one complete call that then hit the token limit is
  // reported as "tool-calls", not as "length".
  const finishReason = toolCalls.length > 0 ? "tool-calls" : completion.isCutOff ? "length" : "stop";
  const durationMs = Math.round(performance.now() - startedAt);
  logger.info("Local Gemma generation complete", {
    taskId,
    modelName: basename(modelPath),
    durationMs,
    textLength: text.length,
    toolCallCount: toolCalls.length,
    finishReason,
  });
  return {
    kind: "generate",
    text,
    finishReason,
    modelPath,
    durationMs,
    textDeltas: completion.textDeltas.length > 0 ? completion.textDeltas : cutIntoDeltas(text),
    toolCalls: toolCalls.map(({ toolCallId, toolName, input }) => ({
      toolCallId,
      toolName,
      input: JSON.stringify(input),
    })),
    usage: { inputTokens: estimateTokens(prompt), outputTokens: estimateTokens(completion.text) },
  };
}

/**
 * Stands in when the completion brought no deltas. `[^]` matches line breaks too, so nothing is
 * lost: 150 characters give pieces of 64, 64 and 22. An empty text has no match and gives an empty
 * list.
 */
function cutIntoDeltas(text: string): string[] {
  return text.match(new RegExp(`[^]{1,${DELTA_CHARS}}`, "g")) ?? [];
}
