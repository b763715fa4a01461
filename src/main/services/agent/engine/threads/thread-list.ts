/*
 * Lists conversations and finds them by what was said in them, turning stored threads into
 * summaries for the window. Both ways of listing go through one private method and differ in whose
 * threads they let in. Listing answers a failure with an empty page, while the search and the
 * lookup of a single thread let errors through.
 */
import type { FindSaidRequest, ListThreadsRequest } from "../../../../../../shared/agent/agent-requests.ts";
import type {
  AgentThreadSummary,
  FoundConversation,
  ThreadListPage,
} from "../../../../../../shared/agent/agent-threads.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { ThreadFilter, ThreadManager } from "../../memory/threads/thread-manager.ts";
import { findSaid } from "./find-said.ts";
import { findThreadsSaying } from "./find-threads-saying.ts";
import type { ThreadSummaries } from "./thread-summaries.ts";
import { toMilliseconds } from "./to-milliseconds.ts";

/**
 * The connection serves the searches in message texts; the threads themselves come from the
 * manager.
 */
export interface ThreadListParts {
  readonly connection: QueryConnection;
  readonly threadManager: ThreadManager;
  readonly summaries: ThreadSummaries;
}

const PAGE_SIZE = 50;
const FOUND_CONVERSATIONS = 20;

/** Shows which conversations there are. */
export class ThreadList {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine.threads");
  readonly #parts: ThreadListParts;

  constructor(parts: ThreadListParts) {
    this.#parts = parts;
  }

  /** Null also for a conversation of another vault than the given one. */
  async getThread(threadId: string, vaultId?: string): Promise<AgentThreadSummary | null> {
    const thread = await this.#parts.threadManager.get(threadId);
    // Both sides must name a vault to be told apart. A thread without one is shown whatever vault
    // is asked for, and a call without a vault id skips the check.
    const isElsewhere = vaultId && thread?.vaultId && thread.vaultId !== vaultId;
    return thread && !isElsewhere ? this.#parts.summaries.describe(thread) : null;
  }

  /** Those stored with the vault alone, or with none. */
  listThreads(request: ListThreadsRequest, agentId?: string): Promise<ThreadListPage> {
    // The agent comes from the argument here; an agent among the filters of the request has no
    // effect on this way.
    return this.#list(request, agentId ? { agentId } : {});
  }

  /** All that a vault shows, also with agents that are gone. */
  listThreadsForVault(request: ListThreadsRequest): Promise<ThreadListPage> {
    const agentId = request.filters?.agent;
    return this.#list(request, { includesShared: true, ...(agentId && { agentId }) });
  }

  /** All conversations of a vault that say something, also those that were put away. */
  async findSaid({
    vaultId = "",
    query,
    limit = FOUND_CONVERSATIONS,
  }: FindSaidRequest): Promise<{ conversations: FoundConversation[] }> {
    const passages = await findSaid(this.#parts.connection, vaultId, query, limit);
    // No vault is passed on to the lookup, as the search was already given it. A passage whose
    // thread is gone by now is dropped, so fewer conversations than the limit may come back. The
    // order of the passages is kept.
    const conversations = passages.map(async ({ threadId, saidAt, ...passage }) => {
      const thread = await this.getThread(threadId);
      return thread ? [{ ...passage, thread, saidAt: toMilliseconds(saidAt) }] : [];
    });
    return { conversations: (await Promise.all(conversations)).flat() };
  }

  async #list(
    request: ListThreadsRequest,
    owners: Pick<ThreadFilter, "agentId" | "includesShared">,
  ): Promise<ThreadListPage> {
    const { vaultId = "", limit = PAGE_SIZE, offset = 0, sortBy, sortOrder, search, filters } = request;
    const { connection, threadManager, summaries } = this.#parts;
    try {
      // Kept apart from paging and sorting because the count below needs the same conditions. A
      // search hands over both its text and the ids of threads whose messages match, and without a
      // search neither key is set.
      const filter: ThreadFilter = {
        ...owners,
        status: filters?.isArchived ? "archived" : "active",
        ...(search && { search, foundIds: await findThreadsSaying(connection, search) }),
      };
      const page = await threadManager.list(vaultId, {
        ...filter,
        limit,
        offset,
        ...(sortBy && { sortBy }),
        ...(sortOrder && { sortOrder }),
      });
      const total = await threadManager.count(vaultId, filter);
      const threads = await summaries.describeAll(page);
      // With 120 threads and pages of 50, offset 50 gives 100 < 120, so there are more; offset 100
      // gives 20 threads and 120 < 120, so there are none.
      return { threads, total, hasMore: offset + page.length < total, offset, limit };
    } catch (error) {
      this.#logger.error("Failed to list threads", { error });
      return { threads: [], total: 0, hasMore: false, offset, limit };
    }
  }
}
