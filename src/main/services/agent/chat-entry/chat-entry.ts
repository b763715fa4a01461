import type { SerializedContext } from "../../../../../shared/agent/error-notification.ts";
import type { StreamChatRequest, StreamChatResult } from "../../../../../shared/agent/stream-chat.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActiveUserSource } from "../approvals/action-registry-hitl-adapter.ts";
import { serializeContext } from "../jobs/serialize-context.ts";
import type { ThreadManager } from "../memory/threads/thread-manager.ts";
import type { ProviderManager } from "../providers/provider-manager.ts";
import { assertStreamProviderRuntimeReady } from "./assert-stream-provider-runtime-ready.ts";
import { ensureVaultContext } from "./ensure-vault-context.ts";
import { ScopeBridge, type ScopeBridgeParts } from "./scope-bridge.ts";

export interface ChatEntryParts extends ActiveUserSource {
  readonly engine: ScopeBridgeParts["bindings"] & {
    getProviderManager(): ProviderManager;
    createThread(
      title: string | undefined,
      metadata: Readonly<Record<string, unknown>> | undefined,
      agentId: string | undefined,
      vaultId: string | undefined,
    ): Promise<{ readonly id: string }>;
    /** Has the message answered in its turn. Gives the id of the answer. */
    submitChat(request: StreamChatRequest, contextMetadata?: SerializedContext): Promise<string>;
  };
  readonly threads: Pick<ThreadManager, "get" | "updateMetadata" | "deleteWithContent">;
}

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.agent-subsystem");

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
    const thread = await engine.createThread(undefined, undefined, scoped.agentId, scoped.vaultId);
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
    const executionId = await this.#parts.engine.submitChat(locked, await this.#describeUser());
    return { executionId, threadId };
  }

  /** Who is asked when the answer fails for want of a key, for example. */
  async #describeUser(): Promise<SerializedContext | undefined> {
    try {
      const user = await this.#parts.contextService.getActiveUserContext();
      return user && serializeContext(user);
    } catch (error) {
      logger.error("Failed to get active user context", { error: messageOf(error) });
      return undefined;
    }
  }
}
