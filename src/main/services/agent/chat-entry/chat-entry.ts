import type { SerializedContext } from "../../../../../shared/agent/error-notification.ts";
import type { StreamChatRequest, StreamChatResult } from "../../../../../shared/agent/stream-chat.ts";
import type { ActiveUserSource } from "../approvals/action-registry-hitl-adapter.ts";
import type { NewThreadRequest } from "../engine/threads/thread-desk.ts";
import type { ThreadManager } from "../memory/threads/thread-manager.ts";
import type { ProviderManager } from "../providers/provider-manager.ts";
import { assertStreamProviderRuntimeReady } from "./assert-stream-provider-runtime-ready.ts";
import { describeUser } from "./describe-user.ts";
import { ensureVaultContext } from "./ensure-vault-context.ts";
import { ScopeBridge, type ScopeBridgeParts } from "./scope-bridge.ts";

export interface ChatEntryParts extends ActiveUserSource {
  readonly engine: ScopeBridgeParts["bindings"] & {
    getProviderManager(): ProviderManager;
    createThread(request: NewThreadRequest): Promise<{ readonly id: string }>;
    /** Has the message answered in its turn. Gives the id of the answer. */
    submitChat(request: StreamChatRequest, contextMetadata?: SerializedContext): Promise<string>;
  };
  readonly threads: Pick<ThreadManager, "get" | "updateMetadata" | "deleteWithContent">;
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
    const { engine, threads } = this.#parts;
    const request = await ensureVaultContext(given);
    await assertStreamProviderRuntimeReady(request, engine.getProviderManager());
    const scoped = await this.#scope.resolveProjectScope(request);
    if (scoped.threadId) return this.#submit(scoped, scoped.threadId);
    const thread = await engine.createThread({ agentId: scoped.agentId, vaultId: scoped.vaultId ?? "" });
    try {
      return await this.#submit({ ...scoped, threadId: thread.id }, thread.id);
    } catch (error) {
      // Nothing was said in it.
      await threads.deleteWithContent(thread.id);
      throw error;
    }
  }

  async #submit(request: StreamChatRequest, threadId: string): Promise<StreamChatResult> {
    const locked = await this.#scope.enforceScopeLock(request);
    const executionId = await this.#parts.engine.submitChat(locked, await describeUser(this.#parts));
    return { executionId, threadId };
  }
}
