import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { followRules } from "./follow-project.ts";
import type { ProjectCoverage } from "./resolve-project-coverage.ts";
import { type LockDimension, ScopeEnforcer } from "./scope-enforcer.ts";
import type { ScopeParams } from "./scope-params.ts";
import { copyLockToScopeParams, type ThreadScopeLock } from "./thread-scope-lock.ts";

export interface ScopeLockDependencies {
  /**
   * Answers the lock that holds from now on. Another request may have narrowed the conversation meanwhile: whoever keeps
   * locks judges the scope anew.
   */
  persistLock(
    threadId: string,
    lock: ThreadScopeLock,
    scope: ScopeParams,
    project?: ProjectCoverage,
  ): Promise<ThreadScopeLock>;
}

export interface ScopeLockOptions {
  readonly createLockIfMissing: boolean;
}

interface LockedRequest {
  readonly threadId: string;
  readonly existingLock: ThreadScopeLock | null;
  /** What the request would read without the lock. */
  readonly candidate: ScopeParams;
  /** Where the conversation belongs to one. */
  readonly project?: ProjectCoverage;
  readonly options: ScopeLockOptions;
  readonly deps: ScopeLockDependencies;
}

export interface LockedScope {
  readonly scopeParams: ScopeParams;
  readonly lockedScope: ThreadScopeLock | null;
}

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.agent-subsystem");

/** Keeps a request to what its conversation may read, and the conversation to what the request asks for. */
export async function applyThreadScopeLock(request: LockedRequest): Promise<LockedScope> {
  const { threadId, existingLock, candidate, project, options, deps } = request;
  if (!existingLock && !options.createLockIfMissing) return { scopeParams: candidate, lockedScope: null };
  const present = existingLock && project ? followRules(existingLock, project) : existingLock;
  const { lock, isChanged } = present
    ? narrowScopeLock(threadId, present, candidate)
    : { lock: ScopeEnforcer.createInitialLock(candidate), isChanged: true };
  const isStored = !isChanged && present === existingLock;
  const lockedScope = isStored ? lock : await deps.persistLock(threadId, lock, candidate, project);
  return { scopeParams: { ...candidate, ...copyLockToScopeParams(lockedScope, candidate) }, lockedScope };
}

export interface NarrowedLock {
  readonly lock: ThreadScopeLock;
  readonly narrowedDimensions: readonly LockDimension[];
  readonly isChanged: boolean;
}

/** Fails where the request reaches beyond the lock. */
export function narrowScopeLock(threadId: string, lock: ThreadScopeLock, params: ScopeParams): NarrowedLock {
  const { allowed, narrowed, narrowedDimensions, rejectedDimensions, reason } = ScopeEnforcer.intersectScope(
    lock,
    params,
  );
  if (!allowed) {
    logger.warn("Scope widening rejected", { threadId, reason, rejectedDimensions });
    throw new Error(`Scope widening not allowed on thread ${threadId}: ${reason}`);
  }
  return { lock: narrowed, narrowedDimensions, isChanged: narrowedDimensions.length > 0 };
}
