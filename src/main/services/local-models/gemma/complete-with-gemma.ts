import type { LlamaContextSequence, Token } from "node-llama-cpp";
import type { LoadedChatModel } from "../chat-models/chat-models.ts";
import type { LocalGemmaGenerateTask } from "./local-gemma-task.ts";

export interface GemmaCompletion {
  /** As the model wrote it. */
  readonly text: string;
  readonly textDeltas: readonly string[];
  readonly isCutOff: boolean;
}

/** Too short an answer helps nobody. */
const LEAST_ANSWER_TOKENS = 128;

// The engine can't be interrupted while it reads a portion.
const PORTION_MS = 500;
const LEAST_PORTION_TOKENS = 64;
const MOST_PORTION_TOKENS = 512;

/** Has the model go on with a text. A cancelled one ends early, and leaves the model as it was. */
export async function completeWithGemma(
  { model, context }: LoadedChatModel,
  prompt: string,
  { params, tools = [], responseFormat }: LocalGemmaGenerateTask,
  signal: AbortSignal,
): Promise<GemmaCompletion> {
  const { maxOutputTokens, temperature, topP, topK, seed, stopSequences } = params;
  // A model that has tools must stay free to call one instead.
  const isJsonOnly = responseFormat?.type === "json" && tools.length === 0;
  const { LlamaCompletion } = await import("node-llama-cpp");
  const tokens = model.tokenize(prompt, true);
  const room = context.contextSize - tokens.length;
  if (room < LEAST_ANSWER_TOKENS) {
    throw new Error(
      `LOCAL_GEMMA_INPUT_TOO_LARGE: ${tokens.length} tokens leave no room for an answer in a context of ${context.contextSize}`,
    );
  }
  const contextSequence = context.getSequence();
  using completion = new LlamaCompletion({ contextSequence, autoDisposeSequence: true });
  await readAhead(contextSequence, tokens, signal);
  if (signal.aborted) return { text: "", textDeltas: [], isCutOff: true };
  const { bos, shouldPrependBosToken } = model.tokens;
  // The engine adds the first token itself, and two of them spoil the answer.
  const input = shouldPrependBosToken && tokens[0] === bos ? tokens.slice(1) : tokens;
  const textDeltas: string[] = [];
  const { response, metadata } = await completion.generateCompletionWithMeta(input, {
    maxTokens: Math.min(maxOutputTokens ?? room, room),
    ...(temperature !== undefined && { temperature }),
    ...(topP !== undefined && { topP }),
    ...(topK !== undefined && { topK }),
    ...(seed !== undefined && { seed }),
    ...(isJsonOnly && { grammar: await model.llama.getGrammarFor("json") }),
    ...(stopSequences?.length && { customStopTriggers: stopSequences }),
    // Ids and quotes must come out as they are, however often they repeat.
    repeatPenalty: false,
    // Otherwise the engine forgets how a long prompt began.
    contextShiftSize: 1,
    onTextChunk: (text) => void textDeltas.push(text),
    signal,
    stopOnAbortSignal: true,
  });
  return { text: response, textDeltas, isCutOff: metadata.stopReason === "maxTokens" };
}

/** Reads all but the last token, in portions: a cancelled task then lets go of the engine soon. */
async function readAhead(
  sequence: LlamaContextSequence,
  tokens: readonly Token[],
  signal: AbortSignal,
): Promise<void> {
  let size = LEAST_PORTION_TOKENS;
  for (let at = 0; at < tokens.length - 1 && !signal.aborted; ) {
    const portion = tokens.slice(at, Math.min(at + size, tokens.length - 1));
    const startedAt = performance.now();
    await sequence.evaluateWithoutGeneratingNewTokens(portion);
    at += portion.length;
    const tokensInTime = (size * PORTION_MS) / (performance.now() - startedAt);
    size = Math.min(Math.max(Math.round(tokensInTime), LEAST_PORTION_TOKENS), MOST_PORTION_TOKENS);
  }
}
