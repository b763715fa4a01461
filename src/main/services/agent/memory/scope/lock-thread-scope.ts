import type { ThreadManager } from "../threads/thread-manager.ts";
import { narrowScopeLock } from "./apply-thread-scope-lock.ts";
import { ScopeEnforcer } from "./scope-enforcer.ts";
import type { ScopeParams } from "./scope-params.ts";
import { readScopeLock, type ThreadScopeLock } from "./thread-scope-lock.ts";

/**
 * Keeps a conversation to a scope from now on and answers its lock. The lock is read and written in one step, so that
 * requests which come at once are judged one after the other.
 */
export async function lockThreadScope(
  threads: Pick<ThreadManager, "updateMetadata">,
  threadId: string,
  scope: ScopeParams,
): Promise<ThreadScopeLock> {
  let lock: ThreadScopeLock | undefined;
  await threads.updateMetadata(threadId, (metadata) => {
    const stored = readScopeLock(metadata);
    lock = stored ? narrowScopeLock(threadId, stored, scope).lock : ScopeEnforcer.createInitialLock(scope);
    return { scopeLock: lock };
  });
  if (!lock) throw new Error(`Thread ${threadId} not found`);
  return lock;
}
