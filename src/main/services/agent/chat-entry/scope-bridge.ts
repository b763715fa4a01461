import type { StreamChatRequest } from "../../../../../shared/agent/stream-chat.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { parseProjectAgentId } from "../../../database/context/project-agent-id.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ThreadAuthority } from "../engine/thread-authority.ts";
import { lockThreadScope } from "../memory/scope/lock-thread-scope.ts";
import { ScopeEnforcer } from "../memory/scope/scope-enforcer.ts";
import type { ScopeParams } from "../memory/scope/scope-params.ts";
import {
  copyLockToScopeParams,
  readScopeLock,
  type ThreadScopeLock,
} from "../memory/scope/thread-scope-lock.ts";
import type { ThreadManager } from "../memory/threads/thread-manager.ts";
import { type AskedScope, materializeProjectScopeForLock } from "./project-scope-snapshot.ts";

export interface ScopeBridgeParts {
  readonly bindings: Pick<ThreadAuthority, "requireThreadAgentBinding" | "resolveAgentProjectId">;
  readonly threads: Pick<ThreadManager, "get" | "updateMetadata">;
}

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.agent-subsystem");

/** Decides which agent answers a message and what it may read, whatever the caller says. */
export class ScopeBridge {
  readonly #parts: ScopeBridgeParts;

  constructor(parts: ScopeBridgeParts) {
    this.#parts = parts;
  }

  /** Who began a conversation answers in it, and an agent of a project sees that project. */
  async resolveProjectScope(request: StreamChatRequest): Promise<StreamChatRequest> {
    const { threadId, vaultId } = request;
    if (!vaultId) {
      logger.warn("resolveProjectScope: vaultId missing, skipping scope injection", { threadId });
      return request;
    }
    const { bindings } = this.#parts;
    const creatorAgentId = threadId && (await bindings.requireThreadAgentBinding(threadId)).creatorAgentId;
    if (creatorAgentId && request.agentId && request.agentId !== creatorAgentId) {
      const details = { threadId, agentId: request.agentId, threadAgentId: creatorAgentId };
      logger.debug("agentId disagreement; overriding from thread binding", details);
    }
    const agentId = creatorAgentId || request.agentId;
    if (!agentId) return request;
    const projectId = await bindings.resolveAgentProjectId(agentId, vaultId);
    if (projectId) return bindToProject(request, agentId, projectId, Boolean(creatorAgentId));
    if (parseProjectAgentId(agentId)) {
      throw new Error(`Project agent ${agentId} is not valid for vault ${vaultId}`);
    }
    return { ...request, agentId };
  }

  /** The first message with a scope limits its conversation. Later ones can only narrow that. */
  async enforceScopeLock(request: StreamChatRequest): Promise<StreamChatRequest> {
    const { threadId, scopeParams } = request;
    if (!threadId || !scopeParams) return request;
    try {
      const lock = hasActiveScopeFilters(scopeParams)
        ? await this.#lock(threadId, await materializeProjectScopeForLock(request))
        : await this.#findLock(threadId);
      return lock ? { ...request, scopeParams: scopeLockToScopeParams(lock, scopeParams) } : request;
    } catch (error) {
      const message = messageOf(error);
      logger.error("Scope lock enforcement failed, blocking request", { threadId, message });
      throw error instanceof Error ? error : new Error(`Scope lock enforcement failed: ${message}`);
    }
  }

  #lock(threadId: string, { scope, project }: AskedScope): Promise<ThreadScopeLock> {
    return lockThreadScope(this.#parts.threads, threadId, scope, project);
  }

  async #findLock(threadId: string): Promise<ThreadScopeLock | null> {
    const thread = await this.#parts.threads.get(threadId);
    const lock = thread && readScopeLock(thread.metadata);
    if (lock) logger.debug("Re-applying persisted scope lock for empty scopeParams", { threadId });
    return lock;
  }
}

function bindToProject(
  request: StreamChatRequest,
  agentId: string,
  projectId: string,
  isOfThread: boolean,
): StreamChatRequest {
  const { scopeParams } = request;
  const wanted = scopeParams?.projectId;
  if (wanted !== undefined && String(wanted) !== projectId) {
    const details = { agentId, callerProjectId: wanted, projectId };
    logger.warn("Scope bridge: overriding caller projectId from agent binding", details);
  }
  const source = isOfThread ? "thread-binding" : "request";
  logger.debug("Scope bridge: injected projectId from agent binding", { agentId, projectId, source });
  return { ...request, agentId, scopeParams: { ...scopeParams, projectId } };
}

function hasActiveScopeFilters(params: ScopeParams): boolean {
  const { createdAt, updatedAt, ...boundaries } = ScopeEnforcer.createInitialLock(params);
  return Object.values(boundaries).some((boundary) => boundary !== null);
}

function scopeLockToScopeParams(
  lock: ThreadScopeLock,
  params: NonNullable<StreamChatRequest["scopeParams"]>,
): NonNullable<StreamChatRequest["scopeParams"]> {
  const { datastoreIds, datasourceIds, tagIds, projectId, timeRange, ...others } = params;
  return { ...others, ...copyLockToScopeParams(lock, params) };
}
