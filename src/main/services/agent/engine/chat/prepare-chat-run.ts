import { randomUUID } from "node:crypto";
import type { FilePart, ModelMessage, UserModelMessage } from "ai";
import type { TurnAttachmentResolution } from "../../attachments/resolution/turn-attachment-input.ts";
import {
  buildContextAssemblyReceipt,
  type ContextAssemblyReceipt,
} from "../../memory/context/receipt/build-context-assembly-receipt.ts";
import { estimateMessageTokens } from "../../memory/context/tool-results/estimate-message-tokens.ts";
import type { ContextBudget } from "../../memory/history/budget/context-budget.ts";
import type { ResolvedRunModel } from "../../runs/resolve-run-model.ts";
import type { PlannedCall } from "../steps/plan-model-call.ts";
import type { RunConfig } from "../steps/run-config.ts";
import type { RunState } from "../steps/run-result.ts";
import { assembleConversation } from "./assemble-conversation.ts";
import type { ChatRunnerParts } from "./chat-runner-parts.ts";
import { findLastSourceNumber } from "./earlier-sources.ts";
import { gatherRunNeeds, type RunNeeds } from "./gather-run-needs.ts";
import { type RunContext, readRunContext } from "./read-run-context.ts";
import { encloseQuotes, JOINS_SYSTEM_TEXTS, toAttachedText } from "./reference-texts.ts";
import { planFirstCall, shareRoom } from "./share-room.ts";
import type { StartedChat } from "./started-chat.ts";

export interface PreparedChatRun extends Pick<RunNeeds, "scope">, Pick<RunContext, "collection"> {
  readonly config: RunConfig;
  readonly state: RunState;
}

interface DescribedCall extends PlannedCall {
  readonly question: readonly UserModelMessage[];
  /** Of what was said before, where it had to make room. */
  readonly forgottenTokens: number;
}

/** Gathers all that the answer to a question needs, side by side as far as one thing doesn't need another. */
export async function prepareChatRun(parts: ChatRunnerParts, chat: StartedChat): Promise<PreparedChatRun> {
  const needs = await gatherRunNeeds(parts, chat);
  const question = toQuestion(chat.input.prompt, needs.attachments);
  const room = shareRoom(chat.agent, needs, question);
  const context = await readRunContext(parts, chat, needs, room.memoryBudget);
  const { history, collection } = context;
  const referenceTexts = [collection?.renderedContext ?? ""];
  const messages = assembleConversation({ history: history.messages, referenceTexts, question });
  const lastSourceNumber = findLastSourceNumber(history.messages);
  const config = { ...configure(parts, chat, needs, room), lastSourceNumber };
  const { tools, call } = planFirstCall(config, room, messages);
  const forgottenTokens = countTokens(messages) - countTokens(call.messages);
  const receipt = describeContext(config, needs, room, context, { question, forgottenTokens, ...call });
  return {
    config: { ...config, tools },
    state: begin(config, messages, receipt),
    scope: needs.scope,
    collection,
  };
}

const countTokens = (messages: readonly ModelMessage[]): number =>
  messages.reduce((sum, message) => sum + estimateMessageTokens(message), 0);

function toQuestion(prompt: string, attachments: TurnAttachmentResolution | undefined): UserModelMessage[] {
  const { contextMessages = [], userContentParts } = attachments ?? {};
  const asked = encloseQuotes(prompt);
  const content = userContentParts
    ? [{ type: "text" as const, text: asked }, ...userContentParts.map(toFilePart)]
    : asked;
  const attached = contextMessages.map(({ role, content: text }) => ({
    role,
    content: toAttachedText(text),
  }));
  return [...attached, { role: "user", content }];
}

/** From an address that holds the picture itself: "data:image/png;base64,…". */
function toFilePart({ image }: { readonly image: string }): FilePart {
  const mediaType = image.slice("data:".length, image.indexOf(";"));
  return { type: "file", mediaType, data: image.slice(image.indexOf(",") + 1) };
}

function configure(
  parts: ChatRunnerParts,
  { executionId: runId, input, telemetry, signal: abortSignal, floor }: StartedChat,
  { model, scope, prompt, tools, executionContext }: RunNeeds,
  { allocation }: ContextBudget,
): RunConfig {
  const { agentId, threadId, vaultId } = input;
  const { publisher, expenses, runMode, receiptStore, compensationRunner, readAppState } = parts;
  return {
    runId,
    agentId,
    threadId,
    vaultId,
    runMode,
    versionInfo: publisher.resolveVersionInfo(agentId),
    model: model.model,
    modelInfo: model.modelInfo,
    toolSearchResponsesModel: findResponsesModel(parts, model),
    baseSystemPrompt: prompt.baseSystemPrompt,
    question: input.prompt,
    tools,
    scopeParams: scope.scopeParams,
    budgetConfig: expenses.getRunBudget(model.modelInfo),
    inputBudget: allocation.inputBudget,
    contextWindow: allocation.totalBudget,
    expenses,
    executionContext,
    compensationRunner,
    receiptStore,
    readAppState,
    findRedactingAction: (actionId) => parts.actionRegistry?.findRedactingAction(actionId),
    telemetry,
    abortSignal,
    floor,
    turnInterceptors: [JOINS_SYSTEM_TEXTS],
  };
}

/** OpenAI lets models search for tools only behind the newer of its two interfaces. */
function findResponsesModel({ registry }: ChatRunnerParts, { model, modelInfo }: ResolvedRunModel) {
  if (modelInfo?.provider !== "openai") return undefined;
  const options = { providerId: modelInfo.provider, openaiModelPath: "responses" } as const;
  return registry.getProviderManager().getProvider(model.modelId, options);
}

function describeContext(
  { threadId, vaultId, model, versionInfo }: RunConfig,
  { prompt, scope, attachments }: RunNeeds,
  { allocation, provenance }: ContextBudget,
  { history, collection, retrieval, derived }: RunContext,
  { question, forgottenTokens, toolPlan, estimate }: DescribedCall,
): ContextAssemblyReceipt {
  return buildContextAssemblyReceipt({
    assemblyId: randomUUID(),
    threadId,
    vaultId,
    model: model.modelId,
    ...prompt,
    promptVersion: versionInfo?.promptVersion ?? "",
    tokenBudget: allocation,
    budgetProvenance: provenance,
    historyMessages: history.messages,
    selectedHistoryTokenEstimate: history.selectedTokenEstimate - forgottenTokens,
    totalHistoryMessages: history.totalMessages,
    summaryCheckpoints: history.summaryCheckpoints,
    userMessage: question.at(-1)?.content,
    toolNames: toolPlan.visibleToolNames,
    toolCatalogTokenEstimate: estimate.visibleToolCatalogTokenEstimate,
    scopeAuthority: scope.scopeAuthority,
    retrieval,
    derived,
    blockContext: collection,
    attachment: attachments?.sourceInventoryItem,
  });
}

function begin(
  { tools: { resolvedTools }, baseSystemPrompt: assembledSystem }: RunConfig,
  messages: readonly ModelMessage[],
  contextAssemblyReceipt: ContextAssemblyReceipt,
): RunState {
  return {
    resolvedTools,
    messages,
    assembledSystem,
    contextAssemblyReceipt,
    startedAt: Date.now(),
    currentStep: 0,
    toolCallCount: 0,
    consecutiveToolErrors: 0,
    repeatedToolCallCount: 0,
    accumulatedCost: 0,
    approvalEscalationCount: 0,
    writeActionCount: 0,
    accumulatedUsage: { promptTokens: 0, completionTokens: 0, totalTokens: 0 },
  };
}
