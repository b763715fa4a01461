import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import type { BranchThreadRequest } from "../../../../../../shared/agent/agent-requests.ts";
import type { AgentThreadSummary } from "../../../../../../shared/agent/agent-threads.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { HITLManager } from "../../approvals/hitl-manager.ts";
import type { FormerConversations } from "../../forgetting/former-conversations.ts";
import type { SQLiteJobStore } from "../../jobs/sqlite-job-store.ts";
import { settleWithin } from "../../memory/history/settle-within.ts";
import type { AgentWorkspaces } from "../../workspace/agent-workspaces.ts";
import type { EnginePublisher } from "../engine-publisher.ts";
import type { EngineStores } from "../engine-stores.ts";
import type { JobManager } from "../jobs/job-manager.ts";
import type { ThreadSettlements } from "../thread-settlements.ts";
import { copyAttachedFiles, listGrantIds } from "./copy-attached-files.ts";
import type { ThreadSummaries } from "./thread-summaries.ts";

export interface ThreadEndingsParts {
  readonly stores: EngineStores;
  readonly summaries: Pick<ThreadSummaries, "describe">;
  readonly publisher: Pick<EnginePublisher, "publish">;
  readonly jobStore: Pick<SQLiteJobStore, "getJobsByThread" | "getRequestsByThread" | "listOpenChats">;
  readonly jobs: Pick<JobManager, "cancel">;
  readonly settlements: Pick<ThreadSettlements, "waitForThreadChatSettlement">;
  /** Withdraws what somebody is asked in a conversation. */
  readonly questions: Pick<HITLManager, "cancelRequest">;
  readonly workspaces?: Pick<AgentWorkspaces, "open"> | undefined;
  readonly traces: Pick<FormerConversations, "erase">;
}

export interface MemoryToClear {
  /** "all" stands for everything that the vault shows, in its archive too. */
  readonly scope?: "thread" | "all" | undefined;
  readonly threadId?: string | undefined;
  readonly vaultId?: string | undefined;
  readonly agentId?: string | undefined;
}

const LONGEST_ANSWER_END_MS = 10_000;

/**
 * Ends conversations: one is deleted, another is emptied or goes on in a branch of its own. No answer is written in them
 * any more.
 */
export class ThreadEndings {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine.threads");
  readonly #parts: ThreadEndingsParts;

  constructor(parts: ThreadEndingsParts) {
    this.#parts = parts;
  }

  /** Begins a conversation with all that was said before a message. The former one is archived. */
  async branchThread({ threadId, messageId }: BranchThreadRequest): Promise<AgentThreadSummary> {
    const { stores, publisher, summaries } = this.#parts;
    const end = await stores.messageStore.getMessage(threadId, messageId);
    if (!end) throw new Error(`Message ${messageId} not found in thread ${threadId}`);
    await this.#stopAnswers(threadId);
    const branch = await stores.threadManager.branch(threadId, end);
    if (!branch) throw new Error(`Thread ${threadId} not found`);
    const { id, title, status, metadata } = branch;
    await this.#copyFiles(threadId, id);
    publisher.publish(AgentEventType.THREAD_UPDATED, {
      threadId,
      title,
      status: "archived",
      continuedIn: id,
    });
    publisher.publish(AgentEventType.THREAD_UPDATED, { threadId: id, title, status, metadata });
    return summaries.describe(branch);
  }

  /** Deletes conversations with all that was said, done and attached in them. What they cost is kept. */
  async deleteThreads(threadIds: readonly string[]): Promise<void> {
    const { stores, publisher } = this.#parts;
    for (const threadId of threadIds) {
      await this.#stopAnswers(threadId);
      await stores.threadManager.deleteWithContent(threadId);
      publisher.publish(AgentEventType.MEMORY_CLEARED, { threadId, scope: "thread" });
    }
    this.#deleteRemains();
  }

  /** Deletes what was said, done and attached, and puts the empty conversations away. */
  async clearMemory({ scope = "thread", threadId, vaultId = "", agentId }: MemoryToClear): Promise<void> {
    const { stores, publisher } = this.#parts;
    try {
      if (scope !== "all" && !threadId) throw new Error("Clearing one thread requires its threadId");
      const threadIds = scope === "all" ? await this.#listShown(vaultId, agentId) : [threadId!];
      for (const id of threadIds) {
        await this.#stopAnswers(id);
        await stores.threadManager.forget(id);
      }
      publisher.publish(AgentEventType.MEMORY_CLEARED, { threadId, scope, vaultId });
      for (const id of threadIds) await this.#tellCleared(id);
      this.#deleteRemains();
    } catch (error) {
      this.#logger.error("Failed to clear memory", { error });
      throw error;
    }
  }

  /** Ends what is being written, wanted or interrupted in any conversation. */
  async stopAllAnswers(): Promise<void> {
    const open = await this.#parts.jobStore.listOpenChats();
    await this.stopAnswers(open.flatMap(({ threadId }) => threadId ?? []));
  }

  async stopAnswers(threadIds: readonly string[]): Promise<void> {
    await Promise.all([...new Set(threadIds)].map((threadId) => this.#stopAnswers(threadId)));
  }

  async #listShown(vaultId: string, agentId: string | undefined): Promise<string[]> {
    const shown = { includesShared: true, ...(agentId && { agentId }) };
    return (await this.#parts.stores.threadManager.list(vaultId, shown)).map(({ id }) => id);
  }

  async #tellCleared(threadId: string): Promise<void> {
    const { stores, publisher } = this.#parts;
    const thread = await stores.threadManager.get(threadId);
    if (!thread) return;
    const { title, status, metadata } = thread;
    publisher.publish(AgentEventType.THREAD_UPDATED, { threadId, title, status, metadata });
  }

  /** After long conversations this takes a while, and nobody has to wait for it. */
  #deleteRemains(): void {
    void this.#parts.traces.erase();
  }

  /** A question that is asked anew brings its files itself. */
  async #copyFiles(from: string, to: string): Promise<void> {
    const { workspaces, stores } = this.#parts;
    const taken = listGrantIds(stores.connection, to);
    const leftOut = [...listGrantIds(stores.connection, from)].filter((grantId) => !taken.has(grantId));
    await copyAttachedFiles(workspaces, { from, to, leftOutGrantIds: new Set(leftOut) });
  }

  async #stopAnswers(threadId: string): Promise<void> {
    const { jobStore, jobs, settlements, questions } = this.#parts;
    const open = await jobStore.getJobsByThread(threadId, ["pending", "running", "paused"]);
    for (const { id } of open) await jobs.cancel(id);
    const asked = await jobStore.getRequestsByThread(threadId);
    for (const { id, status } of asked) if (status === "pending") await questions.cancelRequest(id);
    try {
      const ended = settlements.waitForThreadChatSettlement(threadId);
      await settleWithin(ended, LONGEST_ANSWER_END_MS, "The answer takes too long to end");
    } catch (error) {
      // Whatever it still writes finds no conversation any more.
      this.#logger.warn("A cancelled answer has not ended", { threadId, error: messageOf(error) });
    }
  }
}
