import type { ActionSurface } from "../../../../../shared/actions/action-capabilities.ts";
import type { ActorType } from "../../../database/context/execution-context-state.ts";

/** Agents, and the AI clients outside, which come in the user's name. */
export function actsForAnAgent(actorType: ActorType, surface: ActionSurface | undefined): boolean {
  return actorType === "agent" || surface === "mcp";
}
