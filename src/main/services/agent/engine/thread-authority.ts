/*
 * Answers questions of ownership by reading the thread, the agent registry and the agent storage
 * anew on each call; it caches nothing itself. Thread lookups that find nothing give null, except
 * for the agent binding, which throws, because an answer can't go on without knowing its agent.
 * Project lookups parse the agent's id first and touch the registry or storage only once the vault
 * is accepted.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { parseProjectAgentId } from "../../../database/context/project-agent-id.ts";
import { toVaultId } from "../../../database/vault-names.ts";
import type { AgentRegistry } from "../agents/agent-registry.ts";
import type { AgentStorage } from "../agents/agent-storage.ts";
import { ThreadAgentResolutionError } from "../errors/agent-binding-errors.ts";
import { readScopeLock, type ThreadScopeLock } from "../memory/scope/thread-scope-lock.ts";
import type { AgentThread, ThreadMetadata } from "../memory/threads/agent-thread.ts";
import type { MetadataPatch, ThreadManager } from "../memory/threads/thread-manager.ts";

/**
 * Only the methods used here are asked for, so a test can pass a small stub for any part.
 */
export interface ThreadAuthorityParts {
  readonly threadManager: Pick<ThreadManager, "get" | "updateMetadata">;
  readonly registry: Pick<AgentRegistry, "getAgentConfig">;
  readonly storage: Pick<AgentStorage, "getAgent">;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine");

/** Knows to which vault, agent and project a conversation belongs, and what it may read. */
export class ThreadAuthority {
  readonly #parts: ThreadAuthorityParts;

  constructor(parts: ThreadAuthorityParts) {
    this.#parts = parts;
  }

  async getThreadMetadata(threadId: string): Promise<ThreadMetadata | null> {
    return (await this.#parts.threadManager.get(threadId))?.metadata ?? null;
  }

  updateThreadMetadata(threadId: string, patch: MetadataPatch): Promise<void> {
    return this.#parts.threadManager.updateMetadata(threadId, patch);
  }

  async getParsedThreadScopeLock(threadId: string): Promise<ThreadScopeLock | null> {
    const metadata = await this.getThreadMetadata(threadId);
    // Null metadata is passed through, so null can mean that the thread is unknown as well as that
    // it has no lock.
    return metadata && readScopeLock(metadata);
  }

  /** A conversation without a vault belongs to every one. */
  resolveThreadAuthorityVaultId(thread: Pick<AgentThread, "vaultId">, vaultId: string): string {
    // `||` treats an empty vault id like a missing one: a thread with "" that is asked for in
    // "vault-1" gives "vault-1".
    return thread.vaultId || vaultId;
  }

  /** Who began a conversation answers in it for good. Null stands for the default agent. */
  async requireThreadAgentBinding(threadId: string): Promise<{ readonly creatorAgentId: string | null }> {
    const thread = await this.#parts.threadManager.get(threadId);
    if (!thread) throw new ThreadAgentResolutionError(threadId, null, "Thread not found");
    const { creatorAgentId } = thread;
    // An empty id counts as none too, and returns before storage is asked.
    if (!creatorAgentId) return { creatorAgentId: null };
    // Only storage decides whether the agent still exists; the registry isn't consulted here.
    if (!(await this.#parts.storage.getAgent(creatorAgentId))) {
      const diagnostic = "Agent referenced by thread no longer exists";
      throw new ThreadAgentResolutionError(threadId, creatorAgentId, diagnostic);
    }
    return { creatorAgentId };
  }

  /** The project that an agent works for; null for every other agent, and for one of another vault. */
  async resolveAgentProjectId(agentId: string | undefined, vaultId?: string): Promise<string | null> {
    // Stays falsy for a missing or empty agent id and for one that doesn't parse as a project
    // agent's.
    const agentVaultId = agentId && parseProjectAgentId(agentId)?.vaultId;
    if (!agentVaultId) return null;
    // Without a vault to compare with, the check is skipped and the agent's own vault is accepted.
    // The caller's id goes through `toVaultId` before it is compared with the parsed one.
    if (vaultId && agentVaultId !== toVaultId(vaultId)) {
      const details = { agentId, agentVaultId, activeVaultId: vaultId };
      logger.warn("resolveAgentProjectId: vault mismatch, rejecting", details);
      return null;
    }
    // The registry goes first; storage is read only where the registry has no such agent or no
    // project for it.
    const known = this.#parts.registry.getAgentConfig(agentId)?.projectId;
    return known ?? (await this.#parts.storage.getAgent(agentId))?.project_id ?? null;
  }
}
