/*
 * Turns stored threads into what the window shows, adding the number of messages and the looks of
 * the agent. A single thread and a list are gathered differently but end in the same function, so
 * they show the same fields. An agent that is gone leaves its id without a name.
 */
import type { AgentThreadSummary } from "../../../../../../shared/agent/agent-threads.ts";
import { DEFAULT_AGENT_ID } from "../../agents/agent-configuration.ts";
import type { AgentRow } from "../../agents/agent-row.ts";
import type { AgentStorage } from "../../agents/agent-storage.ts";
import type { AgentThread } from "../../memory/threads/agent-thread.ts";
import type { EngineStores } from "../engine-stores.ts";
import { toMilliseconds } from "./to-milliseconds.ts";

export interface ThreadSummariesParts {
  readonly messageStore: Pick<EngineStores["messageStore"], "getMessageCounts">;
  readonly storage: Pick<AgentStorage, "getAgent" | "listAgents">;
}

const SHOWN_OF_ID = 8;

/** Describes conversations for the window. */
export class ThreadSummaries {
  readonly #parts: ThreadSummariesParts;

  constructor(parts: ThreadSummariesParts) {
    this.#parts = parts;
  }

  /**
   * Asks for the one agent, where a list of threads loads the agents together.
   */
  async describe(thread: AgentThread): Promise<AgentThreadSummary> {
    const counts = await this.#parts.messageStore.getMessageCounts([thread.id]);
    return toThreadSummary(thread, counts, await this.#parts.storage.getAgent(agentOf(thread)));
  }

  async describeAll(threads: readonly AgentThread[]): Promise<AgentThreadSummary[]> {
    // One query for the agents and one for the counts, however many threads there are. Asking for
    // them thread by thread would grow with the list.
    const agents = new Map((await this.#parts.storage.listAgents()).map((agent) => [agent.id, agent]));
    const counts = await this.#parts.messageStore.getMessageCounts(threads.map(({ id }) => id));
    return threads.map((thread) => toThreadSummary(thread, counts, agents.get(agentOf(thread))));
  }
}

function agentOf({ creatorAgentId }: AgentThread): string {
  // An empty id falls back as well, not just a missing one.
  return creatorAgentId || DEFAULT_AGENT_ID;
}

function toThreadSummary(
  thread: AgentThread,
  messageCounts: ReadonlyMap<string, number>,
  agent: AgentRow | null | undefined,
): AgentThreadSummary {
  const { id, title, status, metadata } = thread;
  // Optional fields are left out rather than set to undefined. A thread without a title is named
  // by the start of its id, so "0123456789ab" gives "Thread 01234567", and one missing from the
  // counts has 0 messages.
  return {
    id,
    title: title || `Thread ${id.slice(0, SHOWN_OF_ID)}`,
    created: toMilliseconds(thread.createdAt),
    updated: toMilliseconds(thread.updatedAt),
    messageCount: messageCounts.get(id) ?? 0,
    status,
    metadata,
    ...(typeof metadata._model === "string" && { model: metadata._model }),
    agentId: agentOf(thread),
    ...(agent && { agentName: agent.name }),
    ...(agent?.icon && { agentIcon: agent.icon }),
    ...(agent?.description && { agentDescription: agent.description }),
  };
}
