import type { ActionRegistry } from "./action-registry.ts";
import { refusesLimitedActors } from "./gates/enforce-action-data-scope.ts";
import { projectAgentActionFilter } from "./project-agent-tool-allowlist.ts";

export interface OfferedAgent {
  readonly agentId: string;
  /** Whether it works in a conversation that may only read some sources. */
  readonly isLimited: boolean;
}

/** Tells what an agent may hear of. What could only refuse it would cost it a step each time. */
export function isOfferedToAgent(
  registry: Pick<ActionRegistry, "getDefinition">,
  { agentId, isLimited }: OfferedAgent,
): (actionId: string) => boolean {
  const isOfProject = projectAgentActionFilter(agentId);
  return (actionId) => {
    if (isOfProject?.(actionId) === false) return false;
    const action = isLimited && registry.getDefinition(actionId);
    return !action || !refusesLimitedActors(action);
  };
}
