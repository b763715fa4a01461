import { isDeepStrictEqual } from "node:util";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { AgentThread, ThreadMetadata } from "../threads/agent-thread.ts";
import type { ThreadManager } from "../threads/thread-manager.ts";
import { type NarrowedLock, narrowScopeLock } from "./apply-thread-scope-lock.ts";
import { chooseFollowedRules, followRules } from "./follow-project.ts";
import type { ProjectCoverage } from "./resolve-project-coverage.ts";
import { ScopeEnforcer } from "./scope-enforcer.ts";
import type { ScopeParams } from "./scope-params.ts";
import { readScopeLock, type ThreadScopeLock } from "./thread-scope-lock.ts";

/** What is asked for can depend on what the conversation is limited to already. */
export type ScopeOfRequest = ScopeParams | ((stored: ThreadScopeLock | null) => ScopeParams);

export interface LockableThreads extends Pick<ThreadManager, "updateMetadata"> {
  get(threadId: string): Promise<Pick<AgentThread, "metadata"> | null | undefined>;
}

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.agent-subsystem");

/**
 * Keeps a conversation to a scope from now on and answers its lock. The lock is read and written in one step, so that
 * requests which come at once are judged one after the other. In a project, the scope is what that covers within the lock.
 */
export async function lockThreadScope(
  threads: LockableThreads,
  threadId: string,
  scope: ScopeOfRequest,
  project?: ProjectCoverage,
): Promise<ThreadScopeLock> {
  const judge = (metadata: ThreadMetadata): NarrowedLock => {
    const stored = readScopeLock(metadata);
    const present = stored && project ? followRules(stored, project) : stored;
    const params = typeof scope === "function" ? scope(present) : scope;
    const judged = present
      ? narrowScopeLock(threadId, present, params)
      : { lock: ScopeEnforcer.createInitialLock(params), narrowedDimensions: [], isChanged: true };
    if (!project) return judged;
    const lock = { ...judged.lock, ruleIds: chooseFollowedRules(present, params, project) };
    return { ...judged, lock, isChanged: !isDeepStrictEqual(lock, stored) };
  };
  const thread = await threads.get(threadId);
  if (!thread) throw new Error(`Thread ${threadId} not found`);
  let judged = judge(thread.metadata);
  if (!judged.isChanged) return judged.lock;
  await threads.updateMetadata(threadId, (metadata) => {
    judged = judge(metadata);
    return { scopeLock: judged.lock };
  });
  const { lock, narrowedDimensions } = judged;
  const isNew = narrowedDimensions.length === 0;
  const message = isNew ? "Scope lock created for thread" : "Scope lock narrowed";
  logger.debug(message, { threadId, narrowedDimensions });
  return lock;
}
