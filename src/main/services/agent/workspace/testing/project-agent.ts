/*
 * Builds an execution context for tests: takes the agent context of a vault and sets its datastore
 * scope to one project, with a fixed thread and datastore.
 */
import type { ExecutionContext } from "../../../../database/context/execution-context.ts";
import { agentContext } from "../../../../database/testing/test-contexts.ts";

/** An agent that works for a project. */
export function projectAgent(vaultId: string, projectId: string): ExecutionContext {
  const agent = agentContext("trusted", vaultId);
  agent.updatePath("capabilities", "data", "datastoreScope", {
    source: "project",
    vaultId,
    projectId,
    threadId: "thread-1",
    datastoreIds: ["1"],
    lockSource: "project-live",
  });
  return agent;
}
