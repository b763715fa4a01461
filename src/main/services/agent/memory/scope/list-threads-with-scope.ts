import type { AgentThreadStatus } from "../threads/agent-thread.ts";
import type { ThreadManager } from "../threads/thread-manager.ts";
import { readScopeLock, type ThreadScopeLock } from "./thread-scope-lock.ts";

export interface ThreadWithScope {
  readonly id: string;
  readonly title: string;
  readonly scopeLock: ThreadScopeLock | null;
}

// Conversations without a vault belong to each.
const NO_VAULT = "";

/** The conversations of a vault with an agent, and what each is limited to. */
export async function listThreadsWithScope(
  threads: Pick<ThreadManager, "list">,
  vaultId: string,
  filter: { readonly agentId: string; readonly status: AgentThreadStatus },
): Promise<ThreadWithScope[]> {
  const found = [...(await threads.list(vaultId, filter)), ...(await threads.list(NO_VAULT, filter))];
  return found.map(({ id, title, metadata }) => ({ id, title, scopeLock: readScopeLock(metadata) }));
}
