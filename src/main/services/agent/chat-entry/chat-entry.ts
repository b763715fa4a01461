import type { SerializedContext } from "../../../../../shared/agent/error-notification.ts";
import { chosenModelOf } from "../../../../../shared/agent/model-of-conversation.ts";
import type { StreamChatRequest, StreamChatResult } from "../../../../../shared/agent/stream-chat.ts";
import { titleFromPrompt } from "../../../../../shared/agent/title-from-prompt.ts";
import { DEFAULT_AGENT_ID } from "../agents/agent-configuration.ts";
import type { AgentRegistry } from "../agents/agent-registry.ts";
import type { ActiveUserSource } from "../approvals/action-registry-hitl-adapter.ts";
import type { NewThreadRequest } from "../engine/threads/thread-desk.ts";
import type { ThreadManager } from "../memory/threads/thread-manager.ts";
import { findAnswerer } from "../runs/find-answerer.ts";
import { resolveAgentForChatRun } from "../runs/resolve-agent-for-chat-run.ts";
import { validateThreadVaultAuthority } from "../runs/validate-thread-vault-authority.ts";
import { assertStreamProviderRuntimeReady } from "./assert-stream-provider-runtime-ready.ts";
import { describeUser } from "./describe-user.ts";
import { ensureVaultContext, refuseChatInClosedVault } from "./ensure-vault-context.ts";
import { ScopeBridge, type ScopeBridgeParts } from "./scope-bridge.ts";

export interface ChatEntryParts extends ActiveUserSource {
  readonly engine: ScopeBridgeParts["bindings"] & {
    createThread(request: NewThreadRequest): Promise<{ readonly id: string }>;
    deleteThreads(threadIds: readonly string[]): Promise<void>;
    updateThread(change: { readonly threadId: string; readonly model: string }): Promise<unknown>;
    /** Has the message answered in its turn. Gives the id of the answer. */
    submitChat(request: StreamChatRequest, contextMetadata?: SerializedContext): Promise<string>;
  };
  readonly registry: AgentRegistry;
  readonly threads: Pick<ThreadManager, "get" | "updateMetadata">;
}

/** Prepares the messages for the assistant, whoever sends them, and queues them. */
export class ChatEntry {
  readonly #parts: ChatEntryParts;
  readonly #scope: ScopeBridge;

  constructor(parts: ChatEntryParts) {
    this.#parts = parts;
    this.#scope = new ScopeBridge({ bindings: parts.engine, threads: parts.threads });
  }

  async streamChat(given: StreamChatRequest): Promise<StreamChatResult> {
    const { engine } = this.#parts;
    const inVault = await ensureVaultContext(given);
    refuseChatInClosedVault(inVault);
    await this.#checkVault(inVault);
    const request = await this.#scope.resolveProjectScope(inVault);
    const scoped = await this.#chooseModel(request);
    if (scoped.threadId) return this.#submit(scoped, scoped.threadId);
    // Also where it can't be reached now: once it can, no other one gets the question.
    const model = nameModel(scoped);
    const thread = await engine.createThread({
      ...(model && { metadata: { _model: model } }),
      agentId: scoped.agentId,
      vaultId: scoped.vaultId ?? "",
      title: titleFromPrompt(scoped.prompt),
    });
    try {
      return await this.#submit({ ...scoped, threadId: thread.id }, thread.id);
    } catch (error) {
      // Nothing was said in it.
      await engine.deleteThreads([thread.id]);
      throw error;
    }
  }

  /** What was said about one vault doesn't go on with the content of another. */
  async #checkVault({ threadId, vaultId }: StreamChatRequest): Promise<void> {
    const thread = threadId && (await this.#parts.threads.get(threadId));
    if (thread) validateThreadVaultAuthority(thread, { activeVaultId: vaultId });
  }

  /**
   * A message that names another model than the one that would answer has chosen it for the conversation. Fails where the key
   * for whoever answers is locked away.
   */
  async #chooseModel(request: StreamChatRequest): Promise<StreamChatRequest> {
    const { engine, registry, threads } = this.#parts;
    const thread = request.threadId ? await threads.get(request.threadId) : null;
    const conversation = thread?.metadata ?? {};
    const agent = await resolveAgentForChatRun(registry, request.agentId || DEFAULT_AGENT_ID);
    const answerer = agent && findAnswerer(agent, { ...request, conversation });
    if (answerer) await assertStreamProviderRuntimeReady(answerer, registry.getProviderManager());
    const model = nameModel(request);
    // Now, and not when its turn comes: somebody may choose another one in the meantime.
    const usual = agent && conversation._model ? findAnswerer(agent, { conversation }).modelId : undefined;
    if (thread && model && model !== usual) {
      await engine.updateThread({ threadId: thread.id, model });
    }
    return { ...request, modelId: request.modelId || chosenModelOf(conversation) };
  }

  async #submit(request: StreamChatRequest, threadId: string): Promise<StreamChatResult> {
    const locked = await this.#scope.enforceScopeLock(request);
    const executionId = await this.#parts.engine.submitChat(locked, await describeUser(this.#parts));
    return { executionId, threadId };
  }
}

function nameModel({ modelId, providerId }: StreamChatRequest): string | undefined {
  const isQualified = !modelId || !providerId || modelId.startsWith(`${providerId}/`);
  return isQualified ? modelId : `${providerId}/${modelId}`;
}
