import type { ActionDefinition } from "../action-definition.ts";
import type { ActionMetadata } from "../action-metadata.ts";
import type { ActionRegistry } from "../action-registry.ts";

/** Something that agents can do in the application, with all that people are told of it. */
export type OfferedTool = Pick<ActionDefinition, "forPeople"> &
  Pick<ActionMetadata, "id" | "name" | "description" | "sideEffectClass" | "hitl" | "requiresApproval">;

/** Waits for the subsystems that start after the window. */
export async function listOfferedTools(
  registry: Pick<ActionRegistry, "discover" | "getDefinition" | "whenAllAreOffered">,
): Promise<OfferedTool[]> {
  await registry.whenAllAreOffered();
  return registry
    .discover({ surfaces: ["in-app"] })
    .filter(({ agentExposable }) => agentExposable)
    .map(({ id, name, description, sideEffectClass, hitl, requiresApproval }) => ({
      id,
      name,
      description,
      sideEffectClass,
      hitl,
      requiresApproval,
      forPeople: registry.getDefinition(id)?.forPeople,
    }));
}
