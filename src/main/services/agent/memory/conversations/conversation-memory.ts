import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { MemoryConfig } from "../../agents/agent-configuration.ts";
import { AgentMemory, type MemoryStores } from "./agent-memory.ts";

/** The memories of the agents that are in use. */
export class ConversationMemory {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory.conversation");
  readonly #stores: MemoryStores;
  readonly #memories = new Map<string, AgentMemory>();

  constructor(stores: MemoryStores) {
    this.#stores = stores;
  }

  /** The settings count only when the agent's memory is not in use yet. */
  getOrCreate(agentId: string, config: MemoryConfig): AgentMemory {
    const memory = this.#memories.get(agentId) ?? new AgentMemory(agentId, config, this.#stores);
    this.#memories.set(agentId, memory);
    return memory;
  }

  get(agentId: string): AgentMemory | undefined {
    return this.#memories.get(agentId);
  }

  require(agentId: string): AgentMemory {
    const memory = this.#memories.get(agentId);
    if (!memory) throw new Error(`Agent ${agentId} has no active memory instance`);
    return memory;
  }

  has(agentId: string): boolean {
    return this.#memories.has(agentId);
  }

  /** Deletes the agent's conversations. One that can't be deleted does not keep the others. */
  async destroy(agentId: string): Promise<void> {
    const memory = this.#memories.get(agentId);
    this.#memories.delete(agentId);
    if (!memory) return;
    try {
      for (const { id } of await memory.threads.list()) {
        await memory.threads
          .delete(id)
          .catch((error) => this.#logger.warn(`Failed to archive thread ${id}`, { error }));
      }
    } catch (error) {
      this.#logger.error("Failed to delete agent threads", { error });
    }
  }

  /** Nothing is deleted. */
  cleanup(): void {
    this.#memories.clear();
  }

  getSharedMemory(): MemoryStores {
    return this.#stores;
  }
}
