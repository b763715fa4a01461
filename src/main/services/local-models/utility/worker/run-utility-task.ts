/*
 * Answers utility prompts inside a worker thread with a model that is loaded there. A task either
 * disposes of the loaded models or generates text; both go through one holder shared by the whole
 * module, which is how a model can outlive a single task. Generating checks for cancellation,
 * obtains the model, checks that the prompt fits, and then runs one chat session that is disposed
 * of at the end. The result carries the text along with timings, estimated token usage and the
 * reason for stopping.
 */
import { basename } from "node:path";
import type { ChatWrapper, LLamaChatPromptOptions } from "node-llama-cpp";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { CancellationWatch, isCancelled } from "../../../../core/workers/cancellation-watch.ts";
import { estimateTokens } from "../../../../libs/estimate-tokens.ts";
import { ChatModels, type LoadedChatModel } from "../../chat-models/chat-models.ts";
import {
  INPUT_TOO_LARGE,
  type UtilityGenerateResult,
  type UtilityGenerateTask,
  type UtilityTask,
  type UtilityTaskResult,
} from "./utility-task.ts";

const SYSTEM_PROMPT = [
  "You are a bounded local utility model inside Kestrune.",
  "Complete only the requested classification, extraction, summarization, translation, label, route, title, or metadata task.",
  "Return only the requested output shape. Do not include markdown, explanations, hidden reasoning, or extra text.",
].join(" ");

/** The most of a context that a prompt may fill. From there on, the engine forgets how the prompt began. */
const MOST_OF_CONTEXT = 0.9;
/** What the markup around the turns takes up at most. */
const MARKUP_TOKENS = 32;

const FINISH_REASONS: Readonly<Record<string, UtilityGenerateResult["finishReason"]>> = {
  maxTokens: "length",
  abort: "other",
  error: "error",
};

const models = new ChatModels({ errorPrefix: "LOCAL_UTILITY", title: "local utility" });

/** Does what a worker of the "localUtility" pool is asked for. */
export async function runUtilityTask(
  task: UtilityTask,
  taskId: string,
  logger: NamedLogger,
): Promise<UtilityTaskResult> {
  return task.kind === "dispose" ? models.dispose(logger) : generateWithUtilityModel(task, taskId, logger);
}

async function generateWithUtilityModel(
  task: UtilityGenerateTask,
  taskId: string,
  logger: NamedLogger,
): Promise<UtilityGenerateResult> {
  const startedAt = performance.now();
  // Checked before the model is obtained, so that a task cancelled while it waited doesn't cause a
  // load.
  if (isCancelled(task.cancelSignal)) {
    throw new Error("LOCAL_UTILITY_ABORTED: generation cancelled before start");
  }
  // Released on leaving the function, also when something below throws.
  using watch = new CancellationWatch(
    task.cancelSignal,
    new Error("LOCAL_UTILITY_ABORTED: generation cancelled"),
  );
  const { signal } = watch;
  // The context size sits within params in the task, but the holder of the models expects it at
  // the top.
  const request = { ...task, contextSize: task.params.contextSize };
  // The question is asked within the callback, while the model is in use. The model is handed out
  // along with the answer for its path and load figures.
  const { model, answer } = await models.withModel(request, signal, logger, async (loaded) => ({
    model: loaded,
    answer: await ask(loaded, task, signal),
  }));
  // Includes the loading of the model, if this task caused it.
  const durationMs = Math.round(performance.now() - startedAt);
  const { responseText: text, stopReason } = answer;
  // Other reasons, such as the model ending its turn, count as a normal "stop".
  const finishReason = FINISH_REASONS[stopReason] ?? "stop";
  const modelName = basename(model.modelPath);
  logger.info("Local utility generation complete", {
    taskId,
    modelName,
    durationMs,
    textLength: text.length,
    finishReason,
  });
  // Usage is an estimate from the texts, and the input leaves out the system prompt.
  return {
    kind: "generate",
    text,
    finishReason,
    durationMs,
    modelPath: model.modelPath,
    usage: { inputTokens: estimateTokens(task.prompt), outputTokens: estimateTokens(text) },
    loadDurationMs: model.loadDurationMs,
    rssBytes: model.rssBytes,
  };
}

/** Each question is a conversation of its own. */
async function ask({ model, context }: LoadedChatModel, task: UtilityGenerateTask, signal: AbortSignal) {
  const { maxOutputTokens, temperature, topP, topK, seed, stopSequences } = task.params;
  const promptTokens = model.tokenize(SYSTEM_PROMPT + task.prompt).length + MARKUP_TOKENS;
  // With a context of 4096, 3686 tokens still pass and 3687 don't. At 3686 there is room for 410
  // more, so a limit of 512 output tokens shrinks to 410 below.
  if (promptTokens > context.contextSize * MOST_OF_CONTEXT) {
    throw new Error(
      `${INPUT_TOO_LARGE}: ${promptTokens} tokens don't fit a context of ${context.contextSize}`,
    );
  }
  const { LlamaChatSession } = await import("node-llama-cpp");
  const chatWrapper = await createChatWrapper(task);
  const session = new LlamaChatSession({
    contextSequence: context.getSequence(),
    systemPrompt: SYSTEM_PROMPT,
    ...(chatWrapper && { chatWrapper }),
  });
  try {
    // On cancelling, an answer that has already begun is returned as far as it got, with the stop
    // reason "abort", instead of throwing. Optional settings are left out when undefined, so the
    // library's defaults apply.
    const options: LLamaChatPromptOptions = {
      maxTokens: Math.min(maxOutputTokens, context.contextSize - promptTokens),
      temperature,
      ...(topP !== undefined && { topP }),
      ...(topK !== undefined && { topK }),
      ...(seed !== undefined && { seed }),
      ...(stopSequences && { customStopTriggers: [...stopSequences] }),
      signal,
      stopOnAbortSignal: true,
    };
    // Awaited here, since otherwise the session would be disposed of while it still generates.
    return await session.promptWithMeta(task.prompt, options);
  } finally {
    // The context stays loaded for later questions, so its sequence has to be given back, or the
    // next getSequence could find none left.
    session.dispose({ disposeSequence: true });
  }
}

/** Without one, the chat template of the model file holds. */
async function createChatWrapper({
  promptFamily,
  modelFamily,
}: UtilityGenerateTask): Promise<ChatWrapper | undefined> {
  if (!promptFamily) return undefined;
  const { QwenChatWrapper, MistralChatWrapper } = await import("node-llama-cpp");
  const isQwen = promptFamily === "qwen-im";
  if (!(isQwen ? QwenChatWrapper : MistralChatWrapper)) {
    throw new Error(`LOCAL_UTILITY_UNSUPPORTED_TEMPLATE: ${promptFamily} chat wrapper unavailable`);
  }
  // Prompt families other than "qwen-im" get the Mistral format.
  if (!isQwen) return new MistralChatWrapper();
  const variation = modelFamily === "qwen35" ? "3.5" : "3";
  // Thoughts are discouraged because the reply should hold just the requested output, and they
  // would use up its few tokens.
  return new QwenChatWrapper({ variation, thoughts: "discourage" });
}
