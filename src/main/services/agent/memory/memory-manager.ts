import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import {
  type AgentConfiguration,
  DEFAULT_AGENT_ID,
  DEFAULT_MEMORY_CONFIG,
} from "../agents/agent-configuration.ts";
import type { AgentJob } from "../jobs/agent-job.ts";
import type { AgentMemory, MemoryStores } from "./conversations/agent-memory.ts";
import { ConversationMemory } from "./conversations/conversation-memory.ts";
import { MemoryExporter } from "./copies/memory-exporter.ts";
import { MemoryVersioning } from "./copies/memory-versioning.ts";
import { openMemoryStores } from "./open-memory-stores.ts";

/** What a run of an agent needs of its memory. */
export interface JobMemory {
  readonly threadId: string | undefined;
  /** Whose the conversation is. */
  readonly resourceId: string;
  readonly memory: MemoryStores;
}

/** What agents remember of their conversations. */
export class MemoryManager {
  readonly exporter: MemoryExporter;
  readonly versioning: MemoryVersioning;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory");
  readonly #conversations: ConversationMemory;

  constructor(connection: QueryConnection) {
    this.#conversations = new ConversationMemory(openMemoryStores(connection));
    this.exporter = new MemoryExporter(connection, this.#conversations);
    this.versioning = new MemoryVersioning(connection, this.#conversations);
  }

  /** The tables come with the database. */
  async initialize(): Promise<void> {}

  prepareForJob(
    { input }: Pick<AgentJob, "input">,
    agent: Partial<Pick<AgentConfiguration, "id" | "memoryConfig">>,
  ): JobMemory {
    const agentId = String(input.agentId || agent.id || DEFAULT_AGENT_ID);
    const memory = this.openAgentMemory(agentId, agent.memoryConfig);
    return {
      threadId: typeof input.threadId === "string" ? input.threadId : undefined,
      resourceId: memory.getResourceId(),
      memory: memory.getMemoryBackend(),
    };
  }

  openAgentMemory(agentId: string, config = DEFAULT_MEMORY_CONFIG): AgentMemory {
    return this.#conversations.getOrCreate(agentId, config);
  }

  getAgentMemory(agentId: string): AgentMemory | undefined {
    return this.#conversations.get(agentId);
  }

  onJobComplete({ id }: Pick<AgentJob, "id">): void {
    this.#logger.debug(`Job ${id} completed`);
  }

  destroyAgentMemory(agentId: string): Promise<void> {
    return this.#conversations.destroy(agentId);
  }

  getConversationMemory(): ConversationMemory {
    return this.#conversations;
  }

  getSharedMemory(): MemoryStores {
    return this.#conversations.getSharedMemory();
  }

  async cleanup(): Promise<void> {
    this.#conversations.cleanup();
  }
}
