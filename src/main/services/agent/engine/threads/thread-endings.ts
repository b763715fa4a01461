import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import type { BranchThreadRequest } from "../../../../../../shared/agent/agent-requests.ts";
import type { AgentThreadSummary } from "../../../../../../shared/agent/agent-threads.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { SQLiteJobStore } from "../../jobs/sqlite-job-store.ts";
import { settleWithin } from "../../memory/history/settle-within.ts";
import type { AgentWorkspaces } from "../../workspace/agent-workspaces.ts";
import type { EnginePublisher } from "../engine-publisher.ts";
import type { EngineStores } from "../engine-stores.ts";
import type { JobManager } from "../jobs/job-manager.ts";
import type { ThreadSettlements } from "../thread-settlements.ts";
import { copyAttachedFiles } from "./copy-attached-files.ts";
import type { ThreadSummaries } from "./thread-summaries.ts";

export interface ThreadEndingsParts {
  readonly stores: EngineStores;
  readonly summaries: Pick<ThreadSummaries, "describe">;
  readonly publisher: Pick<EnginePublisher, "publish">;
  readonly jobStore: Pick<SQLiteJobStore, "getJobsByThread" | "forgetThread">;
  readonly jobs: Pick<JobManager, "cancel">;
  readonly settlements: Pick<ThreadSettlements, "waitForThreadChatSettlement">;
  readonly workspaces?: Pick<AgentWorkspaces, "open" | "deleteLeftovers"> | undefined;
}

const LONGEST_ANSWER_END_MS = 10_000;

/** Ends conversations: one is deleted, another goes on in a branch of its own. No answer is written in them any more. */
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
      ...{ threadId, title, status: "archived", continuedIn: id },
    });
    publisher.publish(AgentEventType.THREAD_UPDATED, { threadId: id, title, status, metadata });
    return summaries.describe(branch);
  }

  /** Deletes conversations with all that was said, done and attached in them. What they cost is kept. */
  async deleteThreads(threadIds: readonly string[]): Promise<void> {
    const { stores, publisher, jobStore, workspaces } = this.#parts;
    for (const threadId of threadIds) {
      await this.#stopAnswers(threadId);
      await stores.threadManager.deleteWithContent(threadId);
      await jobStore.forgetThread(threadId);
      publisher.publish(AgentEventType.MEMORY_CLEARED, { threadId, scope: "thread" });
    }
    await workspaces?.deleteLeftovers(async () => stores.connection);
  }

  async #copyFiles(from: string, to: string): Promise<void> {
    try {
      const workspaces = await this.#parts.workspaces?.open();
      if (workspaces) await copyAttachedFiles(workspaces, { from, to });
    } catch (error) {
      const details = { threadId: to, error: messageOf(error) };
      this.#logger.warn("Files can't be read in the branch of their conversation", details);
    }
  }

  async #stopAnswers(threadId: string): Promise<void> {
    const { jobStore, jobs, settlements } = this.#parts;
    const open = await jobStore.getJobsByThread(threadId, ["pending", "running", "paused"]);
    for (const { id } of open) await jobs.cancel(id);
    try {
      const ended = settlements.waitForThreadChatSettlement(threadId);
      await settleWithin(ended, LONGEST_ANSWER_END_MS, "The answer takes too long to end");
    } catch (error) {
      // Whatever it still writes finds no conversation any more.
      this.#logger.warn("A cancelled answer has not ended", { threadId, error: messageOf(error) });
    }
  }
}
