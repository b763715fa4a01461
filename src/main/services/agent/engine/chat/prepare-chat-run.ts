import { randomUUID } from "node:crypto";
import type { FilePart, ModelMessage, UserModelMessage } from "ai";
import type { ResolvedAgent } from "../../agents/resolved-agent.ts";
import type { TurnAttachmentResolution } from "../../attachments/resolution/turn-attachment-input.ts";
import { DEFAULT_RUN_BUDGET } from "../../budgets/budget-config.ts";
import type { KestruneBusIntegration } from "../../events/kestrune-bus-integration.ts";
import { buildContextAssemblyReceipt } from "../../memory/context/receipt/build-context-assembly-receipt.ts";
import type { BlockContextSlotInput } from "../../memory/context/receipt/slot-input.ts";
import { estimateMessageTokens } from "../../memory/context/tool-results/estimate-message-tokens.ts";
import { computeContextBudget } from "../../memory/history/budget/compute-context-budget.ts";
import type { ContextBudget } from "../../memory/history/budget/context-budget.ts";
import { estimateTokens } from "../../memory/history/estimate-tokens.ts";
import type { MessagePosition } from "../../memory/history/message-position.ts";
import type { ResolvedRunModel } from "../../runs/resolve-run-model.ts";
import type { RunTools } from "../../tools/run-tools.ts";
import type { RunConfig } from "../steps/run-config.ts";
import type { RunState } from "../steps/run-result.ts";
import { estimateCallPrompt } from "../steps/tool-search/estimate-call-prompt.ts";
import { assembleConversation } from "./assemble-conversation.ts";
import type { ChatJobInput } from "./chat-job-input.ts";
import type { ChatRunnerParts } from "./chat-runner-parts.ts";
import { composeRunPrompt } from "./compose-run-prompt.ts";
import { countContext } from "./count-context.ts";
import { hydrateCollectionForReceipt } from "./hydrate-collection-for-receipt.ts";
import { hydrateRunHistory } from "./hydrate-run-history.ts";
import { narrowScopeOfTools } from "./narrow-scope-of-tools.ts";
import { prepareLiveAttachmentContextForRun } from "./prepare-live-attachment-context.ts";
import { prepareRunModel } from "./prepare-run-model.ts";
import { JOINS_SYSTEM_TEXTS } from "./reference-texts.ts";
import {
  type RuntimeScopeAuthority,
  resolveRuntimeScopeAuthority,
} from "./resolve-runtime-scope-authority.ts";
import { buildBridgedToolsForRun } from "./run-toolbox.ts";

export interface StartedChat {
  readonly executionId: string;
  readonly input: ChatJobInput;
  readonly agent: ResolvedAgent;
  /** Where the question stands in its conversation, if it could be written. */
  readonly question: MessagePosition | undefined;
  readonly telemetry: KestruneBusIntegration;
  readonly signal: AbortSignal;
}

export interface PreparedChatRun {
  readonly config: RunConfig;
  readonly state: RunState;
  readonly scope: RuntimeScopeAuthority;
  readonly collection: BlockContextSlotInput | undefined;
}

const LARGEST_SHARE_OF_TOOLS = 1 / 3;

