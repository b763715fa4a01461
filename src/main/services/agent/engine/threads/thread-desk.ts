import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import type { UpdateThreadRequest } from "../../../../../../shared/agent/agent-requests.ts";
import type { AgentThreadSummary } from "../../../../../../shared/agent/agent-threads.ts";
import { keepChosenModel } from "../../../../../../shared/agent/model-of-conversation.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { DEFAULT_AGENT_ID } from "../../agents/agent-configuration.ts";
import type { AgentThread } from "../../memory/threads/agent-thread.ts";
import { nameNewThread } from "../../memory/threads/name-new-thread.ts";
import type { EnginePublisher } from "../engine-publisher.ts";
import { ThreadList, type ThreadListParts } from "./thread-list.ts";

export interface ThreadDeskParts extends ThreadListParts {
  readonly publisher: Pick<EnginePublisher, "publish">;
}

export interface NewThreadRequest {
  readonly title?: string | undefined;
  readonly metadata?: AgentThread["metadata"] | undefined;
  /** The default agent without it. */
  readonly agentId?: string | undefined;
  readonly vaultId: string;
}

/** Lists conversations, and begins and changes them. */
export class ThreadDesk extends ThreadList {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine.threads");
  readonly #parts: ThreadDeskParts;

  constructor(parts: ThreadDeskParts) {
    super(parts);
    this.#parts = parts;
  }

  createThread({ title, metadata = {}, agentId, vaultId }: NewThreadRequest): Promise<AgentThreadSummary> {
    return this.#orReport("Failed to create thread", async () => {
      if (!vaultId.trim()) throw new Error("Thread creation requires a vaultId");
      const thread = await this.#parts.threadManager.create({
        agentId: agentId || DEFAULT_AGENT_ID,
        vaultId: vaultId.trim(),
        title: title || nameNewThread(),
        metadata,
      });
      this.#parts.publisher.publish(AgentEventType.THREAD_UPDATED, {
        threadId: thread.id,
        title: thread.title,
      });
      return this.#parts.summaries.describe(thread);
    });
  }

  updateThread({ threadId, ...changes }: UpdateThreadRequest): Promise<AgentThreadSummary> {
    return this.#orReport("Failed to update thread", async () => {
      await this.#require(threadId);
      await this.#change(threadId, changes);
      const stored = await this.#require(threadId);
      const thread = { ...stored, title: stored.title || "Untitled" };
      const { title, status, metadata } = thread;
      this.#parts.publisher.publish(AgentEventType.THREAD_UPDATED, { threadId, title, status, metadata });
      return this.#parts.summaries.describe(thread);
    });
  }

  async #change(
    threadId: string,
    { title, status, metadata, model }: Omit<UpdateThreadRequest, "threadId">,
  ): Promise<void> {
    const { threadManager } = this.#parts;
    if (title) await threadManager.updateTitle(threadId, title);
    if (status) await threadManager.updateStatus(threadId, status);
    const changes = {
      ...metadata,
      ...(model !== undefined && keepChosenModel(model ?? undefined)),
      // From now on the conversation isn't called after its question.
      ...(title && { isNamed: true }),
    };
    if (Object.keys(changes).length > 0) await threadManager.updateMetadata(threadId, changes);
  }

  async #require(threadId: string): Promise<AgentThread> {
    const thread = await this.#parts.threadManager.get(threadId);
    if (!thread) throw new Error(`Thread ${threadId} not found`);
    return thread;
  }

  async #orReport<Result>(complaint: string, work: () => Promise<Result>): Promise<Result> {
    try {
      return await work();
    } catch (error) {
      this.#logger.error(complaint, { error });
      throw error;
    }
  }
}
