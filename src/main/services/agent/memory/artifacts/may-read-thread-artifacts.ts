import type { ActionInvocationContext } from "../../../action-registry/action-definition.ts";
import { validateThreadVaultAuthority } from "../../runs/validate-thread-vault-authority.ts";
import { readScopeLock } from "../scope/thread-scope-lock.ts";
import type { AgentThread } from "../threads/agent-thread.ts";

/** Also fails by itself, for a conversation of a vault that is closed to the caller. */
export function mayReadThreadArtifacts(
  thread: AgentThread,
  actionContext: Pick<ActionInvocationContext, "ctx">,
): boolean {
  validateThreadVaultAuthority(thread, { actionContext });
  const { datastoreScope } = actionContext.ctx.capabilities.data;
  if (!datastoreScope || datastoreScope.threadId === thread.id) return true;
  // What tools answered elsewhere can come from datastores that the caller may not read.
  const { projectId } = datastoreScope;
  return projectId !== undefined && projectId === readScopeLock(thread.metadata)?.projectId;
}
