import type { MemoryConfig } from "../../agents/agent-configuration.ts";
import type { AgentMessage } from "../messages/agent-message.ts";
import type { MessageStore } from "../messages/message-store.ts";
import type { MessagePartsStore } from "../parts/message-parts-store.ts";
import type { AgentThread } from "../threads/agent-thread.ts";
import type { ThreadManager } from "../threads/thread-manager.ts";

/** What all agents keep their conversations in. */
export interface MemoryStores {
  readonly threadManager: ThreadManager;
  readonly messageStore: MessageStore;
  readonly messagePartsStore: MessagePartsStore;
}

/** The conversations of one agent, in all vaults. */
export class AgentMemory {
  readonly #agentId: string;
  readonly #config: MemoryConfig;
  readonly #stores: MemoryStores;

  constructor(agentId: string, config: MemoryConfig, stores: MemoryStores) {
    this.#agentId = agentId;
    this.#config = config;
    this.#stores = stores;
  }

  readonly threads = {
    /** The oldest first. */
    list: (): Promise<AgentThread[]> => this.#stores.threadManager.listAllOfAgent(this.#agentId),
    delete: (threadId: string): Promise<void> => this.#stores.threadManager.deleteWithContent(threadId),
  };

  readonly history = {
    /** The newest messages, in their order: as many as the agent is meant to remember, or as are asked for. */
    recall: (
      threadId: string,
      { lastMessages = this.#config.lastMessages }: { readonly lastMessages?: number | undefined } = {},
    ): Promise<AgentMessage[]> =>
      this.#stores.messageStore.getMessages(threadId, {
        ...(lastMessages !== undefined && { limit: lastMessages }),
      }),
  };

  /** What the agent noted for itself about a conversation. */
  readonly workingMemory = {
    get: async (threadId: string): Promise<unknown> =>
      (await this.#stores.threadManager.get(threadId))?.metadata.workingMemory ?? null,
    update: (threadId: string, workingMemory: unknown): Promise<void> =>
      this.#stores.threadManager.updateMetadata(threadId, { workingMemory }),
  };

  getMemoryBackend(): MemoryStores {
    return this.#stores;
  }

  /** Whose the conversations are that are made here. */
  getResourceId(): string {
    return this.#agentId;
  }
}