/** Gathers all that the answer to a question needs, side by side as far as one thing doesn't need another. */
export async function prepareChatRun(parts: ChatRunnerParts, chat: StartedChat): Promise<PreparedChatRun> {
  const { executionId, input, agent, question, telemetry, signal } = chat;
  const { threadId, vaultId, agentId, prompt } = input;
  const { publisher, expenses, runMode, receiptStore, compensationRunner, readAppState } = parts;
  const run = { executionId, agentId, threadId, vaultId };

  const [model, scope] = await Promise.all([
    prepareRunModel(parts.registry, agent, input),
    resolveRuntimeScopeAuthority({ ...run, requestedScopeParams: input.scopeParams }, parts.threads),
  ]);
  const { scopeParams, datastoreScope, scopeAuthority } = scope;
  const [attachments, composed, { tools, executionContext }] = await Promise.all([
    prepareLiveAttachmentContextForRun(
      {
        ...{ ...run, scopeAuthority, effectiveScopeParams: scopeParams },
        ...{ attachmentRefs: input.attachmentRefs ?? [], projectId: scopeParams.projectId?.toString() },
        modelFileCapabilities: model.modelInfo?.fileCapabilities,
      },
      parts,
    ),
    composeRunPrompt({ ...run, agent, scopeParams, datastoreScope, userQuery: prompt }, parts),
    buildBridgedToolsForRun(parts, {
      ...{ agent, model, runVaultId: vaultId, runExecutionId: executionId },
      datastoreScope: narrowScopeOfTools({ ...scope, vaultId, threadId }, parts.database),
    }),
  ]);
  const asked = toQuestion(prompt, attachments);
  const toolCatalog = measureTools(tools);
  const { inputBudget } = shareBudget(agent, model, {}).allocation;
  const { allocation, memoryBudget, provenance } = shareBudget(agent, model, {
    systemPromptTokens: estimateTokens(composed.baseSystemPrompt),
    currentUserMessageTokens: asked.reduce((sum, message) => sum + estimateMessageTokens(message), 0),
    // Tools that can be searched for leave room for what was said before.
    toolCatalogTokens: toolCatalog.isSearchable
      ? Math.min(toolCatalog.tokenEstimate, Math.floor(inputBudget * LARGEST_SHARE_OF_TOOLS))
      : toolCatalog.tokenEstimate,
  });
  const reading = { ...run, effectiveScopeParams: scopeParams, scopeAuthority, prompt };
  const [history, collection, counted] = await Promise.all([
    hydrateRunHistory({ threadId, question, memoryBudget, agentId, model, signal }, parts),
    hydrateCollectionForReceipt(
      // What is found about a question is only counted, so that its room is free.
      { ...reading, datastoreScope, collectionBudget: memoryBudget.retrievalBudget },
      parts,
    ),
    countContext({ ...reading, ...memoryBudget }, parts),
  ]);
  const { promptVersion, ...versions } = publisher.resolveVersionInfo(agentId);
  const contextAssemblyReceipt = buildContextAssemblyReceipt({
    ...{
      ...composed,
      ...counted,
      assemblyId: randomUUID(),
      threadId,
      vaultId,
      promptVersion,
      scopeAuthority,
    },
    ...{ model: model.model.modelId, tokenBudget: allocation, budgetProvenance: provenance },
    ...{ historyMessages: history.messages, selectedHistoryTokenEstimate: history.selectedTokenEstimate },
    ...{ totalHistoryMessages: history.totalMessages, summaryCheckpoints: history.summaryCheckpoints },
    ...{ userMessage: asked.at(-1)?.content, toolNames: toolCatalog.names },
    ...{ toolCatalogTokenEstimate: toolCatalog.tokenEstimate, blockContext: collection },
    attachment: attachments?.sourceInventoryItem,
  });
  const messages = assembleConversation({
    history: history.messages,
    referenceTexts: [collection?.renderedContext ?? ""],
    question: asked,
  });
  const { baseSystemPrompt } = composed;
  return {
    config: {
      ...{ runId: executionId, agentId, threadId, vaultId, runMode, scopeParams, baseSystemPrompt, tools },
      ...{ model: model.model, modelInfo: model.modelInfo },
      toolSearchResponsesModel: findResponsesModel(parts, model),
      ...{ budgetConfig: DEFAULT_RUN_BUDGET, inputBudget: allocation.inputBudget, expenses, telemetry },
      ...{ abortSignal: signal, executionContext, compensationRunner, receiptStore, readAppState },
      ...{ versionInfo: { promptVersion, ...versions }, turnInterceptors: [JOINS_SYSTEM_TEXTS] },
    },
    state: beginRun(tools, messages, baseSystemPrompt, contextAssemblyReceipt),
    ...{ scope, collection },
  };
}

/** Attached texts weigh as much as what the user says, and no more. */
function toQuestion(prompt: string, attachments: TurnAttachmentResolution | undefined): UserModelMessage[] {
  const { contextMessages = [], userContentParts } = attachments ?? {};
  const content = userContentParts
    ? [{ type: "text" as const, text: prompt }, ...userContentParts.map(toFilePart)]
    : prompt;
  return [...contextMessages, { role: "user", content }];
}

/** From an address that holds the picture itself: "data:image/png;base64,…". */
function toFilePart({ image }: { readonly image: string }): FilePart {
  const mediaType = image.slice("data:".length, image.indexOf(";"));
  return { type: "file", mediaType, data: image.slice(image.indexOf(",") + 1) };
}

function measureTools(tools: RunTools) {
  const plan = tools.compilePlan();
  const { visibleToolCatalogTokenEstimate } = estimateCallPrompt({ system: "", messages: [] }, plan);
  return {
    names: plan.visibleToolNames,
    tokenEstimate: visibleToolCatalogTokenEstimate,
    isSearchable: plan.strategy !== "all-eager",
  };
}

function shareBudget(
  { config }: ResolvedAgent,
  { model, modelInfo, modelInfoSource: metadataSource, providerId }: ResolvedRunModel,
  runNeeds: NonNullable<Parameters<typeof computeContextBudget>[0]["runNeeds"]>,
): ContextBudget {
  return computeContextBudget({
    ...{ modelId: model.modelId, providerId, metadataSource, runNeeds, model: modelInfo ?? null },
    ...{ agentContextWindow: config.contextWindow, memoryConfig: config.memoryConfig },
  });
}

/** OpenAI lets models search for tools only behind the newer of its two interfaces. */
function findResponsesModel({ registry }: ChatRunnerParts, { model, modelInfo }: ResolvedRunModel) {
  if (modelInfo?.provider !== "openai") return undefined;
  const providerId = modelInfo.provider;
  return registry
    .getProviderManager()
    .getProvider(model.modelId, { providerId, openaiModelPath: "responses" });
}

function beginRun(
  { resolvedTools }: RunTools,
  messages: readonly ModelMessage[],
  assembledSystem: string,
  contextAssemblyReceipt: RunState["contextAssemblyReceipt"],
): RunState {
  return {
    ...{ resolvedTools, messages, assembledSystem, contextAssemblyReceipt, startedAt: Date.now() },
    ...{ currentStep: 0, toolCallCount: 0, consecutiveToolErrors: 0, repeatedToolCallCount: 0 },
    ...{ accumulatedCost: 0, approvalEscalationCount: 0, writeActionCount: 0 },
    accumulatedUsage: { promptTokens: 0, completionTokens: 0, totalTokens: 0 },
  };
}
