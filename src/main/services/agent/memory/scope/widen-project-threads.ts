/*
 * Loads the project's coverage once, lists the active conversations of its agent, and passes each
 * lock that names the project to widenLock, one conversation after the other. A failure midway
 * leaves those before it widened.
 */
import { toProjectAgentId } from "../../../../database/context/project-agent-id.ts";
import type { ThreadManager } from "../threads/thread-manager.ts";
import { type WiderScope, widenLock } from "./follow-project.ts";
import { listThreadsWithScope } from "./list-threads-with-scope.ts";
import { resolveProjectCoverage } from "./resolve-project-coverage.ts";
import { readScopeLock } from "./thread-scope-lock.ts";

/** Adds to the locks of a project's conversations. Those that were put away stay as they are. */
export async function widenProjectThreads(
  threads: Pick<ThreadManager, "list" | "updateMetadata">,
  vaultId: string,
  projectId: number,
  wider: WiderScope,
): Promise<void> {
  const agentId = toProjectAgentId(vaultId, projectId);
  const project = await resolveProjectCoverage(vaultId, String(projectId));
  for (const { id, scopeLock } of await listThreadsWithScope(threads, vaultId, {
    agentId,
    status: "active",
  })) {
    if (scopeLock?.projectId !== String(projectId)) continue;
    // Reads the lock again from what is stored at the time of the write, since it may have changed
    // after the list was made.
    await threads.updateMetadata(id, (metadata) => {
      const lock = readScopeLock(metadata);
      return lock ? { scopeLock: widenLock(lock, wider, project) } : {};
    });
  }
}
