import type { ActionDefinition } from "../action-definition.ts";
import type { ActionMetadata } from "../action-metadata.ts";
import type { RegisteredActions } from "../registered-actions.ts";

/** Something that agents can do in the application, with all that people are told of it. */
export type OfferedTool = Pick<ActionDefinition, "forPeople"> &
  Pick<ActionMetadata, "id" | "name" | "description" | "sideEffectClass" | "hitl" | "requiresApproval">;

export function listOfferedTools(
  registry: Pick<RegisteredActions, "discover" | "getDefinition">,
): OfferedTool[] {
  return registry
    .discover({ surfaces: ["in-app"] })
    .filter(({ agentExposable }) => agentExposable)
    .map(({ id, name, description, sideEffectClass, hitl, requiresApproval }) => ({
      ...{ id, name, description, sideEffectClass, hitl, requiresApproval },
      forPeople: registry.getDefinition(id)?.forPeople,
    }));
}
