/*
 * Creates a new thread that goes on from a source thread: it holds the messages built from a
 * summary and the verbatim messages, and the source's metadata is made to point to it. The thread
 * is saved first, since the messages need its id, then the messages, then the source. If either of
 * the last two steps fails, the new thread is cleaned up and the caller gets the original error.
 * Updates of sources pass through one queue that all forkers of this module share.
 */
import { randomUUID } from "node:crypto";
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { ThreadMetadata } from "../../threads/agent-thread.ts";
import { KeyedQueue } from "../keyed-queue.ts";
import type { VerbatimMessage } from "../summaries/summary-message.ts";
import { buildForkInjectedMessages } from "./build-fork-injected-messages.ts";
import type { ForkMemoryWriter, InjectedMessage } from "./fork-memory-writer.ts";

export interface ForkOptions {
  readonly sourceThreadId: string;
  readonly summary: string;
  readonly verbatimMessages: readonly VerbatimMessage[];
  readonly targetModel: string;
  readonly agentId: string;
  readonly title?: string | undefined;
  readonly threadMetadata?: ThreadMetadata | undefined;
}

export interface ForkResult {
  readonly threadId: string;
  readonly thread: {
    readonly id: string;
    readonly title: string;
    /** Epoch milliseconds, as is `updated`. */
    readonly created: number;
    readonly updated: number;
    readonly messageCount: number;
    readonly metadata: ThreadMetadata;
    readonly model: string;
  };
  readonly injectedMessageCount: number;
}

// Two forks of one conversation at the same time both have to be counted.
const sourceUpdates = new KeyedQueue();

/** Goes on with a conversation in a new one, for another model. */
export class ThreadForker {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory.fork");
  readonly #memoryWriter: ForkMemoryWriter;

  constructor({ memoryWriter }: { readonly memoryWriter: ForkMemoryWriter }) {
    this.#memoryWriter = memoryWriter;
  }

  async fork(options: ForkOptions): Promise<ForkResult> {
    const { sourceThreadId, summary, verbatimMessages, targetModel, agentId, threadMetadata } = options;
    // Built before anything is saved, so a failure here leaves no thread behind.
    const messages = buildForkInjectedMessages(sourceThreadId, summary, verbatimMessages);
    const messageCount = messages.length;
    // The caller's metadata is spread first, so the fields set here win over those of the same
    // name.
    const saved = await this.#memoryWriter.saveThread({
      id: randomUUID(),
      title: await this.resolveTitle(options),
      resourceId: `agent:${agentId}`,
      metadata: {
        ...threadMetadata,
        parentThreadId: sourceThreadId,
        forkType: "cross-provider-switch",
        _model: targetModel,
        messageCount,
      },
    });
    await this.#fill(saved.id, sourceThreadId, messages);
    // Title, times and metadata come from the saved record, while the count is that of the
    // messages built above.
    return {
      threadId: saved.id,
      thread: {
        id: saved.id,
        title: saved.title,
        messageCount,
        metadata: saved.metadata ?? {},
        created: saved.createdAt.getTime(),
        updated: saved.updatedAt.getTime(),
        model: targetModel,
      },
      injectedMessageCount: messageCount,
    };
  }

  async resolveTitle({
    title,
    sourceThreadId,
  }: Pick<ForkOptions, "title" | "sourceThreadId">): Promise<string> {
    // An empty title counts as none. A source called "Plans" gives "Plans (continued)"; one that
    // is missing or has no title gives "Chat (continued)".
    if (title) return title;
    const source = await this.#memoryWriter.getThread(sourceThreadId);
    return `${source?.title || "Chat"} (continued)`;
  }

  /** Has the source know its new child. */
  async updateSourceThread(sourceThreadId: string, childThreadId: string): Promise<void> {
    // The source id is the key, so reading and writing in #addChild is one step for forks of the
    // same source, while other sources need not wait.
    await sourceUpdates.run(sourceThreadId, () => this.#addChild(sourceThreadId, childThreadId));
  }

  async #fill(threadId: string, sourceThreadId: string, messages: readonly InjectedMessage[]): Promise<void> {
    try {
      await this.#memoryWriter.saveMessages({ threadId, messages });
      await this.updateSourceThread(sourceThreadId, threadId);
    } catch (error) {
      // This never throws, so the error that is passed on below is the one that stopped the fork.
      await this.#cleanUp(threadId);
      throw error;
    }
  }

  async #addChild(sourceThreadId: string, childThreadId: string): Promise<void> {
    const source = await this.#memoryWriter.getThread(sourceThreadId);
    // A source that is gone does not make the fork fail.
    if (!source) return;
    // Both values are checked before use: with neither present, the source gets one child and a
    // count of 1; ["a"] and 1 become ["a", "b"] and 2.
    const { childThreadIds, branchCount } = source.metadata;
    // Nothing else is written back: it can have changed meanwhile, as what the conversation may read does.
    await this.#memoryWriter.updateThread({
      id: sourceThreadId,
      metadata: {
        childThreadIds: [...(Array.isArray(childThreadIds) ? childThreadIds : []), childThreadId],
        branchCount: (typeof branchCount === "number" ? branchCount : 0) + 1,
      },
    });
  }

  async #cleanUp(threadId: string): Promise<void> {
    try {
      // Cleaning up is optional for a writer; without it this does nothing.
      await this.#memoryWriter.cleanupThread?.(threadId);
    } catch (error) {
      const details = { threadId, error: messageOf(error) };
      this.#logger.warn("Failed to cleanup partial fork thread", details);
    }
  }
}
